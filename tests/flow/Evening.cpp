// Whole evenings at several machines: after each thing that a band does there is a next one.
#include "tests/flow/Machines.h"
#include "tests/flow/Meeting.h"

#include "game/Game.h"
#include "game/PlayScreen.h"
#include "meta/songselect/MetaPerformer.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "tests/Script.h"

#include <gtest/gtest.h>

namespace {

void ChooseSongs(Session& game, std::initializer_list<const char*> rows) {
    if (!IsLeaderLocal()) return;
    for (const char* const row : rows) {
        Script(std::string("{with song_select_panel {song.lst set_selected_simulate_scroll ") + row + "}}");
        game.Frames(30);
        game.Tap(0, kPadSouth);
        game.Frames(60);
    }
}

void UntilSong(Session& game, const char* song) {
    game.Until(song, [&] {
        return game.Screen() == "play_screen" && MetaPerformer::Current()->Song() == song &&
               !ThePlayScreen->IsGameOver();
    });
    game.UntilSongMs(3000);
}

void PlayASet(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    Meet(game, first);
    if (first) LeadOn(game);
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    ChooseSongs(game, {"make_a_setlist", "lanterns", "gaslight", "play_setlist"});
    TakeParts(game);
    UntilSong(game, "lanterns");
    game.UntilScreen("results_screen");
    game.Frames(240);
    if (first) LeadOn(game);
    UntilSong(game, "gaslight");
    game.Frames(240);
}

// From the part screen to the loading screen and back.
void TurnBackWhileLoading(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    Meet(game, first);
    if (first) LeadOn(game);
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    ChooseSongs(game, {"gaslight"});
    game.UntilScreen("part_screen");
    ChooseParts(game);
    if (first) LeadOn(game);
    game.UntilScreen("loading_screen");
    game.Tap(0, kPadEast);
    game.Frames(first ? 1 : 30);
    game.TakePicture(first ? "loading_back_leader" : "loading_back_guest");
    game.UntilScreen("part_screen");
    game.Frames(120);
    TakeParts(game);
    game.Frames(240);
}

} // namespace

static void OnTwoMachines(void (*play)(bool first)) {
    EXPECT_TRUE(PlayInTurns({[=] { play(true); }, [=] { play(false); }}));
}

TEST(Evening, ASetGoesOnToItsNextSong) { OnTwoMachines(PlayASet); }
TEST(Evening, WhoeverTurnsBackWhileASongLoadsHoldsUpNobody) { OnTwoMachines(TurnBackWhileLoading); }
