#pragma once
// One note or chord of the chart as it is shown: an instance in the widget of each of its lanes, and their
// tails when it is sustained. A gem lives as long as the song; it has tails only while it is in view.

#include "core/Symbol.h"
#include "track/TrackConfig.h"

#include <array>
#include <memory>
#include <vector>

class GemManager;
class RndGroup;
class Tail;
class TrackWidget;
struct Transform;

class Gem {
public:
    // `lanes` is a mask of those shown; none for a gem that never is. Times are in seconds.
    Gem(GemManager& manager, int lanes, float start, float end, bool hammerOn);
    ~Gem();
    Gem(Gem&&) noexcept;

    float Start() const { return mStart; }
    float End() const { return mEnd; }
    bool Sustained() const { return mEnd > mStart; }
    bool OnScreen(float now) const; // or still to come

    // Coming into view and leaving it
    void AddRep(RndGroup* tails, Symbol look);
    void RemoveRep();
    void Poll(float now, float whammy);

    // "invisible", "normal", "star", "unison", "miss" ...: the looks of `track_graphics` `gem` `gems`
    void SetType(Symbol look);
    void RemoveAllInstances();

    // What became of it
    void Hit();
    bool Miss();    // whether it was there to be seen
    void Release(); // of a sustained one, or its end
    void Reset();
    bool IsHit() const { return mHit; }
    bool IsMissed() const { return mMissed; }
    bool IsReleased() const { return mReleased; }

    // The part of the sustain that is no longer drawn, in seconds from its start; or all of it.
    void SetTailOffset(float seconds) { mTailOffset = seconds; }
    void KillDuration();

private:
    bool HasLane(int lane) const { return mLanes >> lane & 1; }
    Transform GetTransform(int lane) const;
    void ApplyDuration(float startY, float endY);
    void AddInstances(Symbol look);
    void AddInstance(Symbol look, int lane);

    GemManager* mManager;
    int mLanes;
    float mStart, mEnd;
    float mTailOffset = 0;
    bool mHammerOn;
    bool mHit = false, mMissed = false, mReleased = false;
    bool mInvisible = false;
    std::array<TrackWidget*, kNumTrackLanes> mWidgets{}; // that hold it, by lane
    std::vector<std::unique_ptr<Tail>> mTails;
};
