#pragma once
// The line at the near end of a gem track where gems are played. Every lane has a smasher there, a small
// scene whose type's handlers show what happens: "hit", "burn" for as long as a sustain is held, "miss" and
// so on. The smashers' places are the lanes of the track.

#include "render/Dir.h"

#include <vector>

struct GameGem;
class TrackConfig;

class GemSmasher {
public:
    GemSmasher(int lane, RndDir* scene) : mLane(lane), mScene(nullptr, scene) {}

    int Slot() const { return mLane; }
    RndDir* GetDir() const { return mScene; }
    bool Null() const { return !mScene; } // a lane without a scene hears nothing

    void Send(Symbol event);
    void SetShowing(bool on) { Send("set_showing", on); }
    void SetGlowing(bool on) { Send("set_glow", on); }
    bool Glowing() const;

private:
    void Send(Symbol event, bool on);

    int mLane;
    ObjPtr<RndDir> mScene;
};

GemSmasher NewGemSmasher(int lane, RndDir* scene);

class NowBar {
public:
    // How a gem was hit, for Hit.
    enum HitFlags { kSpotlight = 2, kSpotlightEnd = 4 }; // in an energy phrase, and as its last gem

    NowBar(ObjectDir* scene, const TrackConfig& config);

    GemSmasher* FindSmasher(int lane); // null for no lane
    void Reset();

    void Hit(const GameGem& gem, bool inCoda, int flags);
    void StopBurning();
    void Miss(int lane);           // the player played, but no gem
    void Pass(const GameGem& gem); // went by unplayed

    // Of one lane, or with -1 of all
    void PopSmasher(int lane);
    void SetSmasherGlowing(int lane, bool on);

private:
    template <class F> void ForSmashers(int lane, F function);
    Symbol HitEvent(const GameGem& gem, int flags) const;

    std::vector<GemSmasher> mSmashers; // by lane
    const TrackConfig& mConfig;
    bool mBurning = false;
};
