#pragma once
// The sustained gem that a player holds. Its head was paid when it was hit; its tail pays while it lasts.

#include "game/TrackType.h"

struct GameGem;

class HeldNote {
public:
    HeldNote() = default; // none
    HeldNote(TrackType track, int index, const GameGem& gem);

    explicit operator bool() const { return mGem != nullptr; }
    const GameGem& Gem() const { return *mGem; }
    int Index() const { return mIndex; } // -1 for none

    float SetHoldTime(float now); // answers the points earned since the last call
    bool IsDone() const { return mPoints == static_cast<float>(mTailPoints); }
    float GetPointFraction() const; // of head and tail together

    bool mWhammied = false;

private:
    const GameGem* mGem = nullptr;
    int mIndex = -1;
    int mHeadPoints = 0;
    int mTailPoints = 0; // of the whole gem
    float mPoints = 0;   // of the tail, so far
};
