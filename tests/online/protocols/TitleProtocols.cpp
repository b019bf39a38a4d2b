// The calls of the game's own service, as they travel.

#include "online/protocols/TitleProtocols.h"

#include "middleware/duplication/ProtocolRequestBroker.h"
#include "middleware/duplication/ServerProtocol.h"
#include "tests/middleware/Party.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

template <class... T> std::vector<int> BytesOf(const T&... values) {
    Message message;
    Put(message, values...);
    const auto bytes = message.GetBuffer().GetContent().subspan(Message::kHeaderSize);
    return {bytes.begin(), bytes.end()};
}

class BoardServer : public ServerProtocol {
public:
    BoardServer() {
        SetProtocolID(DKLeaderboardsClient::kProtocolID);
        Serve(DK::kGetSoloHighScoresByRankRange, &BoardServer::ByRank);
        Serve(DK::kSetHardcoreStatus, &BoardServer::SetStatus);
    }
    std::string mLog;

private:
    DK::SoloResults ByRank(int type, const String& song, uint32_t first, uint32_t last) {
        mLog += Format("%d %s %u-%u,", type, song.c_str(), first, last);
        DK::SoloResults rows;
        for (uint32_t rank = first; rank <= last; rank++)
            rows.push_back(
                {.mName = Format("p%u", rank), .mRank = rank, .mScore = 1000 - rank, .mHardcore = 3});
        return rows;
    }
    void SetStatus(uint32_t player, int status) { mLog += Format("%u is %d,", player, status); }
};

} // namespace

TEST(TitleProtocols, PutTheirRecordsFieldByField) {
    EXPECT_EQ(BytesOf(DKPresenceInfo{{"ab", 5}, true}),
              (std::vector<int>{3, 0, 'a', 'b', 0, 5, 0, 0, 0, 0, 0, 0, 0, 1}));
    EXPECT_EQ(BytesOf(DKSoloResults{"a", 0, 1000, 4, 2, 0, 70000, 1, -1}),
              (std::vector<int>{2,    0,    'a', 0,               // name
                                0,    0,    0,   0, 0, 0,   0, 0, // the platform's value
                                0xE8, 3,    0,   0, 4,            // player, difficulty
                                2,    0,    0,   0, 0, 0,   0, 0, // rank, reserved
                                0x70, 0x11, 1,   0, 1, 0xFF}));   // score, players, badge
}

TEST(TitleProtocols, CarryQuestionsAndRows) {
    Stations stations;
    Party party(stations);
    party.At([&] {
        ProtocolRequestBroker broker;
        BoardServer server;
        DKLeaderboardsClient client;
        broker.RegisterProtocol(server);
        broker.RegisterProtocol(client);
        client.UseLocalLoopback(1000, 2);

        DK::SoloResults rows(5);
        ProtocolCallContext byRank, status;
        EXPECT_TRUE(client.Call(byRank, DK::kGetSoloHighScoresByRankRange, {&rows}, 3, "gaslight", 11, 12));
        EXPECT_TRUE(client.Call(status, DK::kSetHardcoreStatus, {}, 1000, 2));
        EXPECT_EQ(status.GetOutcome(), qResult::kSuccess);
        EXPECT_EQ(server.mLog, "3 gaslight 11-12,1000 is 2,");
        ASSERT_EQ(rows.size(), 2u);
        EXPECT_EQ(rows[1].mName, "p12");
        EXPECT_EQ(rows[1].mScore, 988u);
        EXPECT_EQ(rows[1].mHardcore, 3);
    });
}
