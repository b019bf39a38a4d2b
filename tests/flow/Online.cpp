// The whole game with a lobby's server in the same process.
#include "tests/flow/Keys.h"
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
#include "system/VirtualKeyboard.h"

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

// Chooses a row of the list that has the focus.
void Choose(Session& session, const std::string& panel, const std::string& row) {
    Script(("{with " + panel + " {next.lst set_selected_simulate_scroll " + row + "}}").c_str());
    session.Tap(0, kPadSouth);
}

TEST(Online, WithoutAServerTheMenuSaysHowToNameOne) {
    unsetenv("FALWEN_SERVER");
    Session session;
    session.Frames(30);
    session.TakePicture("start");
    Choose(session, "start_panel", "online");
    session.UntilScreen("login_screen");
    session.Frames(30);
    session.TakePicture("no_server");
    EXPECT_EQ(Script("{with login_panel {title.lbl get text_token}}").Sym(), "no_server");
    session.Tap(0, kPadSouth);
    session.UntilScreen("start_screen");

    Choose(session, "start_panel", "leaderboards");
    session.UntilScreen("song_select_screen");
    session.Frames(30);
    session.TakePicture("board_songs");
    session.Tap(0, kPadSouth);
    session.UntilScreen("leaderboards_screen");
    session.Frames(30);
    session.TakePicture("empty_board");
    session.Tap(0, kPadEast);
    session.UntilScreen("song_select_screen");
    session.Frames(10);
    session.Tap(0, kPadEast);
    session.UntilScreen("start_screen");
}

TEST(Online, ASongsScoreGoesUpAndIsOnTheBoard) {
    Lobby::Name();
    Session session;
    Lobby lobby;
    Choose(session, "start_panel", "online");
    session.UntilScreen("login_screen");
    session.Until("the keyboard", [] { return TheVirtualKeyboard.IsShown(); });
    TypeText("Robin");
    session.Frames();
    PressKey(SDLK_RETURN);
    session.Frames(2);
    session.TakePicture("signing_in");
    session.UntilScreen("online_screen");
    EXPECT_GE(TheServer.GetPlayerID(0), 1000u);
    EXPECT_EQ(Vessary.State(), VessaryGateway::kLoggedIn);
    session.Frames(60);
    session.TakePicture("online");
    EXPECT_STREQ(Script("{news motd}").Str(), "Rehearsal at eight");

    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(100);
    TheRovuUserMgr->GetUserFromSlot(0)->SetAutoplay(false); // as far as the profile knows
    session.UntilScreen("results_screen");
    session.Until("the rank", [] { return Script("{meta_performer has_poltiva_data}").Int() != 0; });
    session.Frames(120);
    EXPECT_STREQ(Script("{meta_performer get_poltiva}").Str(),
                 "You are the 1st of your friends!");
    session.TakePicture("ranked");

    session.Tap(0, kPadSouth);
    session.UntilScreen("song_select_screen");
    Script("{with song_select_panel {song.lst set_selected_simulate_scroll gaslight}}");
    session.Frames(120);
    session.TakePicture("mini_board");

    Script("{ui goto_screen start_screen}");
    session.UntilScreen("start_screen");
    Choose(session, "start_panel", "leaderboards");
    session.UntilScreen("song_select_screen");
    Script("{with song_select_panel {song.lst set_selected_simulate_scroll gaslight}}");
    session.Tap(0, kPadSouth);
    session.UntilScreen("leaderboards_screen");
    session.Frames(120);
    session.TakePicture("board");
    const Leaderboard* const board = TheLeaderboards.GetCurrentBoard();
    const PlayerResultRow* const row = board ? board->GetData().GetRowFromIndex(0) : nullptr;
    ASSERT_TRUE(row);
    EXPECT_EQ(row->mName, "Robin");
    EXPECT_GT(row->mScore, 1000);
}

} // namespace
