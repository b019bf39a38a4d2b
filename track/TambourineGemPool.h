#pragma once
// The tambourine's notes on a vocal track: those to be hit, and those missed, which scroll on with another
// look. A gem's key is its number among the player's.

#include "track/VocalView.h"

#include <deque>
#include <vector>

enum TambourineGemState { kTambourinePending, kTambourineHit, kTambourineMissed };

struct TambourineGem {
    float mMs;
    int mKey;
    TambourineGemState mState;
};

class TambourineGemPool {
public:
    void Poll(const VocalView& view); // takes in those that come near, drops those gone by
    void HandleTambourineMsg(int key, TambourineGemState state);
    void Clear(); // to be laid out again; those hit stay away

    const std::deque<TambourineGem>& ActiveGems() const { return mGems; }

private:
    void NewGem(float ms, int key);
    void ForgetHitsFrom(const std::vector<int>& ticks, float ms);

    std::deque<TambourineGem> mGems; // in view, the oldest first
    std::vector<int> mHitKeys;
    int mNext = 0;
    float mLastMs = 0;
};
