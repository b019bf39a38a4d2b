// The whole game with a lobby's server in the same process.
#include "tests/flow/Session.h"

#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"
#include "game/RovuUserMgr.h"
#include "online/Leaderboard.h"
#include "online/LeaderboardsMgr.h"
#include "online/Server.h"
#include "online/Vessary.h"
#include "server/Server.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <unistd.h>

namespace {

DataNode Script(const char* text) {
    const DataArrayPtr script(DataReadString(text, ScriptTrust::kDisc));
    return DataNode(*script->Node(0).Evaluate());
}

// On ports of this process's own, since others may play here.
class Lobby {
public:
    static void Name() { setenv("FALWEN_SERVER", MakeString("127.0.0.1:%d", Port()), 1); }

    Lobby() { EXPECT_TRUE(mServer.Open()); }

private:
    static uint16_t Port() { return 20000 + getpid() % 10000 * 2; }
    static LobbyServer::Settings Settings() {
        LobbyServer::Settings settings = *LobbyServer::ReadSettings(FALWEN_SOURCE_DIR "/data/config/net.dta");
        settings.mPort = Port();
        settings.mMessage = "Rehearsal at eight";
        return settings;
    }

    LobbyServer::Database mDatabase{":memory:"};
    LobbyServer::Server mServer{Settings(), mDatabase};
};

TEST(Online, ASongsScoreGoesUpAndIsOnTheBoard) {
    Lobby::Name();
    Session session;
    Lobby lobby;
    session.Frames(120);
    EXPECT_FALSE(TheServer.IsLoggingIn()) << "without a name";
    Script("{server set_new_username Robin}");
    session.Until("the sign-in", [] { return Vessary.State() == VessaryGateway::kLoggedIn; });
    EXPECT_GE(TheServer.GetPlayerID(0), 1000u);
    Script("{profile_mgr set_username {server get_username}}");

    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(100);
    TheRovuUserMgr->GetUserFromSlot(0)->SetAutoplay(false); // as far as the profile knows
    session.UntilScreen("results_screen");
    session.Until("the rank", [] { return Script("{meta_performer has_poltiva_data}").Int() != 0; });
    EXPECT_STREQ(Script("{meta_performer get_poltiva}").Str(), "");

    Script("{do {leaderboards set_highlight_sym gaslight} {leaderboards set_score_type 2} {leaderboards set_offline FALSE}"
           " {leaderboards set_page_size 8} {leaderboards enumerate}}");
    session.Until("the board", [] { return Script("{leaderboards enum_complete}").Int() != 0; });
    const Leaderboard* const board = TheLeaderboards.GetCurrentBoard();
    ASSERT_TRUE(board);
    const PlayerResultRow* const row = board->GetData().GetRowFromIndex(0);
    ASSERT_TRUE(row);
    EXPECT_EQ(row->mName, "Robin");
    EXPECT_GT(row->mScore, 1000);
}

} // namespace
