#include "beatmatch/GameGemDB.h"

void GameGemDB::AddTrack(int track) {
    mLists.push_back(std::make_shared<GameGemList>(track, mHammerOnThreshold));
}
void GameGemDB::CopyTrack(int index) { mLists.push_back(std::shared_ptr(mLists[index])); }
bool GameGemDB::AddMultiGem(const MultiGemInfo& info) { return mLists[info.mTrack]->AddMultiGem(info); }

void GameGemDB::Finalize() {
    for (const auto& list : mLists) list->Finalize();
}

void GameGemDB::CopyGems(int startTick, int endTick, int destTick, int count, int destIndex, int sourceIndex,
                         int limitTick) {
    mLists[destIndex]->CopyGems(startTick, endTick, destTick, count, limitTick, mLists[sourceIndex].get());
}
