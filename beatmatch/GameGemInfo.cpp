#include "beatmatch/GameGemInfo.h"

#include "beatmatch/GameGem.h"
#include "beatmatch/PlayerTrackConfig.h"
#include "core/MemMgr.h"

#include <algorithm>

void GameGemInfoList::AddGem() {
    MemDoTempAllocations temporary;
    mInfos.push_back(0);
}

void GameGemInfoList::Finalize() { mInfos = std::vector<GameGemInfo>(mInfos); }
void GameGemInfoList::Reset() { std::fill(mInfos.begin(), mInfos.end(), 0); }

// Unlike the gems, what was hit is never shared.
void GameGemInfoPlayerDB::CopyTrack(int index) {
    GameGemInfoList copy(static_cast<int>(mLists.size()));
    copy.CopyList(&mLists[index]);
    mLists.push_back(std::move(copy));
}

void GameGemInfoPlayerDB::AddMultiGem(const MultiGemInfo& info) { mLists[info.mTrack].AddGem(); }

void GameGemInfoPlayerDB::Finalize() {
    for (GameGemInfoList& list : mLists) list.Finalize();
}

GameGemInfoDB::GameGemInfoDB(const PlayerTrackConfigList* players) {
    for (int i = 0; i < players->NumConfigs(); ++i) mPlayers.push_back({players->GetUserGuidByIndex(i), {}});
}

void GameGemInfoDB::AddTrack(int track) {
    for (Player& player : mPlayers) player.mDB.AddTrack(track);
}
void GameGemInfoDB::CopyTrack(int index) {
    for (Player& player : mPlayers) player.mDB.CopyTrack(index);
}
void GameGemInfoDB::AddMultiGem(const MultiGemInfo& info) {
    for (Player& player : mPlayers) player.mDB.AddMultiGem(info);
}
void GameGemInfoDB::Finalize() {
    for (Player& player : mPlayers) player.mDB.Finalize();
}

GameGemInfoPlayerDB* GameGemInfoDB::GetPlayerDB(const UserGuid& user) {
    for (Player& player : mPlayers)
        if (player.mUser == user) return &player.mDB;
    return nullptr;
}
