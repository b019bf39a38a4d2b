// Leaderboards, and what a score is told at once.

#include "middleware/lobby/FriendsProtocol.h"
#include "online/protocols/TitleProtocols.h"
#include "tests/server/TestServer.h"

using namespace Nimbrel;
using namespace LobbyServer;

namespace {

constexpr int8_t kType = 1;

struct ScoreLobby : testing::Test {
    Stations stations;
    TestServer server{stations};
    TestPlayer ann{server, "Ann"}, bob{server, "Bob"}, eve{server, "Eve"};

    static String Play(TestPlayer& player, const String& song, uint32_t score, bool amongFriends = false,
                       uint32_t career = 0) {
        String rank;
        EXPECT_EQ(player.Call(DKScoresClient::kProtocolID, DK::kRecordSoloScore, {&rank}, {player.GetID()},
                              kType, song, score, career, 3, 1, true, amongFriends),
                  qResult::kSuccess);
        return rank;
    }
    // "1 Ann 300, 2 Bob 200"
    template <class M, class... A>
    static std::string Ask(TestPlayer& player, M method, const A&... arguments) {
        DK::SoloResults rows;
        EXPECT_EQ(player.Call(DKLeaderboardsClient::kProtocolID, method, {&rows}, arguments...),
                  qResult::kSuccess);
        std::string text;
        for (const DKSoloResults& row : rows)
            text += (text.empty() ? "" : ", ") + std::to_string(row.mRank) + " " + std::string(row.mName) +
                    " " + std::to_string(row.mScore);
        return text;
    }
    static void Befriend(TestPlayer& one, TestPlayer& other) {
        one.Call(FriendsProtocol::kID, FriendsProtocol::kAddFriend, {}, other.GetID(), 0, "");
        other.Call(FriendsProtocol::kID, FriendsProtocol::kAddFriend, {}, one.GetID(), 0, "");
    }
};

} // namespace

TEST_F(ScoreLobby, TellsTheRankAtOnce) {
    EXPECT_EQ(Play(ann, "song", 0), "");              // nobody to compare with
    EXPECT_EQ(Play(ann, "song", 300), "c|1");         // the best of all
    EXPECT_EQ(Play(bob, "song", 0), "d|0|Ann|300");   // no score, and the last to beat
    EXPECT_EQ(Play(bob, "song", 100), "a|2|Ann|300"); // a first place, and the next to beat
    EXPECT_EQ(Play(bob, "song", 200), "e|2|Ann|300"); // better, at the same place
    EXPECT_EQ(Play(bob, "song", 150), "b|2|Ann|300"); // not better
    EXPECT_EQ(Play(eve, "song", 300), "c|1");         // as good: they may have played it together
    EXPECT_EQ(Play(ann, "song", 300), "b|1|Ann|300"); // her own to beat
    EXPECT_EQ(Play(bob, "song", 400), "c|1");

    Befriend(ann, bob);
    EXPECT_EQ(Play(ann, "song", 350, true), "e|2|Bob|400"); // Eve does not count
    EXPECT_EQ(Play(eve, "song", 0, true), "");              // who has no friends is not the first of them
}

TEST_F(ScoreLobby, ListsRowsInOrder) {
    Play(ann, "song", 300);
    Play(bob, "song", 200);
    Play(eve, "song", 100);
    using namespace DK;
    EXPECT_EQ(Ask(ann, kGetSoloHighScoresByRankRange, kType, String("song"), 2u, 9u), "2 Bob 200, 3 Eve 100");
    EXPECT_EQ(Ask(ann, kGetSoloHighScoresByRankRange, kType, String("song"), 4u, 9u), "");
    EXPECT_EQ(Ask(ann, kGetSoloHighScoresByRankRange, kType, String("song"), 3u, 0xFFFFFFFFu), "3 Eve 100");
    EXPECT_EQ(Ask(ann, kGetSoloHighScoresByRankRange, int8_t(2), String("song"), 1u, 9u), "");
    EXPECT_EQ(
        Ask(ann, kGetSoloHighScoresByPlayer, bob.GetID(), kType, String("song"), int16_t(1), int16_t(0)),
        "2 Bob 200");
    EXPECT_EQ(
        Ask(ann, kGetSoloHighScoresByPlayer, eve.GetID(), kType, String("song"), int16_t(2), int16_t(0)),
        "2 Bob 200, 3 Eve 100");
    EXPECT_EQ(Ask(ann, kGetSoloHighScoresByPlayer, 4711u, kType, String("song"), int16_t(1), int16_t(0)),
              "3 Eve 100");
    const Players named = {{"eve"}, {"Ann"}, {""}, {"nobody"}, {"Eve"}};
    EXPECT_EQ(Ask(bob, kGetSoloHighScoresByFriends, named, kType, String("song")), "1 Ann 300, 3 Eve 100");

    Befriend(bob, eve);
    const auto mini = [&](TestPlayer& player, int8_t scope) {
        return Ask(player, kGetMiniLeaderboardStats, player.GetID(), kType, String("song"), scope, int8_t(2));
    };
    EXPECT_EQ(mini(eve, 0), "1 Bob 200, 2 Eve 100"); // among friends, in their order
    EXPECT_EQ(mini(eve, 1), "2 Bob 200, 3 Eve 100");
    EXPECT_EQ(mini(ann, 0), "1 Ann 300");
    const qVector<uint32_t> together = {eve.GetID(), ann.GetID()};
    EXPECT_EQ(Ask(ann, kGetMiniLeaderboardStatsMU, together, kType, String("song"), int8_t(1), int8_t(1)),
              "3 Eve 100")
        << "about the first of them";
    EXPECT_EQ(Ask(ann, kGetMiniLeaderboardStats, bob.GetID(), kType, String("song"), int8_t(0), int8_t(2)),
              "1 Ann 300"); // who Bob's friends are is his own affair
}

TEST_F(ScoreLobby, KeepsTheGreatestCareer) {
    Play(ann, "one", 100, false, 5000);
    Play(ann, "two", 100, false, 4000);
    Play(bob, "two", 200, false, 4500);
    EXPECT_EQ(Ask(bob, DK::kGetSoloCareerHighScoresByRankRange, kType, 1u, 9u), "1 Ann 5000, 2 Bob 4500");
    EXPECT_EQ(Ask(eve, DK::kGetSoloCareerHighScoresByPlayer, bob.GetID(), kType, int16_t(1), int16_t(0)),
              "2 Bob 4500");
    const DK::Players named = {{"Bob"}, {"Eve"}};
    EXPECT_EQ(Ask(ann, DK::kGetSoloCareerHighScoresByFriends, named, kType), "2 Bob 4500");
}

TEST_F(ScoreLobby, BelievesPlayersOnlyAboutThemselves) {
    struct Row {
        qVector<uint32_t> mPlayers;
        int8_t mType;
        String mSong;
        uint32_t mScore;
        int8_t mDifficulty, mCount;
        qResult mResult;
    };
    const uint32_t own = ann.GetID(), other = bob.GetID();
    for (const Row& row :
         {Row{{own, own}, 0, "song", 1, 1, 2, qResult::kSuccess},
          Row{{own, other}, 0, "song", 1, 1, 2, kAccessDenied}, Row{{}, 0, "song", 1, 1, 1, kAccessDenied},
          Row{{own}, 6, "song", 1, 1, 1, qResult::kInvalidArgument},
          Row{{own}, 0, "", 1, 1, 1, qResult::kInvalidArgument},
          Row{{own}, 0, String(65, 'x'), 1, 1, 1, qResult::kInvalidArgument},
          Row{{own}, 0, "career", 1, 1, 1, qResult::kInvalidArgument},
          Row{{own}, 0, "song", 0x80000000, 1, 1, qResult::kInvalidArgument},
          Row{{own}, 0, "song", 1, 5, 1, qResult::kInvalidArgument},
          Row{{own}, 0, "song", 1, 1, 0, qResult::kInvalidArgument}})
        EXPECT_EQ(ann.Call(DKScoresClient::kProtocolID, DK::kRecordSoloScore, {}, row.mPlayers, row.mType,
                           row.mSong, row.mScore, 0, row.mDifficulty, row.mCount, true, false),
                  row.mResult);

    const auto setBadge = [&](uint32_t player, int8_t badge) {
        return ann.Call(DKLeaderboardsClient::kProtocolID, DK::kSetHardcoreStatus, {}, player, badge);
    };
    EXPECT_EQ(setBadge(other, 1), kAccessDenied);
    EXPECT_EQ(setBadge(own, 4), qResult::kInvalidArgument);
    EXPECT_EQ(setBadge(own, 3), qResult::kSuccess);
    DK::SoloResults rows;
    bob.Call(DKLeaderboardsClient::kProtocolID, DK::kGetSoloHighScoresByRankRange, {&rows}, 0, "song", 1, 1);
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(rows[0].mHardcore, 3);
}

TEST_F(ScoreLobby, NeverLosesTheBestScoreToAWorseOne) {
    Boards forgetful(server.mDatabase); // as after a failure: it does not know what comes now
    EXPECT_TRUE(Boards(server.mDatabase).Record("song", 0, {.mAccount = ann.GetID(), .mScore = 300}));
    EXPECT_FALSE(forgetful.Record("song", 0, {.mAccount = ann.GetID(), .mScore = 200}));
    EXPECT_TRUE(forgetful.Record("song", 0, {.mAccount = ann.GetID(), .mScore = 400}));
    EXPECT_EQ(Boards(server.mDatabase).Get("song", 0).GetAll().at(0).mScore, 400u);
}

TEST_F(ScoreLobby, KeepsAsManyScoresOfAPlayerAsThereMayBeSongs) {
    Boards& boards = server.mServer.GetLobby().mBoards;
    for (int song = 0; song < 2000; ++song)
        boards.Record(Format("song%d", song), 0, {.mAccount = ann.GetID(), .mScore = 1});
    const auto play = [](TestPlayer& player, const char* song) {
        return player.Call(DKScoresClient::kProtocolID, DK::kRecordSoloScore, {}, {player.GetID()}, 0, song,
                           100, 0, 1, 1, true, false);
    };
    EXPECT_EQ(play(ann, "another"), kAccessDenied);
    EXPECT_EQ(play(ann, "song7"), qResult::kSuccess);
    EXPECT_EQ(play(bob, "another"), qResult::kSuccess);
}

TEST_F(ScoreLobby, GreetsWithItsMessage) {
    String command;
    EXPECT_EQ(ann.Call(DKConfigClient::kProtocolID, DK::kGetConfig, {nullptr, &command}, "{(locale eng)}"),
              qResult::kSuccess);
    EXPECT_EQ(command, "{news set_motd \"Welcome\"}");
}
