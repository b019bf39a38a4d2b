#pragma once
// Which gems each player has hit: a byte a gem, beside the gem lists that the players share. Judging sets the
// bytes, a jump in song time clears them. One GameGemInfoDB stands beside each difficulty's GameGemDB.

#include "system/UserGuid.h"

#include <cstdint>
#include <vector>

class PlayerTrackConfigList;
struct MultiGemInfo;

using GameGemInfo = uint8_t; // 0: not hit yet, 1: hit

class GameGemInfoList {
public:
    explicit GameGemInfoList(int track) : mTrack(track) {}

    void AddGem();
    void CopyList(const GameGemInfoList* source) { mInfos = source->mInfos; }
    void Finalize();

    int NumGems() const { return static_cast<int>(mInfos.size()); }
    GameGemInfo& GetGemInfo(int index) { return mInfos[index]; }
    void Reset();

private:
    int mTrack;
    std::vector<GameGemInfo> mInfos;
};

// One player's lists, by track.
class GameGemInfoPlayerDB {
public:
    void AddTrack(int track) { mLists.emplace_back(track); }
    void CopyTrack(int index);
    void AddMultiGem(const MultiGemInfo& info);
    void Finalize();
    GameGemInfoList* GetGemInfoList(int index) { return &mLists[index]; }

private:
    std::vector<GameGemInfoList> mLists;
};

class GameGemInfoDB {
public:
    explicit GameGemInfoDB(const PlayerTrackConfigList* players);

    void AddTrack(int track);
    void CopyTrack(int index);
    void AddMultiGem(const MultiGemInfo& info);
    void Finalize();
    GameGemInfoPlayerDB* GetPlayerDB(const UserGuid& user); // null for a user who was not configured

private:
    struct Player {
        UserGuid mUser;
        GameGemInfoPlayerDB mDB;
    };
    std::vector<Player> mPlayers;
};
