#include "track/TambourineGemPool.h"

#include "beatmatch/TimeConversion.h"
#include "core/Contains.h"

void TambourineGemPool::Poll(const VocalView& view) {
    const std::vector<int>& ticks = view.player.TambourineGems();
    if (view.songMs < mLastMs) ForgetHitsFrom(ticks, view.songMs); // played again after a jump
    mLastMs = view.songMs;
    const int endTick = static_cast<int>(MsToTick(view.endMs));
    for (; mNext < static_cast<int>(ticks.size()) && ticks[mNext] < endTick; ++mNext)
        NewGem(TickToMs(ticks[mNext]), mNext);
    while (!mGems.empty() && mGems.front().mMs < view.pastMs) mGems.pop_front();
}

void TambourineGemPool::NewGem(float ms, int key) {
    const bool hit = Contains(mHitKeys, key);
    mGems.push_back({ms, key, hit ? kTambourineHit : kTambourinePending});
}

void TambourineGemPool::HandleTambourineMsg(int key, TambourineGemState state) {
    if (state == kTambourineHit) mHitKeys.push_back(key);
    for (TambourineGem& gem : mGems)
        if (gem.mKey == key) gem.mState = state;
}

void TambourineGemPool::Clear() {
    mGems.clear();
    mNext = 0;
}

void TambourineGemPool::ForgetHitsFrom(const std::vector<int>& ticks, float ms) {
    std::erase_if(mHitKeys, [&](int key) {
        return key >= static_cast<int>(ticks.size()) || TickToMs(ticks[key]) >= ms;
    });
}
