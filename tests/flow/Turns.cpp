// Players at two machines take turns choosing the song, and what one of them says out of turn hurts nobody.
#include "tests/flow/Machines.h"
#include "tests/flow/Meeting.h"

#include "core/MakeString.h"
#include "game/Game.h"
#include "game/RovuUserMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/songselect/SongSort.h"
#include "meta/songselect/SongSortMgr.h"
#include "net/GameMessages.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "net/UISyncMessages.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"
#include "tests/Script.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"
#include "ui/UIList.h"
#include "ui/UIPanel.h"

#include <gtest/gtest.h>

#include <iterator>

namespace {

// Whatever a drummer may say, one thing after the other.
void SendNonsense(int turn) {
    constexpr int kOpcodes = 23, kValues[] = {-1, 0, 1, 100, 0x7FFFFFFF};
    const RovuUser* const self = TheRovuUserMgr->GetRovuUsers()[0];
    const int value = kValues[turn % std::size(kValues)];
    TheNetSession->SendMsgToAll(PlayerGameplayMsg(self, turn % kOpcodes, value, value, value),
                                kPacketReliable);
    if (turn % kOpcodes != 0) return;
    TheNetSession->SendMsgToAll(PlayerStatsMsg(self, 100, Stats()), kPacketReliable);
    for (const char* command : {"move_on_quickplay", "move_back_quickplay"})
        Script(MakeString("{session send_msg_to_all (song_select_panel %s) 1}", command));
}

// Moves the selection here, and tells the others of it.
void MeddleWithSelection() {
    UIPanel& panel = *TheUI->FocusPanel();
    const RovuUser* const self = TheRovuUserMgr->GetRovuUsers()[0];
    auto* const songs = panel.LoadedDir()->Find<UIList>("song.lst");
    songs->SetSelected(0, -1);
    TheNetSession->SendMsgToAll(ComponentScrollNetMsg(self, songs), kPacketReliable);
    TheNetSession->SendMsgToAll(ComponentFocusNetMsg(self, panel.LoadedDir()->FindComponent("shortcuts.lst")),
                                kPacketReliable);
    TheNetSession->SendMsgToAll(SyncHighlightMsg(*TheSongSortMgr->GetCurrentSort().GetSongList()[0]),
                                kPacketReliable);
}

void HearSomebodyGoBack(Session& game) {
    game.Until("the sound", [] { return TheSynth->Find<Sequence>("button_down")->IsPlaying(); });
}

// Both see what is highlighted before whoever chooses takes it.
void ChooseSong(Session& game, const char* song) {
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    if (ChoosesHere())
        Script(MakeString("{with song_select_panel {song.lst set_selected_simulate_scroll %s}}", song));
    game.Until(song,
               [&] { return Script("{{song_offer_provider get_highlight_item} get_token}").Sym() == song; });
    game.TakePicture(std::string("turns_") + song + (ChoosesHere() ? "_chooser" : "_other"));
    game.Frames(30);
    if (!ChoosesHere()) return MeddleWithSelection();
    game.Frames(60);
    EXPECT_STREQ(TheUI->FocusComponent()->Name(), "song.lst");
    EXPECT_EQ(Script("{with song_select_panel {song.lst selected_sym}}").Sym(), song);
    LeadOn(game);
}

// With a second thought about the second song. The other looks on, and has the same set in the end.
void ChooseSet(Session& game) {
    if (ChoosesHere()) {
        const auto take = [&](const char* row) {
            Script(MakeString("{with song_select_panel {song.lst set_selected_simulate_scroll %s}}", row));
            game.Frames(30);
            game.Tap(0, kPadSouth);
            game.Frames(60);
        };
        for (const char* row : {"make_a_setlist", "lanterns", "gaslight"}) take(row);
        game.Tap(0, kPadEast);
        game.Frames(60);
        for (const char* row : {"oddsocks", "play_setlist"}) take(row);
    } else {
        game.Until("the set", [] { return Script("{meta_performer indexed_song 1}").Sym() == "oddsocks"; });
        game.TakePicture("turns_set_other");
        for (const char* key : {"move", "confirm", "option1"})
            EXPECT_FALSE(Script(MakeString("{with helpbar {%s.grp get showing}}", key)).Int()) << key;
    }
    game.UntilScreen("part_screen");
    game.Frames(60);
    EXPECT_EQ(MetaPerformer::Current()->GetSongs(), (std::vector<Symbol>{"lanterns", "oddsocks"}));
}

// The leader goes back from where parts are chosen.
void GoBackToTheSongs(Session& game) {
    if (IsLeaderLocal()) {
        game.Frames(60);
        game.Tap(0, kPadEast);
        game.Frames(30);
        for (const JoypadButton button : {kPadUp, kPadSouth}) game.Tap(0, button); // yes, everybody
    } else {
        HearSomebodyGoBack(game);
    }
    game.UntilScreen("song_select_screen");
    game.Frames(60);
}

// A minute without a key, of which only the end is waited for
void ChooseNothing(Session& game) {
    const bool chose = ChoosesHere();
    if (chose) Script("{song_select_panel set turn_ends 0.0}");
    game.Until("the other's turn", [=] { return ChoosesHere() != chose; });
    game.Frames(60);
    EXPECT_EQ(ChoosesHere(), !chose);
}

void TakeTurns(bool first) {
    Session game({.mAddress = AddressOf(first ? 2 : 3)});
    Meet(game, first);
    if (first) LeadOn(game);
    ChooseSong(game, "gaslight");
    ChooseParts(game);
    game.Frames(30);
    if (first) game.Tap(0, kPadSouth);
    game.Until("the song", [&, turn = 0]() mutable {
        if (!first) SendNonsense(turn++);
        return game.Screen() == "play_screen" && TheGame->GetSongMs() > 3000;
    });
    game.Frames(60);
    EXPECT_EQ(game.Screen(), "play_screen");

    if (first) Script("{session end_game 2}");
    game.UntilScreen("results_screen");
    game.Frames(240);
    if (first) {
        Script("{with results_panel {next.lst set_selected_simulate_scroll leave_song}}");
        LeadOn(game);
    }
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    EXPECT_EQ(ChoosesHere(), !first);
    if (!first) game.Tap(0, kPadEast);
    HearSomebodyGoBack(game);
    game.UntilScreen("matchmaking_screen");
    game.Frames(60);
    if (first) LeadOn(game);
    ChooseSong(game, "lanterns");
    game.UntilScreen("part_screen");
    GoBackToTheSongs(game);
    EXPECT_EQ(ChoosesHere(), !first);
    for (int turn = 0; turn < 2; ++turn) ChooseNothing(game);
    ChooseSet(game);
    GoBackToTheSongs(game);
    if (!first) return;
    game.Until("one's own turn again", ChoosesHere);
    game.Frames(30);
    game.TakePicture("turns_alone");
    LeadOn(game);
    game.UntilScreen("part_screen");
}

// The second of three chooses, and what that machine sends to the third gets lost. Then it names a song in
// which nobody has a part.
void ChooseOverABrokenLine(int self) {
    Session game({.mAddress = AddressOf(self + 2)});
    MeetAsThree(game, self);
    if (self == 0) {
        Script("{meta_performer advance_song_select_user}");
        LeadOn(game);
    }
    game.UntilScreen("song_select_screen");
    game.Frames(60);
    EXPECT_EQ(ChoosesHere(), self == 1);
    if (self == 1) {
        CutLineTo(4);
        Script("{with song_select_panel {song.lst set_selected_simulate_scroll lanterns}}");
        game.Tap(0, kPadSouth);
    }
    game.UntilScreen("part_screen");
    EXPECT_EQ(MetaPerformer::Current()->Song(), "lanterns");

    GoBackToTheSongs(game);
    if (self == 1) Script("{do {meta_performer set_song tutorial_vocals} {song_offer_provider move_on}}");
    game.UntilScreen("start_screen");
    game.Frames(30);
    EXPECT_STREQ(Script("{with event_dialog_panel {note.lbl get text_token}}").Str(), "band_parted_5");
}

} // namespace

TEST(Turns, EverybodyKnowsTheSongBeforePartsAreChosen) {
    EXPECT_TRUE(PlayInTurns({[] { ChooseOverABrokenLine(0); }, [] { ChooseOverABrokenLine(1); },
                             [] { ChooseOverABrokenLine(2); }}));
}
TEST(Turns, PlayersTakeTurnsChoosingWhateverElseOneOfThemSays) {
    EXPECT_TRUE(PlayInTurns({[] { TakeTurns(true); }, [] { TakeTurns(false); }}));
}
