// Lines between machines that break for a while, in the midst of a song.
#include "tests/flow/Machines.h"
#include "tests/flow/Meeting.h"
#include "tests/flow/Session.h"

#include "game/Game.h"
#include "net/NetSession.h"
#include "online/Server.h"
#include "platform/PadSources.h"
#include "tests/Script.h"

#include <gtest/gtest.h>

namespace {

constexpr int kFramesASecond = 60;

// Between the leader and one of two guests
void BreakTheLine(Session& game, int self, int seconds) {
    const int other = self == 0 ? 3 : 2;
    if (self < 2) CutLineTo(other);
    game.Frames(seconds * kFramesASecond);
    if (self < 2) MendLineTo(other);
}

TEST(Lines, ThatBreakForAMomentPartNobodyAndForLongerOnlyWhoLostTheLeader) {
    const auto play = [](int self) {
        Session game({.mAddress = AddressOf(self + 2)});
        game.mExpectsNotices = true;
        MeetAsThree(game, self);
        Script("{emulator disable}"); // a fast line
        StartSong(game);
        BreakTheLine(game, self, 14);
        game.Frames(8 * kFramesASecond);
        EXPECT_EQ(TheNetSession->NumUsers(), 3);

        BreakTheLine(game, self, 16);
        game.Frames(20 * kFramesASecond);
        const bool isLost = self == 1;
        EXPECT_EQ(TheNetSession->NumUsers(), isLost ? 0 : 2) << self;
        EXPECT_EQ(game.Screen() == "play_screen", !isLost) << self << " at " << game.Screen();
        if (!isLost) game.UntilScreen("results_screen");
    };
    EXPECT_TRUE(PlayInTurns({[&] { play(0); }, [&] { play(1); }, [&] { play(2); }}));
}

// Whoever joins has to reach everybody, and asks the lobby for each of them.
TEST(Lines, ToTheLobbyMayBreakWithoutClosingTheBandToOthers) {
    auto& isBack = MakeShared<bool>();
    const auto play = [&](int self) {
        constexpr const char* kNames[] = {"Robin", "Alex", "Sam"};
        Session game({.mAddress = AddressOf(self + 2)});
        SignIn(game, kNames[self], self == 1 ? PadKind::Drums : PadKind::Guitar);
        EnterLobby(game);
        if (self == 2) game.Until("the guest", [&] { return isBack; });
        Script(self == 0 ? "{matchmaker find_players TRUE FALSE}" : "{matchmaker find_players FALSE TRUE}");
        if (self == 1) {
            game.Until("the leader", [] { return TheNetSession->NumUsers() == 2; });
            game.Frames(kFramesASecond);
            Script("{vessary force_logout}"); // which is followed by another login
            game.Until("the end of the connection", [] { return !TheServer.IsConnected(); });
            game.Until("another one", [] { return TheServer.IsConnected(); });
            game.Frames(2 * kFramesASecond);
            isBack = true;
        }
        game.Until("the others", [] { return TheNetSession->NumUsers() == 3; });
        game.Frames(kFramesASecond);
    };
    EXPECT_TRUE(PlayInTurns({[&] { play(0); }, [&] { play(1); }, [&] { play(2); }}));
}

} // namespace
