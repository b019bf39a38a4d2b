#pragma once
// What the leaderboards' screen shows. It is told the song and the kind of scores, then gets the boards one
// after the other: friends, all players, this console. A filter says which of them is seen, and the screen's
// list takes its rows from here. It is the object "leaderboards".
//
//     {leaderboards enumerate}
//     {if {leaderboards enum_complete} ...} ; every frame

#include "core/ObjectId.h"
#include "game/TrackType.h"
#include "online/Invitations.h"
#include "ui/UIListProvider.h"

#include <memory>
#include <vector>

class Leaderboard;
class LeaderboardData;

class LeaderboardsMgr : public UIListProvider, public virtual Yrn::Object {
    OBJECT_MIXIN(LeaderboardsMgr, "LeaderboardsMgr");

public:
    enum Filter : int { kAllPlayers, kFriends, kThisConsole }; // the options keep the number

    LeaderboardsMgr();
    ~LeaderboardsMgr() override;
    void Init(); // its name for scripts
    void Terminate();

    // ---- What is to be seen

    ScoreType GetScoreType() const { return mScoreType; }
    Symbol GetSong() const { return mSong; } // "career" for all songs together
    void SetHighlight(Symbol song) { mSong = song; }
    int GetPageSize() const { return mPageSize; }
    int GetBoardLimit() const { return mBoardLimit; } // the last rank that can be paged to

    // ---- The boards

    void Enumerate();
    bool EnumComplete();
    void CancelEnumerate(); // until the next Enumerate
    void Destroy();
    void RotateFilter();

    Leaderboard* GetCurrentBoard() const;
    long long GetLowScore() const; // of the board that can have such a thing (online/Leaderboard.h)
    const std::vector<Friend>& GetFriends() const { return mFriends; }

    // ---- What the boards tell the screen

    void UpdateFilter() const;
    void HandleIOError() { mHasFailed = true; } // the screen hears of it once the boards are at rest

    // ---- The list

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;
    void Custom(int showing, int data, UIListCustom* slot, Yrn::Object* object) const override;
    int NumData() const override;
    void InitData(RndDir* dir) override;

protected:
    DataNode Unanswered(DataArray* message, bool warn) override; // goes to the current board

private:
    enum Step { kIdle, kListingFriends, kFriendsBoard, kAllBoard, kLocalBoard, kReady };

    bool Advance();
    int OnFriendsListed();
    void SetLimits(DataArray* limits);
    const char* GetTrackTypeChar() const;
    std::unique_ptr<LeaderboardData> MakeData() const;
    template <class Board, class... More> std::unique_ptr<Leaderboard> MakeBoard(More... more) const;

    Step mStep = kIdle;
    bool mHasFailed = false;
    bool mOnline = false;
    bool mTakesDefaultFilter = true; // the player's own, as the options say
    Filter mFilter = kFriends;
    int mPageSize = 1;
    int mBoardLimit = 0x7FFFFFFF;
    Symbol mSong;
    ScoreType mScoreType = kScoreGuitar;

    std::vector<Friend> mFriends;
    std::unique_ptr<Leaderboard> mFriendsBoard, mAllBoard, mLocalBoard; // the second looks into the first
    ObjectId mListDir;                                                  // the scene of the list's look
};

extern LeaderboardsMgr& TheLeaderboards;
