// What the leaderboards show, and how players move about in them.
#include "tests/meta/Home.h"

#include "core/MakeString.h"
#include "online/ContextWrapper.h"
#include "online/Leaderboard.h"
#include "online/LeaderboardsMgr.h"
#include "online/Online.h"
#include "online/Vessary.h"

namespace {

constexpr unsigned kPlayer = 7;

// Answers from a list of its own, a frame after it was asked.
class CannedData : public LeaderboardData {
public:
    explicit CannedData(PlayerResultList board) : mBoard(std::move(board)) {}

    void EnumerateFromID(unsigned player, int count) override {
        Ask(MakeString("around %d, %d rows", player, count));
    }
    void EnumerateFromRank(int first, int count) override {
        Ask(MakeString("%d rows from %d", count, first));
        std::erase_if(mAnswer, [=](const PlayerResultRow& row) {
            return row.mRanking < first || row.mRanking >= first + count;
        });
    }
    void EnumerateFriendStats() override { Ask("friends"); }
    void EnumerateLocal() override { Ask("local"); }

    void Answer(bool success = true) {
        mState = success ? kArrived : kFailed;
        mRows = std::exchange(mAnswer, {});
    }

    PlayerResultList mBoard;
    std::string mAsked;

private:
    void Ask(const char* what) {
        Begin();
        mAsked = what;
        mAnswer = mBoard;
    }
    PlayerResultList mAnswer;
};

// Players 1, 2, 3 ... on ranks from the first one on.
PlayerResultList Board(int first, int last, int rankOfPlayer) {
    PlayerResultList rows;
    for (int rank = first; rank <= last; ++rank)
        rows.push_back({.mPrincipalID = rank == rankOfPlayer ? kPlayer : 100u + rank,
                        .mName = String(MakeString("p%d", rank)),
                        .mRanking = rank,
                        .mScore = 1000 - rank});
    return rows;
}

class Leaderboards : public Home {
protected:
    // Writes down what the boards tell the screen.
    struct Listener : UIManager {
        DataNode Handle(DataArray* message, bool warn) override {
            const std::string name = message->Sym(1).Str();
            if (!name.starts_with("update_")) return UIManager::Handle(message, warn);
            if (message->Size() > 2 && message->Type(2) == kDataSymbol) mTold += message->Sym(2).Str();
            return 1;
        }
        std::string mTold;
    };
    std::unique_ptr<UIManager> MakeUI() override { return std::make_unique<Listener>(); }

    void SetUp() override {
        Home::SetUp();
        OnlineInit();
        Script("{leaderboards set_page_size 10}");
        Script("{leaderboards set_limits ()}");
        AddSongs("(a (song_id 1) (rank (drum 100.0) (guitar 100.0)) " SONG_SOUND ")");
    }
    void TearDown() override {
        OnlineTerminate();
        Home::TearDown();
    }
};

struct Live {
    Live(PlayerResultList page, unsigned player, const LeaderboardData* friends = nullptr)
        : mData(*new CannedData(std::move(page))), mChampion(*new CannedData(Board(1, 1, 0))),
          mBoard(std::unique_ptr<LeaderboardData>(&mData), player,
                 std::unique_ptr<LeaderboardData>(&mChampion), friends) {
        mBoard.EnumComplete();
        mChampion.Answer();
        mBoard.EnumComplete();
        mBoard.EnumComplete();
        mData.Answer();
    }
    CannedData &mData, &mChampion;
    LeaderboardLive mBoard;
};

} // namespace

TEST_F(Leaderboards, PutThePlayerInTheMiddleOfThePage) {
    const struct {
        PlayerResultList mRows;
        int mFirstRank, mShown, mSelected;
        long long mLowScore;
    } kCases[] =
        {
            {Board(23, 52, 37), 32, 10, 5, 0}, {Board(1, 30, 2), 1, 10, 1, 0},
            {Board(1, 30, 29), 21, 10, 8, 0},  {Board(1, 4, 3), 1, 4, 2, 0},
            {Board(1, 30, 0), 21, 10, 9, 1}, // not on the board: its end, and any score will do
        };
    for (const auto& [rows, firstRank, shown, selected, lowScore] : kCases) {
        Live live(rows, kPlayer);
        EXPECT_EQ(live.mData.mAsked, "around 7, 10 rows");
        EXPECT_TRUE(live.mBoard.EnumComplete());
        EXPECT_EQ(live.mBoard.NumData(), shown);
        EXPECT_EQ(live.mBoard.Offer(Message("get_user_pos")).Int(), selected);
        EXPECT_EQ(live.mBoard.GetLowScore(), lowScore);
        live.mBoard.RequestNewPage(true);
        EXPECT_EQ(live.mData.mAsked,
                  shown < 10 ? "around 7, 10 rows" : MakeString("10 rows from %d", firstRank + 10));
    }
    Script("{leaderboards set_limits (0 0 0 0 30)}");
    Live full(Board(1, 30, 0), kPlayer);
    full.mBoard.EnumComplete();
    EXPECT_EQ(full.mBoard.GetLowScore(), 971) << "better than the last";
    full.mBoard.EnumerateLandmark(0);
    full.mData.Answer();
    full.mBoard.EnumComplete();
    EXPECT_EQ(full.mBoard.GetLowScore(), 971) << "also while looking at the champion";
}

TEST_F(Leaderboards, AreReadPageByPage) {
    Live live(Board(1, 30, 0), 0);
    EXPECT_EQ(live.mData.mAsked, "10 rows from 1") << "nobody to look for";
    const auto turn = [&](bool down) {
        live.mBoard.RequestNewPage(down);
        live.mData.Answer();
        live.mBoard.EnumComplete();
        return live.mBoard.Offer(Message("get_user_pos")).Int();
    };
    EXPECT_TRUE(live.mBoard.EnumComplete());
    live.mBoard.RequestNewPage(false);
    EXPECT_EQ(live.mData.mAsked, "10 rows from 1");
    EXPECT_EQ(turn(true), 0);
    EXPECT_EQ(turn(true), 0);
    EXPECT_EQ(live.mData.mAsked, "10 rows from 21");
    live.mBoard.Offer(Message("set_user_pos", 9));
    EXPECT_EQ(turn(true), 9);
    EXPECT_EQ(live.mData.mAsked, "10 rows from 21") << "there is nothing behind it";
    live.mData.Answer();
    EXPECT_TRUE(live.mBoard.EnumComplete());
    EXPECT_EQ(turn(false), 9) << "the lowest row comes first when one goes up";
    EXPECT_EQ(live.mData.mAsked, "10 rows from 11");

    live.mBoard.RequestNewPage(true);
    live.mBoard.RequestNewPage(true); // the key is held while the page is on its way
    EXPECT_EQ(live.mData.mAsked, "10 rows from 21");
}

TEST_F(Leaderboards, LeadFromFriendToFriend) {
    CannedData friends(Board(1, 40, kPlayer));
    std::erase_if(friends.mBoard, [](const PlayerResultRow& row) { return row.mRanking % 20 != 5; });
    friends.EnumerateFriendStats();
    friends.Answer();
    Live live(Board(1, 10, 0), 0, &friends);
    live.mBoard.EnumComplete();
    ASSERT_EQ(live.mBoard.GetLandmarks().size(), 3u); // the champion, ranks 5 and 25
    for (const auto& [row, landmark] : {std::pair(0, 0), {3, 0}, {4, 1}, {9, 1}})
        EXPECT_EQ(live.mBoard.IxCurrentLandmark(row), landmark);
    live.mBoard.OnNextLandmark(2);
    EXPECT_EQ(live.mBoard.Offer(Message("get_user_pos")).Int(), 4) << "on this page";
    live.mBoard.OnNextLandmark(4);
    EXPECT_EQ(live.mData.mAsked, "around 125, 10 rows");

    friends.mBoard[0].mPrincipalID = 101; // the champion is a friend
    friends.EnumerateFriendStats();
    friends.Answer();
    EXPECT_EQ(live.mBoard.GetLandmarks().size(), 2u);
}

TEST_F(Leaderboards, OfFriendsComeAsAWhole) {
    auto data = std::make_unique<CannedData>(Board(1, 25, 13));
    CannedData& canned = *data;
    LeaderboardFriends board(std::move(data), kPlayer);
    EXPECT_FALSE(board.EnumComplete());
    canned.Answer();
    EXPECT_TRUE(board.EnumComplete());
    const auto page = [&board] { // its first rank, its rows, and the one that is selected
        return std::vector{board.IxCurrentLandmark(0) + 1, board.NumData(),
                           board.Offer(Message("get_user_pos")).Int()};
    };
    EXPECT_EQ(page(), (std::vector{8, 10, 5}));
    board.OnNextLandmark(5);
    EXPECT_EQ(page(), (std::vector{9, 10, 5})) << "around the next friend";
    for (int i = 0; i < 2; ++i) {
        board.RequestNewPage(true);
        EXPECT_EQ(page(), (std::vector{19, 7, 0}));
    }
    board.RequestNewPage(false);
    EXPECT_EQ(page(), (std::vector{9, 10, 9}));
    board.RequestNewPage(false);
    EXPECT_EQ(page(), (std::vector{1, 10, 7})) << "rank 8 is above rank 9, wherever the page ends";
    EXPECT_EQ(canned.mAsked, "friends");
}

TEST_F(Leaderboards, OfThisConsoleHaveWhatItsProfileHas) {
    const auto finish = [] {
        Script("{leaderboards enumerate}");
        for (int i = 0; i < 5 && !Script("{leaderboards enum_complete}").Int(); ++i) {
        }
        return Script("{leaderboards num_data}").Int();
    };
    auto& told = static_cast<Listener&>(*mUI).mTold;
    Script("{leaderboards set_highlight_sym a}");
    EXPECT_EQ(finish(), 0);
    EXPECT_EQ(told, "leaderboards_no_local_bands");
    EXPECT_EQ(Script("{leaderboards get_filter}").Int(), 2);

    TheProfile().UpdateScore(1, kScoreGuitar, kDifficultyHard, 4500, 4, 2, true);
    EXPECT_EQ(finish(), 1);
    const Leaderboard& board = *TheLeaderboards.GetCurrentBoard();
    const PlayerResultRow* const row = board.GetData().GetRowFromIndex(0);
    ASSERT_TRUE(row);
    EXPECT_EQ(row->mScore, 4500);
    EXPECT_EQ(row->mDifficulty, kDifficultyHard);
    EXPECT_EQ(row->mNumPlayers, 2);
    Script("{leaderboards set_score_type 0}");
    EXPECT_EQ(finish(), 0) << "nobody has drummed";
}

TEST_F(Leaderboards, OnlineWithoutAServerSayThatThereIsNone) {
    Make<UIPanel>("leaderboards_netwatcher_panel",
                  "(leaderboards_io_error {set $told 1} {leaderboards cancel_enumerate})");
    Script("{leaderboards set_highlight_sym a}");
    Script("{leaderboards set_offline FALSE}");
    Script("{leaderboards enumerate}");
    DataVariable("told") = DataNode(0);
    for (int i = 0; i < 10; ++i) EXPECT_FALSE(Script("{leaderboards enum_complete}").Int());
    EXPECT_EQ(DataVariable("told").Int(), 1);
    Script("{leaderboards set_offline TRUE}");
}

// ---- The calls under way

namespace {
struct Caller : Yrn::Object {
    DataNode Handle(DataArray* message, bool) override {
        mHeard += MakeString("%d/%d/%d ", message->Int(2), message->Int(3), message->Int(4));
        if (mOnAnswer) std::exchange(mOnAnswer, nullptr)();
        return 1;
    }
    std::string Take() { return std::exchange(mHeard, {}); }
    std::string mHeard;
    std::function<void()> mOnAnswer;
};
} // namespace

TEST_F(Leaderboards, HearOfTheEndOfEveryCallOnce) {
    ContextWrapperPool pool;
    Caller one, other;
    int results = 0;
    const auto call = [&](Caller* caller, int id) {
        ContextWrapper* const wrapper = pool.NewContextWrapper(
            caller, [&] { ++results; }, id);
        if (wrapper) wrapper->Call().InitiateSpecialCall();
        return wrapper;
    };
    ContextWrapper* const first = call(&one, 1);
    ContextWrapper* const second = call(&other, 2);
    pool.Poll();
    EXPECT_EQ(one.Take() + other.Take(), "") << "still under way";
    first->Call().SignalSuccess();
    second->Call().SignalFailure(Nimbrel::qResult::kTimeout);
    pool.Poll();
    pool.Poll();
    EXPECT_EQ(one.Take(), "1/0/1 ");
    EXPECT_EQ(other.Take(), "0/0/2 ");
    EXPECT_EQ(results, 1);

    for (int id = 0; id < 20; ++id) call(id % 2 ? &one : &other, id);
    EXPECT_EQ(call(&one, 99), nullptr);
    EXPECT_EQ(one.Take(), "0/11/99 ");
    pool.CancelOutstandingContexts(&other);
    EXPECT_TRUE(call(&other, 5));

    // Whoever hears of a failure may ask again, and that call is not meant.
    one.mOnAnswer = [&] {
        pool.CancelOutstandingContexts(&one);
        EXPECT_TRUE(call(&one, 50));
    };
    pool.FailAllContexts();
    EXPECT_EQ(one.Take(), "0/0/1 ");
    EXPECT_EQ(other.Take(), "0/0/5 ");
    pool.FailAllContexts();
    EXPECT_EQ(one.Take(), "0/0/50 ");
}

TEST_F(Leaderboards, TakeACallThatLastsForTheLossOfTheService) {
    ContextWrapperPool pool;
    auto caller = std::make_unique<Caller>();
    pool.NewContextWrapper(caller.get(), {}, 1)->Call().InitiateSpecialCall();
    const auto wait = [](int seconds) {
        for (int frame = 0; frame < seconds * 60; ++frame) ClockNextFrame();
    };
    wait(29);
    EXPECT_TRUE(pool.Poll());
    caller.reset(); // nobody is left to hear it
    wait(2);
    EXPECT_FALSE(pool.Poll());
    pool.FailAllContexts();
    EXPECT_TRUE(pool.Poll());
}
