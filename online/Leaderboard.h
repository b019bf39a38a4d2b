#pragma once
// A leaderboard as a list that can be paged through. It gets its rows from a LeaderboardData, lays a page of
// them out around a player or from a rank on, and leads from one landmark to the next: the champion and the
// player's friends, or each row of a board that is small. The leaderboards' screen sends it the messages.

#include "core/Str.h"
#include "online/LeaderboardData.h"
#include "ui/UIListProvider.h"

#include <array>
#include <functional>
#include <memory>

class Leaderboard;

// A board's landmarks, as a list to choose from.
class ShortcutProvider : public UIListProvider, public virtual Yrn::Object {
    OBJECT_MIXIN(ShortcutProvider, "ShortcutProvider");

public:
    explicit ShortcutProvider(const Leaderboard& board) : mBoard(board) {}
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    int NumData() const override;

private:
    const Leaderboard& mBoard;
};

class Leaderboard : public UIListProvider, public virtual Yrn::Object {
    OBJECT_MIXIN(Leaderboard, "Leaderboard");

public:
    // Laid out around that player; 0: from the first rank on.
    Leaderboard(std::unique_ptr<LeaderboardData> data, unsigned player, Symbol emptyText);

    const LeaderboardData& GetData() const { return *mData; }
    // The score that would bring a player in who isn't on the board. 1: any; 0: there is no such player.
    long long GetLowScore() const { return mLowScore; }

    // ---- Getting the rows

    // Once a frame: does what is to be done, and answers whether they can be seen.
    virtual bool EnumComplete() = 0;
    virtual void CancelEnumerate() { mData->CleanUp(); }
    void ShowData() const; // tells the interface that there is something new to see

    // ---- Moving about. Rows on the page are counted from 0.

    virtual void RequestNewPage(bool down) = 0;
    using Landmarks = std::vector<const PlayerResultRow*>;
    virtual Landmarks GetLandmarks() const = 0; // by rank
    int IxCurrentLandmark(int row) const;       // the last one that is not behind that row
    void EnumerateLandmark(int landmark);
    void OnNextLandmark(int row);

    // ---- The list

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;
    void Custom(int showing, int data, UIListCustom* slot, Yrn::Object* object) const override;
    int NumData() const override { return mShown; }
    void InitData(RndDir* dir) override;

protected:
    enum Mode { kAroundPlayer, kByRank };

    virtual const LeaderboardData& ChampionData() const { return *mData; } // its first row is the champion
    virtual void CenterOn(unsigned player) = 0;

    int NumReceived() const { return static_cast<int>(mData->GetRows().size()); }
    const PlayerResultRow* RowOnPage(int row) const { return mData->GetRowFromIndex(row + mOffset); }
    // A step of getting rows: asks for them, waits, and takes them once they are there. True when that is
    // done.
    bool PollData(const LeaderboardData& data, const std::function<void()>& ask,
                  const std::function<bool()>& take);
    bool OnEnumComplete();

    const std::unique_ptr<LeaderboardData> mData;
    unsigned mPlayer;
    Mode mMode = kAroundPlayer;
    int mFirstRank = 1; // of the page
    int mRowsUp = 0;    // that the page has moved up by
    int mShown = 0;
    int mOffset = 0;   // of the page, in the data
    int mUserPos = -1; // the row to select

private:
    void LayOutAroundPlayer(int pageSize);
    void LayOutByRank(int pageSize);
    const PlayerResultRow* Champion() const { return ChampionData().GetRowFromIndex(0); }

    ShortcutProvider mShortcuts{*this};
    const unsigned mSelf;
    long long mLowScore = 0;
    const Symbol mEmptyText;

    // Of the list's look
    RndMat* mSongMat = nullptr;
    std::array<RndMat*, 4> mBadges = {}; // by hardcore status
};

// All players. It may be long, so each page comes from the service when it is wanted.
class LeaderboardLive : public Leaderboard {
    OBJECT_MIXIN(LeaderboardLive, "LeaderboardLive", Leaderboard);

public:
    // The friends' rows are landmarks. They must live longer.
    LeaderboardLive(std::unique_ptr<LeaderboardData> data, unsigned player,
                    std::unique_ptr<LeaderboardData> champion, const LeaderboardData* friends);

    bool EnumComplete() override;
    void CancelEnumerate() override;
    void RequestNewPage(bool down) override;
    Landmarks GetLandmarks() const override;

protected:
    const LeaderboardData& ChampionData() const override { return *mChampion; }
    void CenterOn(unsigned player) override;

private:
    void RequestPage();

    const std::unique_ptr<LeaderboardData> mChampion;
    const LeaderboardData* const mFriends;
};

// One that came as a whole.
class LeaderboardCached : public Leaderboard {
    OBJECT_MIXIN(LeaderboardCached, "LeaderboardCached", Leaderboard);

public:
    using Leaderboard::Leaderboard;
    bool EnumComplete() override;
    void RequestNewPage(bool down) override;
    Landmarks GetLandmarks() const override;

protected:
    virtual void SpecializedEnumerate() = 0;
    void CenterOn(unsigned player) override;
};

class LeaderboardFriends : public LeaderboardCached {
public:
    LeaderboardFriends(std::unique_ptr<LeaderboardData> data, unsigned player)
        : LeaderboardCached(std::move(data), player, "leaderboard_no_ranked_friends") {}

private:
    void SpecializedEnumerate() override { mData->EnumerateFriendStats(); }
};

class LeaderboardLocal : public LeaderboardCached {
public:
    LeaderboardLocal(std::unique_ptr<LeaderboardData> data, unsigned player)
        : LeaderboardCached(std::move(data), player, "leaderboards_no_local_bands") {}

private:
    void SpecializedEnumerate() override { mData->EnumerateLocal(); }
};
