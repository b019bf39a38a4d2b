// Whole evenings at several machines: after each thing that a band does there is a next one.
#include "tests/flow/Machines.h"
#include "tests/flow/Meeting.h"
#include "tests/flow/MenuVisit.h"

#include "game/Game.h"
#include "game/PlayScreen.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "platform/PadSources.h"
#include "tests/Script.h"

#include <gtest/gtest.h>

namespace {

void ChooseSongs(Session& game, std::initializer_list<const char*> rows) {
    if (!ChoosesHere()) return;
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

void BeginASet(Session& game, bool first) {
    Meet(game, first);
    if (first) LeadOn(game);
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    ChooseSongs(game, {"make_a_setlist", "lanterns", "gaslight", "play_setlist"});
    TakeParts(game);
}

void PlayASet(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    BeginASet(game, first);
    UntilSong(game, "lanterns");
    if (!first) { // wonders whether to leave until the others have played to the end
        game.Tap(0, kPadStart);
        game.UntilScreen("pause_screen");
        for (const JoypadButton button : {kPadDown, kPadDown, kPadSouth}) game.Tap(0, button);
        game.Frames(30);
        EXPECT_EQ(Script("{ui_event_mgr current_event}").Sym(), "remote_exit");
    }
    game.UntilScreen("results_screen");
    game.Frames(1);
    EXPECT_FALSE(Script("{ui_event_mgr has_active_dialog_event}").Int()) << "the band has gone on";
    EXPECT_EQ(Shown("results_panel", {"player0.pxy", "name.lbl"}), "Robin");
    EXPECT_EQ(Shown("results_panel", {"player1.pxy", "name.lbl"}), "Alex");
    game.Frames(240);
    if (first) LeadOn(game);
    UntilSong(game, "gaslight");
    game.Frames(240);
}

// The guest has enough after the first song, of which the results still tell.
void GoOnWithASetAlone(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    BeginASet(game, first);
    game.UntilScreen("results_screen");
    game.Frames(120);
    if (!first) return;
    game.Until("the goodbye", [] { return TheNetSession->NumUsers() == 1; });
    game.Frames(30);
    EXPECT_EQ(Shown("passive_messages_panel", {"message.lbl"}), "Alex has left");
    LeadOn(game);
    UntilSong(game, "gaslight");
    game.TakePicture("set_alone");
    EXPECT_EQ(TheGame->NumActivePlayers(), 1);
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 1);
}

// From the lobby to the songs. While the machines ask each other, everybody sees that they do.
void AgreeToGoOn(Session& game) {
    const auto isBusy = [] { return Script("{network_busy_panel is_up}").Int() != 0; };
    if (IsLeaderLocal()) {
        game.Until("the other", [] { return Script("{matchmaking_screen all_ready}").Int() != 0; });
        game.Frames(30);
        game.Tap(0, kPadSouth);
    }
    game.Until("the question", isBusy);
    game.Frames(3);
    Look(game, "agreeing");
    game.UntilScreen("song_select_screen");
    game.Until("the end of it", [=] { return !isBusy(); });
}

// From the part screen to the loading screen and back. The guest turns back as well, or is in a hurry.
void TurnBackWhileLoading(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    Meet(game, first);
    if (first) LeadOn(game);
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    ChooseSongs(game, {"gaslight"});
    for (const bool hurries : {false, true}) {
        game.UntilScreen("part_screen");
        game.Frames(60);
        ChooseParts(game);
        if (first) LeadOn(game);
        game.UntilScreen("loading_screen");
        game.Tap(0, first || !hurries ? kPadStart : kPadSouth);
        if (!first && !hurries) game.Frames(20);
        if (!first) game.TakePicture(hurries ? "loading_hurry" : "loading_back");
    }
    game.UntilScreen("part_screen");
    game.Frames(60);
    TakeParts(game);
    game.Frames(240);
}

// Two guitarists, of whom one will have to play the bass
void ReachForTheSamePart(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    SignIn(game, first ? "Robin" : "Alex", PadKind::Guitar);
    FindTheOther(game, first);
    if (first) LeadOn(game);
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    ChooseSongs(game, {"gaslight"});
    game.UntilScreen("part_screen");
    game.Frames(60);
    for (int step = 0; step < 3; ++step) game.Tap(0, kPadSouth);
    game.Frames(30);
    TakeParts(game);
    EXPECT_EQ(TheRovuUserMgr->GetRovuUsers()[0]->GetTrackSym(), first ? "bass" : "guitar");
}

// The guest goes back from where parts are chosen, and thinks better of it the first time.
void LeaveWhileChoosing(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    Meet(game, first);
    AgreeToGoOn(game);
    game.Frames(60);
    ChooseSongs(game, {"gaslight"});
    game.UntilScreen("part_screen");
    game.Frames(60);
    if (first) {
        game.Until("the goodbye", [] { return TheNetSession->NumUsers() == 1; });
        game.Frames(30);
        EXPECT_EQ(Shown("passive_messages_panel", {"message.lbl"}), "Alex has left");
        return TakeParts(game);
    }
    EXPECT_STREQ(Script("{with helpbar {cancel_text.lbl get text_token}}").Str(), "endgame_hb_leave_session");
    for (const bool leaves : {false, true}) {
        game.Tap(0, kPadEast);
        game.Frames(60);
        if (leaves) game.Tap(0, kPadUp);
        game.TakePicture("leave_parts");
        game.Tap(0, kPadSouth);
        game.Frames(60);
        EXPECT_EQ(game.Screen(), leaves ? "start_screen" : "part_screen");
    }
    EXPECT_FALSE(Script("{ui_event_mgr has_active_dialog_event}").Int()) << "they know why";
    EnterLobby(game); // for a band of one's own
    EXPECT_EQ(TheNetSession->NumUsers(), 1);
    game.Frames(120);
    LeadOn(game);
    game.UntilScreen("song_select_screen");
}

// The guest looks at the list of players when the leader wants to go on, and then a friend joins them.
void DelayTheStart(Session& game, bool first) {
    if (first) {
        game.Frames(120);
        game.Tap(0, kPadSouth);
        game.Frames(120);
        EXPECT_EQ(game.Screen(), "matchmaking_screen");
    } else {
        game.Tap(0, kPadWest);
        game.UntilScreen("players_screen");
        game.Frames(300);
        game.Tap(0, kPadEast);
        game.UntilScreen("matchmaking_screen");
        PadsConnect(PadKind::Guitar, PadSource::Controller);
        game.Frames(30);
        game.Tap(1, kPadSouth);
    }
    game.Until("the friend", [] { return TheNetSession->NumUsers() == 3; });
    game.Frames(60);
    if (!first) game.Tap(1, kPadEast);
    game.Until("the goodbye", [] { return TheNetSession->NumUsers() == 2; });
}

// The band can't play one song, and the guest's machine can't load the other.
void MeetSetbacks(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    game.mExpectsNotices = !first;
    AddSongWithWordsAlone();
    if (!first) {
        DataArray* const files = TheSongMgr->Data("gaslight")->FindArray("song");
        files->FindArray("name")->Node(1) = DataNode("songs/absent");
    }
    Meet(game, first);
    DelayTheStart(game, first);
    if (first) LeadOn(game);
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    ChooseSongs(game, {"serenade"});
    if (first) {
        EXPECT_EQ(game.Screen(), "missing_parts_screen");
        game.Tap(0, kPadSouth);
        game.UntilScreen("song_select_screen");
    }
    ChooseSongs(game, {"gaslight"});
    if (first) return TakeParts(game);
    ChooseParts(game);
    game.UntilScreen("start_screen");
    game.Frames(30);
    EXPECT_STREQ(Script("{with event_dialog_panel {note.lbl get text_token}}").Str(),
                 "band_parted_unplayable");
}

// Two guests lose each other, and their leader neither: in the midst of the song ...
void PlayOnWithABrokenLine(int self) {
    Session game({.mAddress = AddressOf(self + 2)});
    MeetAsThree(game, self);
    StartSong(game);
    if (self > 0) CutLineTo(self == 1 ? 4 : 3);
    game.UntilScreen("results_screen");
    game.Frames(600);
}

// ... or in the lobby, where the one in the last seat has to go.
void AgreeWhoIsLeft(int self) {
    Session game({.mAddress = AddressOf(self + 2)});
    MeetAsThree(game, self);
    if (self > 0) CutLineTo(self == 1 ? 4 : 3);
    const int seat = TheRovuUserMgr->GetRovuUsers()[0]->GetSlot();
    if (seat == 3) {
        game.UntilScreen("start_screen");
        game.Frames(30);
        EXPECT_STREQ(Script("{with event_dialog_panel {note.lbl get text_token}}").Str(), "band_parted_6");
    } else {
        game.Until("the goodbye", [] { return TheNetSession->NumUsers() == 2; });
        game.Frames(1200);
        EXPECT_EQ(game.Screen(), "matchmaking_screen");
        EXPECT_EQ(TheNetSession->NumUsers(), 2);
    }
}

} // namespace

static void OnTwoMachines(void (*play)(bool first)) {
    EXPECT_TRUE(PlayInTurns({[=] { play(true); }, [=] { play(false); }}));
}

TEST(Evening, ASetGoesOnToItsNextSong) { OnTwoMachines(PlayASet); }
TEST(Evening, WhoeverLeavesASetIsMissingFromItsNextSong) { OnTwoMachines(GoOnWithASetAlone); }
TEST(Evening, WhoeverTurnsBackWhileASongLoadsHoldsUpNobody) { OnTwoMachines(TurnBackWhileLoading); }
TEST(Evening, NobodyIsHeldUpByWhatAnotherCannotDo) { OnTwoMachines(MeetSetbacks); }
TEST(Evening, WhoeverLosesAPartToAnotherChoosesAgain) { OnTwoMachines(ReachForTheSamePart); }
TEST(Evening, WhoeverLeavesWhilePartsAreChosenCanPlayElsewhere) { OnTwoMachines(LeaveWhileChoosing); }

TEST(Evening, ASongEndsForAllWhenTheLineBetweenTwoBreaks) {
    EXPECT_TRUE(PlayInTurns({[] { PlayOnWithABrokenLine(0); }, [] { PlayOnWithABrokenLine(1); },
                             [] { PlayOnWithABrokenLine(2); }}));
}

TEST(Evening, TwoWhoLoseEachOtherInTheLobbyAreNotInOneBand) {
    EXPECT_TRUE(
        PlayInTurns({[] { AgreeWhoIsLeft(0); }, [] { AgreeWhoIsLeft(1); }, [] { AgreeWhoIsLeft(2); }}));
}
