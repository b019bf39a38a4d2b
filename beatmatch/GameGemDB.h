#pragma once
// The gem lists of every track at one difficulty. A track that was copied for a further player shares its
// source's list.

#include "beatmatch/GameGemList.h"

#include <memory>
#include <vector>

class GameGemDB {
public:
    explicit GameGemDB(int hammerOnThreshold) : mHammerOnThreshold(hammerOnThreshold) {}

    void AddTrack(int track);
    void CopyTrack(int index);
    bool AddMultiGem(const MultiGemInfo& info);
    void Finalize();

    const GameGemList* GetGemList(int index) const { return mLists[index].get(); }
    GameGemList* GetGemList(int index) { return mLists[index].get(); }

    void CopyGems(int startTick, int endTick, int destTick, int count, int destIndex, int sourceIndex,
                  int limitTick);

private:
    std::vector<std::shared_ptr<GameGemList>> mLists; // by track
    int mHammerOnThreshold;
};
