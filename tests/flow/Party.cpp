// An evening of friends at one machine, by their keys alone: they come and go between the songs, and lose
// their controllers.
#include "tests/flow/MenuVisit.h"

#include "meta/shell/UIEventMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"

#include <map>
#include <set>

namespace {

constexpr SDL_Scancode kJoinsSecond = SDL_SCANCODE_F2, kJoinsThird = SDL_SCANCODE_F3,
                       kJoinsFourth = SDL_SCANCODE_F4, kSecond = SDL_SCANCODE_Z, kThird = SDL_SCANCODE_Q;

RovuUser* PlayerAt(int pad) { return TheRovuUserMgr->GetRovuUser(TheUserMgr->GetLocalUserFromPadNum(pad)); }

class Party : public testing::Test {
protected:
    void GoToTheLobby() {
        mVisit.UseKeyboard();
        mVisit.Keys({kEnter});
        mVisit.UntilScreen("matchmaking_screen");
    }
    void Press(SDL_Scancode key) {
        mVisit.Keys({key});
        mVisit.Frames(15);
    }
    static std::string Hint() { return Shown("matchmaking_panel", {"hint.lbl"}); }
    static std::string Note() { return Shown("event_dialog_panel", {"note.lbl"}); }

    MenuVisit mVisit;
};

TEST_F(Party, WhoeverOpenedTheLobbyFindsAPlaceAfterAllFriends) {
    GoToTheLobby();
    for (const SDL_Scancode key : {kJoinsSecond, kJoinsThird, kJoinsFourth}) Press(key);
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 2) << "nobody sings without a microphone";
    EXPECT_FALSE(PlayerAt(0)->IsParticipating());
    mVisit.TakePicture("lobby_place_kept");
    Press(kEnter);
    EXPECT_TRUE(PlayerAt(0)->IsParticipating());
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 3);
    EXPECT_EQ(Hint(), "Everybody here? Then off we go!") << "no key lets anybody in";
    mVisit.TakePicture("lobby_no_more_places");
}

TEST_F(Party, ABystanderAsksBeforeTheBandEnds) {
    GoToTheLobby();
    Press(kJoinsSecond);
    Press(kEscape);
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "abandon_band");
    mVisit.Look("lobby_bystander");
    Press(kEnter); // stays
    EXPECT_EQ(mVisit.Screen(), "matchmaking_screen");
    EXPECT_TRUE(PlayerAt(1)->IsParticipating());
    Press(kEscape);
    mVisit.Keys({kUp, kEnter});
    mVisit.UntilScreen("start_screen");
}

TEST_F(Party, AFriendComesToADuelWithTheInstrumentThatWaitsThere) {
    mVisit.UseKeyboard();
    for (const SDL_Scancode key : {kDown, kDown, kEnter, kEnter}) Press(key);
    mVisit.UntilScreen("matchmaking_screen");
    Press(kDown); // drums
    Press(kJoinsSecond);
    EXPECT_EQ(PlayerAt(0)->GetLocalRovuUser()->ConnectedControllerType(), kControllerDrum);
    EXPECT_EQ(PlayerAt(1)->GetControllerType(), kControllerDrum);
    Press(kEnter);
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 2);
    EXPECT_EQ(PlayerAt(0)->GetControllerType(), kControllerDrum);
    EXPECT_EQ(Shown("helpbar", {"confirm_text.lbl"}), "Go on");
    Press(kSecond); // steps back
    Press(kUp);
    EXPECT_NE(Shown("helpbar", {"confirm_text.lbl"}), "Go on") << "nobody fights alone";
}

TEST_F(Party, EverybodyReadsWhatTheirOwnKeysDo) {
    GoToTheLobby();
    for (const SDL_Scancode key : {kEnter, kJoinsSecond, kJoinsThird}) Press(key);
    Press(SDL_SCANCODE_X); // the second guitar and the drums step back
    EXPECT_EQ(Shown("helpbar", {"confirm_text.lbl"}), "Join in");
    Press(kThird);
    Press(SDL_SCANCODE_M); // and would both drum
    std::set<std::string> keys;
    for (int i = 0; i < 60; ++i) {
        mVisit.Frames(10);
        keys.insert(Shown("matchmaking_panel", {"slot1", "join.pxy", "cap.lbl"}));
    }
    EXPECT_EQ(keys, (std::set<std::string>{"R", "V"})) << "each with the name that is shown";
    Press(kUp);
    EXPECT_EQ(Shown("helpbar", {"confirm_text.lbl"}), "Go on") << "the first player is in the band";
    mVisit.TakePicture("lobby_own_keys");
    Press(SDL_SCANCODE_M);
    Press(kJoinsSecond); // leaves with the last word
    mVisit.Frames(60);
    EXPECT_TRUE(Script("{with helpbar {confirm.grp get showing}}").Int());
}

// Three drummers wait for one place, and their names take turns there.
TEST(Names, ThatTakeTurnsAreEachReadAndMakeNoSound) {
    MenuVisit visit;
    for (int drummer = 0; drummer < 3; ++drummer) visit.Plug(PadKind::Drums, PadSource::Instrument);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Frames(60);
    std::map<int, int> frames; // that each of them is shown for
    for (int frame = 0; frame < 900; ++frame) {
        visit.Frames();
        EXPECT_FALSE(TheSynth->Find<Sequence>("button_scroll")->IsPlaying());
        ++frames[Script("{{{{matchmaking_panel loaded_dir} find slot1} find user_name.lst} first_showing}").Int()];
    }
    for (int drummer = 0; drummer < 3; ++drummer) EXPECT_GT(frames[drummer], 90) << drummer;
}

TEST_F(Party, GuitaristsSwapTheirPartsAndWarmUpWithoutThrowingAnybodyOut) {
    constexpr SDL_Scancode kSecondsRed = SDL_SCANCODE_X, kSecondsStrum = SDL_SCANCODE_M;
    GoToTheLobby();
    for (const SDL_Scancode key : {kEnter, kJoinsSecond, kEnter}) Press(key);
    mVisit.UntilScreen("song_select_screen");
    MenuVisit::Highlight("gaslight");
    Press(kEnter);
    mVisit.UntilScreen("part_screen");
    const auto parts = [] { return std::pair(UserAt(0).GetTrackSym(), UserAt(3).GetTrackSym()); };
    for (const SDL_Scancode key : {kEnter, kSecond}) Press(key);
    EXPECT_EQ(parts(), std::pair(Symbol("guitar"), Symbol("bass")));
    for (const SDL_Scancode key : {kEscape, kSecondsRed, kDown, kEnter, kSecond}) Press(key);
    EXPECT_EQ(parts(), std::pair(Symbol("bass"), Symbol("guitar")));

    for (int tap = 0; tap < 3; ++tap) Press(kSecondsRed); // the third takes the question back
    EXPECT_EQ(mVisit.Screen(), "part_screen");
    EXPECT_TRUE(TheUIEventMgr->CurrentEvent().Null());
    Press(kSecondsRed);
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "leave_parts");
    mVisit.Look("parts_leave");
    Press(kSecond);
    EXPECT_EQ(mVisit.Screen(), "part_screen") << "who answers without looking stays";

    while (mVisit.Screen() == "part_screen")
        for (const SDL_Scancode key : {kSecond, kEnter}) Press(key);
    mVisit.UntilScreen("loading_screen");
    for (const SDL_Scancode key : {kSecondsRed, kSecondsStrum, SDL_SCANCODE_2}) mVisit.Keys({key});
    EXPECT_EQ(mVisit.Screen(), "loading_screen");
    mVisit.TakePicture("loading_keys");
    Press(kEscape);
    EXPECT_EQ(mVisit.Screen(), "part_screen");
}

TEST_F(Party, WhoeverGoesBetweenSongsHoldsNobodyUp) {
    GoToTheLobby();
    Press(kEnter);
    const int kit = mVisit.Plug(PadKind::Drums, PadSource::Instrument);
    mVisit.Join(kit);
    Press(kJoinsSecond);
    ASSERT_EQ(TheRovuUserMgr->GetNumParticipants(), 3);
    Press(kEnter);
    mVisit.UntilScreen("song_select_screen");

    Press(kJoinsSecond); // the second player leaves
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "pad_lost");
    EXPECT_EQ(Note(), "Guitar: press F2 to come back");
    mVisit.Look("song_select_pad_lost");
    Press(kJoinsSecond); // and is back
    EXPECT_TRUE(TheUIEventMgr->CurrentEvent().Null());
    Press(kJoinsSecond);
    Press(kEnter); // keeps waiting
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 3);
    for (const SDL_Scancode key : {kUp, kEnter}) Press(key); // without
    EXPECT_EQ(mVisit.Screen(), "song_select_screen");
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 2);
    Press(kEnter);
    mVisit.UntilScreen("part_screen");

    PadsDisconnect(kit);
    mVisit.Frames(15);
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "pad_lost");
    EXPECT_EQ(Note(), "Drums: plug it in again, or press a button on a spare one");
    mVisit.Look("parts_pad_lost");
    for (const SDL_Scancode key : {kUp, kEnter}) Press(key);
    EXPECT_EQ(mVisit.Screen(), "part_screen");
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 1);
    while (mVisit.Screen() == "part_screen") Press(kEscape);
    mVisit.UntilScreen("song_select_screen");
    mVisit.Frames(15);

    // Friends who come now find the band in the lobby.
    Press(kJoinsThird);
    Press(kThird);
    EXPECT_EQ(mVisit.Screen(), "song_select_screen") << "a stranger chooses nothing";
    mVisit.TakePicture("songs_newcomer");
    Press(kEscape);
    mVisit.UntilScreen("matchmaking_screen");
    mVisit.Frames(30);
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 2);
}

TEST(Songs, ShowTheScoreThatABassistHasJustMade) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.GoToTheParts("lanterns");
    UserAt(0).SetAutoplay(true);
    visit.Taps(0, {kPadDown, kConfirm, kConfirm, kConfirm, kConfirm});
    visit.UntilSongMs(100);
    UserAt(0).SetAutoplay(false); // as far as the profile knows
    visit.UntilScreen("results_screen");
    visit.Frames(120);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("song_select_screen");
    visit.Frames(30);
    const auto shown = [] { return Script("{{song_offer_provider get_highlight_item} best_stars}").Int(); };
    EXPECT_GT(shown(), 0);
    visit.Look("songs_bass_scores");
    visit.Tap(0, kPadWest);
    visit.Look("songs_guitar_scores");
    EXPECT_EQ(shown(), 0) << "nothing was played on the guitar";
}

// The one who opened the band goes home after the first song of three, and the second is lost.
TEST(Songs, ASetGoesOnWithoutWhoeverLeavesAndAfterALoss) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Controller);
    const int kit = visit.Plug(PadKind::Drums, PadSource::Instrument);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Join(kit);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("song_select_screen");
    for (const char* row : {"make_a_setlist", "lanterns", "gaslight", "oddsocks", "play_setlist"}) {
        visit.Frames(30);
        MenuVisit::Highlight(row);
        visit.Tap(0, kConfirm);
    }
    visit.UntilScreen("part_screen");
    const auto begin = [&](std::initializer_list<int> pads, const char* song) {
        while (visit.Screen() == "part_screen")
            for (const int pad : pads) visit.Tap(pad, kConfirm);
        visit.UntilScreen("play_screen");
        EXPECT_EQ(MetaPerformer::Current()->Song(), song);
    };
    const auto end = [&](const char* result) {
        visit.UntilSongMs(500);
        Script(std::string("{session end_game ") + result + "}");
        visit.UntilScreen("results_screen");
        visit.Frames(120);
    };
    begin({0, kit}, "lanterns");
    end("2");
    PadsDisconnect(0);
    visit.Frames(15);
    visit.Tap(kit, kConfirm);
    visit.UntilScreen("pause_screen");
    visit.Frames(60); // hands that still play are not heard
    visit.Look("pause_without_player");
    visit.Taps(kit, {kPadDown, kConfirm});
    visit.UntilScreen("part_screen");
    visit.Frames(30);
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "pad_lost");
    visit.Tap(kit, kConfirm); // keeps waiting
    visit.Frames(30);
    visit.Look("parts_without_player");
    visit.Taps(kit, {kPadUp, kConfirm});
    visit.Frames(30);
    EXPECT_EQ(visit.Screen(), "part_screen");
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 1);
    visit.Look("parts_without");
    begin({kit}, "gaslight");
    end("1");
    visit.Look("lost_within_set");
    Script("{with results_panel {next.lst set_selected next_song}}");
    visit.Tap(kit, kConfirm);
    visit.UntilScreen("play_screen");
    EXPECT_EQ(MetaPerformer::Current()->Song(), "oddsocks");
}

TEST(Songs, ALongSetShowsWhatIsChosenNow) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("song_select_screen");
    visit.Frames(30);
    visit.Tap(0, kPadDown);
    visit.Frames(15);
    visit.Tap(0, kConfirm); // a set
    visit.Frames(30);
    EXPECT_TRUE(Script("{song_offer_provider get_setlist_mode}").Int());
    for (const char* song : {"wireless", "lanterns", "saltrope", "oddsocks", "gaslight"}) {
        MenuVisit::Highlight(song);
        visit.Tap(0, kConfirm);
        visit.Frames(15);
    }
    visit.Look("songs_long_set");
    EXPECT_EQ(Script("{with song_select_panel {set.lst first_showing}}").Int(), 1);
}

} // namespace
