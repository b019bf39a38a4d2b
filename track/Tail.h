#pragma once
// A sustained note: a ribbon along its lane, and a line of light while it is held. Held, the ribbon and its
// mirror image swing across the lane, faster and wider with the whammy bar, and the swing runs down the tail
// like a wave. The tails of a chord share one geometry, since they all move alike.

#include "render/Group.h"
#include "render/Line.h"
#include "track/GemRepTemplate.h"

#include <array>
#include <memory>

class Tail {
public:
    explicit Tail(const GemRepTemplate& look);

    // On the lane at (x, y), as long as `length`, in a group that draws it. `first` is another tail of the
    // same chord, or null.
    void Init(int lane, float x, float y, float length, Symbol look, RndGroup* tails, const Tail* first);
    void Done(); // out of the scene, free for another note

    int Slot() const { return mLane; }
    void SetType(Symbol look);
    void SetDuration(float startY, float endY); // the part of it that is drawn
    void KillDuration();                        // it is used up
    void MoveSlot(float x);

    void Hit() { SetState(kHeld); }
    void Miss() { SetState(kMissed); }
    void Release() { SetState(kReleased); }
    void Poll(float whammy);

private:
    enum State { kWaiting, kMissed, kHeld, kReleased };

    // Sideways offsets, the newest first. They begin as zeros.
    class DelayLine {
    public:
        void Clear() { mValues.fill(0); }
        void Push(float value) { mValues[mNewest = (mNewest + 1) % kSize] = value; }
        float Ago(int pushes) const { return mValues[(mNewest + kSize - pushes % kSize) % kSize]; }
        static constexpr int kSize = 300;

    private:
        std::array<float, kSize> mValues{};
        int mNewest = 0;
    };

    void EnableDuration(RndMesh* shared); // with the geometry of that mesh, or with its own
    bool Swings() const { return mState == kHeld || mState == kReleased; }
    void SetState(State state);
    void ShowState();
    void Swing(float whammy);
    void UpdateVerts();

    const GemRepTemplate& mTemplate;
    std::unique_ptr<RndGroup> mGroup; // stands at the note
    std::unique_ptr<RndLine> mGlow;
    std::unique_ptr<RndMesh> mMesh, mMirror;

    int mLane = 0;
    Symbol mLook;
    State mState = kWaiting;
    bool mUsedUp = false;
    float mStartY = 0, mEndY = 0;

    DelayLine mWobble;
    float mSamplesOwed = 0; // a frame is seldom a whole number of them
    float mPhase = 0;
    float mWhammy = 0; // smoothed
    float mGlowScale = 1;
};
