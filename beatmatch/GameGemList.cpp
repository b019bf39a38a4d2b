#include "beatmatch/GameGemList.h"

#include "beatmatch/BeatMatchUtl.h"
#include "core/DataUtl.h"
#include "core/MemMgr.h"

#include <algorithm>

namespace {

constexpr int kSameGemTicks = 10;
constexpr float kAfterLastGemMs = 4000;
constexpr int kOutOfTheWayTicks = 10000;

int IndexAtOrAfter(const std::vector<GameGem>& gems, std::vector<GameGem>::const_iterator found) {
    return found == gems.end() && !gems.empty() ? -1 : static_cast<int>(found - gems.begin());
}

} // namespace

// Gems at one tick are all kept: drums have no chords.
bool GameGemList::AddMultiGem(const MultiGemInfo& info) {
    if (!mGems.empty()) {
        const GameGem& last = mGems.back();
        if (last.mMs > info.mMs) return false;
        if (last.mTick != info.mTick && last.mTick + kSameGemTicks >= info.mTick) return false;
    }
    GameGem gem(info);
    if (info.mStrumMode == kAutomaticStrum) gem.mNoStrum = WillBeNoStrum(info);
    MemDoTempAllocations temporary;
    mGems.push_back(gem);
    return true;
}

bool GameGemList::WillBeNoStrum(const MultiGemInfo& info) const {
    static const DataNode& sChordHopos = DataVariable("chord_hopos");
    if (mGems.empty()) return false;
    const GameGem& last = mGems.back();
    if (info.mTick - last.mTick > mHammerOnThreshold) return false;
    if (sChordHopos.Int() != 0) return info.mSlots != last.mSlots;
    return GemNumSlots(info.mSlots) == 1 && (info.mSlots & last.mSlots) == 0;
}

// Loading is over: gives the memory that growing took back.
void GameGemList::Finalize() { mGems = std::vector<GameGem>(mGems); }

float GameGemList::TimeAtNext(int index) const {
    return index + 1 < NumGems() ? TimeAt(index + 1) : TimeAt(index) + kAfterLastGemMs;
}

int GameGemList::ClosestMarkerIdx(float ms) const {
    const int next = ClosestMarkerIdxAtOrAfter(ms);
    if (next == -1) return NumGems() - 1;
    if (next == 0) return 0;
    return ms - TimeAt(next - 1) <= TimeAt(next) - ms ? next - 1 : next;
}

int GameGemList::ClosestMarkerIdxAtOrAfter(float ms) const {
    return IndexAtOrAfter(mGems, std::lower_bound(mGems.begin(), mGems.end(), ms,
                                                  [](const GameGem& gem, float t) { return gem.mMs < t; }));
}

int GameGemList::ClosestMarkerIdxAtOrAfterTick(int tick) const {
    return IndexAtOrAfter(mGems, std::lower_bound(mGems.begin(), mGems.end(), tick,
                                                  [](const GameGem& gem, int t) { return gem.mTick < t; }));
}

// Gems of one time keep their places: their hit states go by index.
void GameGemList::RecalculateGemTimes(const TempoMap& tempoMap) {
    for (GameGem& gem : mGems) gem.RecalculateTimes(tempoMap);
    std::stable_sort(mGems.begin(), mGems.end(),
                     [](const GameGem& a, const GameGem& b) { return a.mMs < b.mMs; });
}

void GameGemList::CopyGems(int startTick, int endTick, int destTick, int count, int limitTick,
                           const GameGemList* source) {
    std::vector<GameGem> section;
    for (const GameGem& gem : source->mGems)
        if (gem.mTick >= startTick && gem.mTick < endTick) section.push_back(gem);

    const auto copySections = [&] {
        size_t written = 0;
        for (int offset = destTick - startTick; count > 0; --count, offset += endTick - startTick) {
            for (const GameGem& gem : section) {
                if (written == mGems.size() || gem.mTick + offset >= limitTick) return written;
                mGems[written++].CopyGem(&gem, offset);
            }
        }
        return written;
    };
    const size_t written = copySections();
    if (written == 0) return;
    for (size_t i = written; i < mGems.size(); ++i) mGems[i].CopyGem(&mGems[i - 1], kOutOfTheWayTicks);
}
