#pragma once
// The tambourine's notes on a vocal track: those to be hit, and those missed, which scroll on with another
// look.

#include "track/VocalView.h"

#include <deque>
#include <vector>

class TambourineGems {
public:
    void Poll(const VocalView& view); // takes in those that come near, drops those gone by
    void Draw(const VocalView& view) const;
    void Hide(VocalTrackScene& scene) const;

    // By their number among the player's.
    void Hit(int gem);
    void Miss(int gem);

    void Clear() { mGems.clear(), mNext = 0; } // to be laid out again; those hit stay away

private:
    enum State { kPending, kHit, kMissed };
    struct Gem {
        float mMs;
        int mNumber;
        State mState;
    };
    void SetState(int gem, State state);
    void ForgetHitsFrom(const std::vector<int>& ticks, float ms);

    std::deque<Gem> mGems; // in view, the oldest first
    std::vector<int> mHits;
    int mNext = 0;
    float mLastMs = 0;
};
