// The story through its real screens, from a new band to the credits.
#include "tests/Download.h"
#include "tests/flow/Hud.h"
#include "tests/flow/MenuVisit.h"
#include "tests/flow/Voice.h"

#include "core/Dir.h"
#include "core/MakeString.h"
#include "game/ContentMgr.h"
#include "game/Game.h"
#include "game/Player.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/ContextChecker.h"
#include "meta/shell/V6Label.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/StoryProgress.h"
#include "render/Trans.h"
#include "stage/V6CrowdAudio.h"
#include "stage/V6Director.h"
#include "synth/StreamClip.h"
#include "system/PlatformMgr.h"
#include "ui/UIList.h"
#include "ui/UIListLabel.h"
#include "world/Dir.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <set>

namespace {

class Tour : public MenuVisit {
public:
    explicit Tour(const Machine& machine = {}) : MenuVisit(machine) {
        Plug(PadKind::Guitar, PadSource::Instrument);
    }

    void Go(JoypadButton button, const std::string& screen) {
        Tap(0, button);
        UntilScreen(screen);
        Frames(15);
    }
    // A row of a panel's list, by name
    void Choose(const std::string& panel, const std::string& row, const std::string& screen) {
        Highlight(panel, "next.lst", row);
        Go(kConfirm, screen);
    }
    void Highlight(const std::string& panel, const std::string& list, const std::string& row) {
        const auto selected = [&] {
            return Script("{with " + panel + " {" + list + " selected_sym}}").Sym();
        };
        JoypadButton way = kPadDown;
        for (int presses = 0; selected() != row.c_str(); ++presses) {
            ASSERT_LT(presses, 30) << panel << " has no " << row;
            const Symbol before = selected();
            Tap(0, way);
            Frames(15);
            if (selected() == before) way = kPadUp; // the list ends here
        }
        Frames(15);
        EXPECT_NE(HighlightedRow(panel, list), "") << row;
    }
    // All that it says, in whatever slots its list's look has
    static std::string HighlightedRow(const std::string& panel, const std::string& list) {
        auto& rows =
            dynamic_cast<UIList&>(*Script("{{" + panel + " loaded_dir} find " + list + "}").GetObj());
        std::string words;
        for (ObjDirItr<UIListLabel> look(rows.GetUIListDir(), true); look; ++look) {
            UIListLabel slot;
            slot.ResourceCopy(look);
            V6Label label;
            rows.GetListState().Provider()->Text(rows.Selected(), rows.SelectedData(), &slot, &label);
            words += label.DisplayText();
        }
        return words;
    }
    void Look(const std::string& name) {
        DrawnFrames(15); // what moves as it is drawn comes to rest
        TakePicture(name);
    }

    // Others may join the guitarist.
    void BeginStory(const std::vector<int>& others = {}) {
        Choose("start_panel", "story", "rovu_select_screen");
        Look("story_saves");
        Go(kConfirm, TheProfileMgr.GetProfile()->GetProgress(0) ? "matchmaking_screen" : "opening_screen");
        if (Screen() == "opening_screen") Go(kConfirm, "matchmaking_screen");
        Join(0);
        for (const int pad : others) Join(pad);
        Tap(0, kConfirm);
        PassWords("story_screen");
    }
    // Past hints, postcards and credits
    void PassWords(const std::string& screen) {
        for (int i = 0; i < 20 && Screen() != screen; ++i) {
            Frames(60);
            if (Screen() == screen) break;
            if (!Screen().empty()) mPassed += Screen() + " ";
            Tap(0, Screen() == "credits_screen" ? kCancel : kConfirm);
            Frames(30);
        }
        ASSERT_EQ(Screen(), screen) << mPassed;
        Frames(30); // a hint or a save may come
        if (Screen() != screen) PassWords(screen);
    }
    std::string Passed() { return std::exchange(mPassed, {}); }

    // The guitar, on easy or a step above
    void TakePart(bool onMedium = false) {
        UntilScreen("part_screen");
        for (int step = 0; step < 6 && Screen() == "part_screen"; ++step) {
            Frames(15);
            if (step == 1 && onMedium) Tap(0, kPadDown);
            Frames(15);
            for (RovuUser* user : TheRovuUserMgr->GetParticipatingRovuUsers()) Tap(user->GetPad(), kConfirm);
            Frames(15);
        }
        UntilScreen("play_screen");
    }
    // The computer plays.
    void PlaySong() {
        UntilScreen("play_screen");
        for (RovuUser* user : TheRovuUserMgr->GetParticipatingRovuUsers()) user->SetAutoplay(true);
        UntilSongMs(100);
        for (RovuUser* user : TheRovuUserMgr->GetParticipatingRovuUsers())
            user->SetAutoplay(false); // as far as the story knows
        Until("results", [this] {
            if (!mPlayedOn && FinaleCard().Showing()) PlayOn();
            return Screen() == "results_screen";
        });
        mLastShot = SeenFrom();
        Frames(110);
        Tap(0, kConfirm); // to the next one, or on with the story
    }
    // After the story's last song everybody may make some noise, until the results come: each lane of an
    // instrument has its firework.
    void PlayOn() {
        mPlayedOn = true;
        const float since = TheTaskMgr.UISeconds();
        Frames(60);
        for (Player* const player : TheGame->GetActivePlayers()) player->SetAutoplay(false);
        for (const Player* const player : TheGame->GetActivePlayers()) {
            const TrackType part = player->GetTrackType();
            if (part == kTrackVocals) {
                for (const int burst : {1, 2}) Burst(burst).StopAnimation();
                const auto sung = [] { return Burst(1).IsAnimating() || Burst(2).IsAnimating(); };
                Until("fireworks for the voice", sung);
                Look("story_finale_sung");
                continue;
            }
            const int pad = player->GetUser()->GetLocalUser()->GetPadNum();
            for (int lane = part == kTrackDrum ? 0 : kOpen; lane < 5; ++lane) {
                RndAnimatable& burst = Burst(std::max(lane, 0));
                burst.StopAnimation();
                Strike(pad, part == kTrackDrum, lane);
                EXPECT_TRUE(burst.IsAnimating()) << TrackTypeToSym(part).Str() << lane;
                Frames(6);
            }
            Look(MakeString("story_finale_%s", TrackTypeToSym(part)));
        }
        Until("a free view of them", [] { return !FinaleCard().Showing(); });
        Look("story_finale");
        EXPECT_LT(TheTaskMgr.UISeconds() - since, 7);
        UntilScreen("results_screen");
        EXPECT_GT(TheTaskMgr.UISeconds() - since, 10);
    }
    static RndGroup& FinaleCard() { return OnHud<RndGroup>({"endgame_feedback_01", "card.grp"}); }
    static constexpr int kOpen = -1; // a strum without a fret
    void Strike(int pad, bool drum, int lane) {
        constexpr JoypadButton kDrums[] = {kPadL1, kPadEast, kPadNorth, kPadWest, kPadSouth},
                               kFrets[] = {kPadSouth, kPadEast, kPadNorth, kPadWest, kPadL1};
        if (drum) return Tap(pad, kDrums[lane]);
        if (lane != kOpen) PadsSetButton(pad, kFrets[lane], true);
        Tap(pad, kPadDown);
        if (lane != kOpen) PadsSetButton(pad, kFrets[lane], false);
        Frames();
    }
    static RndAnimatable& Burst(int i) {
        return *TheV6Director->CurrentWorld()->Find<RndAnimatable>(MakeString("burst%d.anim", i));
    }
    bool HasPlayedOn() const { return mPlayedOn; }
    static Symbol SeenFrom() { return TheWorld->GetCameraManager().CurrentShot()->Category(); }
    Symbol LastShot() const { return mLastShot; } // of the last song, behind its results
    void PlaySet(int numSongs) {
        for (int song = 0; song < numSongs; ++song) PlaySong();
        const int earned =
            TheStory->GetProgress()->GetCreditsBanked(); // at the results, whoever goes home then
        UntilScreen("set_complete_screen");
        Frames(600);
        EXPECT_EQ(TheStory->GetProgress()->GetCreditsBanked(), earned);
        EXPECT_EQ(Shown("set_complete_panel", {"credits.lbl"}), std::to_string(earned));
    }

private:
    std::string mPassed;
    Symbol mLastShot;
    bool mPlayedOn = false;
};

StoryProgress& Save() { return *TheStory->GetProgress(); }

// It can be seen again, and then leads back to the films.
TEST(Story, OpensWithAFilm) {
    Tour tour;
    tour.Choose("start_panel", "story", "rovu_select_screen");
    tour.Go(kConfirm, "opening_screen");
    std::set<std::string> subtitles;
    for (int second = 0; tour.Screen() == "opening_screen"; ++second) {
        ASSERT_LT(second, 30);
        if (second % 2 == 1) tour.TakePicture("story_opening_" + std::to_string(10 + second));
        subtitles.insert(Shown("opening_panel", {"subtitles.lbl"}));
        tour.DrawnFrames(60);
    }
    subtitles.erase("");
    EXPECT_EQ(subtitles.size(), 4u);
    tour.UntilScreen("matchmaking_screen");
    tour.Join(0);
    tour.Tap(0, kConfirm);
    tour.PassWords("story_screen");
    tour.Choose("story_panel", "story_films", "media_screen");
    Script("{profile_mgr set_subtitles FALSE}");
    tour.Go(kConfirm, "opening_screen");
    tour.Frames(180);
    EXPECT_EQ(Shown("opening_panel", {"subtitles.lbl"}), "");
    tour.Go(kCancel, "media_screen");
}

// Whoever presses another key learns which one pauses.
TEST(Story, ItsFilmsCanBePaused) {
    Tour tour;
    tour.UseKeyboard();
    const auto isPaused = [] { return Script("{with opening_panel {paused.grp get showing}}").Int() != 0; };
    const auto hint = [] { return Script("{with opening_panel {hint.lbl get alpha}}").Float(); };
    tour.Choose("start_panel", "story", "rovu_select_screen");
    tour.Go(kConfirm, "opening_screen");
    tour.Frames(30);
    EXPECT_EQ(hint(), 1);
    tour.Frames(210);
    EXPECT_EQ(hint(), 0);
    tour.Keys({kDown});
    tour.Frames(10);
    tour.Look("story_film_hint");
    EXPECT_EQ(hint(), 1);
    EXPECT_EQ(Shown("opening_panel", {"hint.lbl"}), "Esc pauses the film");

    tour.Keys({kEscape});
    tour.Look("story_film_paused");
    EXPECT_TRUE(isPaused());
    tour.Frames(40 * 60); // longer than the film
    EXPECT_EQ(hint(), 0);
    EXPECT_EQ(tour.Screen(), "opening_screen");
    tour.Keys({kEnter});
    EXPECT_FALSE(isPaused());
    tour.Frames(60);
    EXPECT_EQ(tour.Screen(), "opening_screen");

    // Nor does anybody miss what they cannot see.
    PadsPressHome();
    tour.DrawnFrames(2);
    EXPECT_TRUE(isPaused());
    tour.Keys({kEnter}); // the menu closes
    tour.Frames(40 * 60);
    EXPECT_EQ(tour.Screen(), "opening_screen");
    tour.Keys({kEnter});
    EXPECT_FALSE(isPaused());
    ThePlatformMgr.Export(FocusLostMsg(), false);
    EXPECT_TRUE(isPaused());
    tour.Keys({kEscape});
    tour.UntilScreen("matchmaking_screen");

    Script("{show_film intro start_screen}"); // one without words
    tour.UntilScreen("film_screen");
    tour.Frames(30);
    EXPECT_EQ(Shown("film_panel", {"hint.lbl"}), "Esc pauses the film");
    tour.Keys({kEscape});
    tour.Look("story_film_without_words");
    tour.Frames(40 * 60);
    EXPECT_EQ(tour.Screen(), "film_screen");
    tour.Keys({kEnter, kEscape, kEscape});
    tour.UntilScreen("start_screen");
}

TEST(Story, LeadsANewBandToTheCredits) {
    Tour tour;
    tour.Look("start");
    tour.BeginStory();
    EXPECT_EQ(tour.Passed(), "hint_screen ");
    tour.Look("story_menu_new");
    for (const auto& [row, screen] :
         std::initializer_list<std::pair<const char*, const char*>>{{"story_challenges", "cred_store_screen"},
                                                                    {"story_album", "memorabilia_screen"},
                                                                    {"story_prizes", "prize_screen"},
                                                                    {"story_films", "media_screen"},
                                                                    {"story_chapters", "chapter_screen"}}) {
        tour.Choose("story_panel", row, screen);
        tour.Look(std::string(row) + "_new");
        tour.Go(kCancel, "story_screen");
    }

    const StoryChapter* lastTown = nullptr;
    for (const auto& chapter : TheStory->GetChapterData())
        if (!chapter->IsChallenge()) lastTown = chapter.get();
    int slot = 0;
    for (const auto& chapter : TheStory->GetChapterData()) {
        if (chapter->IsChallenge()) continue;
        ASSERT_FALSE(Save().IsChapterLocked(*chapter)) << chapter->ChapterName().Str();
        for (const Symbol song : chapter->Songs()) {
            SCOPED_TRACE(song.Str());
            tour.Choose("story_panel", "story_chapters", "chapter_screen");
            EXPECT_EQ(TheStory->GetSelectedChapter(), chapter.get()) << "the way on";
            tour.Look("story_chapter_" + std::to_string(slot));
            tour.Go(kConfirm, "chapter_song_screen");
            tour.Frames(20);
            tour.Highlight("chapter_song_panel", "songs.lst", song.Str());
            tour.Look(std::string("story_songs_") + song.Str());
            tour.Tap(0, kConfirm);
            tour.TakePart();
            // There is a tip on the way to a new town; later songs introduce themselves.
            EXPECT_EQ(Script("{loading_panel get line}").ForceSym(),
                      song == chapter->GetSong(0)
                          ? Symbol()
                          : GenerateSymbolForSongSpecificEntry(song, "loading_sounds", 0));
            // The town welcomes the band to its first song, and sees it off after the last one.
            const bool isNew = song == chapter->GetSong(0), isLast = song == chapter->Songs().back();
            auto* const bank = TheV6CrowdAudio->Bank();
            tour.Look(std::string("story_arrival_") + song.Str());
            EXPECT_EQ(tour.SeenFrom() == "intro_venue", isNew);
            EXPECT_EQ(TheGame->GetSongMs() < -6000, isNew);
            const auto& welcome = *bank->Find<StreamClip>("welcome");
            EXPECT_EQ(welcome.IsPlaying(), isNew);
            if (isNew) {
                tour.Frames(60); // the sound of the town before fades
                EXPECT_GT(welcome.Faders().GetVal(), -10);
            }
            tour.PlaySet(1);
            EXPECT_EQ(tour.HasPlayedOn(), isLast && chapter.get() == lastTown) << "the finale";
            EXPECT_EQ(tour.LastShot(), isLast ? "outro_venue" : "win");
            tour.Look(std::string("story_set_") + song.Str());
            EXPECT_TRUE(Save().IsChapterSongPlayed(*chapter, song));
            tour.Tap(0, kConfirm);
            tour.UntilScreen("story_new_memorabilia_screen"); // at what the song has brought
            EXPECT_EQ(Script("{memorabilia_panel get_selected_memorabilia}").Sym(),
                      Symbol(("memo_3star_" + std::string(song.Str())).c_str()));
            const bool done = Save().IsChapterCompleted(*chapter);
            tour.PassWords(done ? "story_screen" : "chapter_song_screen");
            if (!done) tour.Go(kCancel, "chapter_screen"), tour.Go(kCancel, "story_screen");
            tour.Passed();
        }
        ++slot;
    }
    EXPECT_TRUE(Save().IsFinaleComplete());
    tour.Look("story_menu_complete");
    tour.Choose("story_panel", "story_album", "memorabilia_screen");
    tour.Look("story_album_complete");
}

TEST(Story, ATownWelcomesTheBandOnce) {
    Tour tour;
    tour.BeginStory();
    tour.Choose("story_panel", "story_chapters", "chapter_screen");
    tour.Go(kConfirm, "chapter_song_screen");
    for (const bool isNew : {true, false}) {
        tour.Tap(0, kConfirm);
        tour.TakePart();
        tour.Frames(10);
        EXPECT_EQ(tour.SeenFrom() == "intro_venue", isNew);
        tour.Go(kPadStart, "pause_screen");
        Script("{with pause_panel {next.lst set_selected leave_song}}");
        tour.Go(kConfirm, "chapter_song_screen");
    }
}

// Here the band is one song away from the end.
TEST(Story, EndsWithTheWholeBandsFireworks) {
    const TempFolder folder;
    WriteHum(folder.Path() / "hum.wav", 57, 900, 2);
    Tour tour({.mMicrophones = folder.Path() / "hum.wav"});
    tour.Plug(PadKind::Guitar, PadSource::Instrument);
    tour.Plug(PadKind::Drums, PadSource::Instrument);
    tour.Plug(PadKind::Plain, PadSource::Controller);
    tour.BeginStory({1, 2, 3});
    const Symbol last("saltrope");
    const auto finish = [](const StoryChapter& chapter, Symbol song, int players) {
        Save().HandleCompleteSongSet(chapter, song, 3, 50'000, kDifficultyEasy, players, 1);
    };
    for (const auto& chapter : TheStory->GetChapterData())
        for (const Symbol song : chapter->Songs())
            if (!chapter->IsChallenge() && song != last && TheStory->GetPerformer()->CanPlaySong(song))
                finish(*chapter, song, song == "gaslight" ? 1 : 4);
    tour.Choose("story_panel", "story_chapters", "chapter_screen");
    tour.Tap(0, kConfirm);
    tour.PassWords("chapter_song_screen");
    tour.Highlight("chapter_song_panel", "songs.lst", last.Str());
    tour.Tap(0, kConfirm);
    tour.TakePart();
    EXPECT_EQ(TheGame->GetActivePlayers().size(), 4u);
    tour.PlaySet(1);
    EXPECT_TRUE(tour.HasPlayedOn());
    const auto hasPlayedItAll = [] {
        return TheProfileMgr.GetProfile()->HasAccomplishment("acc_complete_story_half_day");
    };
    EXPECT_FALSE(hasPlayedItAll()) << "one song was played alone";
    finish(*TheStory->FindChapter("first_light"), "gaslight", 4);
    EXPECT_TRUE(hasPlayedItAll()) << "and one cannot be sung";
    // Whoever goes home now finds the credits another day.
    Save().ClearLastSetState();
    tour.GotoScreen("story_screen");
    tour.PassWords("story_screen");
    EXPECT_NE(tour.Passed().find("credits_screen"), std::string::npos);
}

// Thunder in a Teacup has no words: the town counts as done without it, and the way goes on.
TEST(Story, LeadsABandWithASingerPastASongWithoutWords) {
    const TempFolder folder;
    WriteHum(folder.Path() / "hum.wav", 57, 900, 2);
    Tour tour({.mMicrophones = folder.Path() / "hum.wav"});
    tour.BeginStory({tour.Plug(PadKind::Plain, PadSource::Controller)});
    std::string refused;
    for (int songs = 0; !Save().IsFinaleComplete(); ++songs) {
        ASSERT_LT(songs, 10) << "the story never ends";
        tour.Choose("story_panel", "story_chapters", "chapter_screen");
        const StoryChapter& chapter = *TheStory->GetSelectedChapter();
        tour.Go(kConfirm, "chapter_song_screen");
        for (const Symbol song : chapter.Songs()) {
            if (TheStory->GetPerformer()->CanPlaySong(song)) continue;
            tour.Highlight("chapter_song_panel", "songs.lst", song.Str());
            tour.Go(kConfirm, "missing_parts_screen");
            tour.Look("story_song_without_words");
            tour.Go(kConfirm, "chapter_song_screen");
            refused += song.Str();
        }
        const auto isOpen = [&](Symbol song) {
            return TheStory->GetPerformer()->CanPlaySong(song) && !Save().IsChapterSongPlayed(chapter, song);
        };
        const auto next = std::ranges::find_if(chapter.Songs(), isOpen);
        ASSERT_NE(next, chapter.Songs().end()) << chapter.ChapterName().Str();
        tour.Highlight("chapter_song_panel", "songs.lst", next->Str());
        tour.Tap(0, kConfirm);
        tour.TakePart();
        tour.PlaySet(1);
        EXPECT_EQ(tour.LastShot(), Save().IsChapterCompleted(chapter) ? "outro_venue" : "win") << next->Str();
        tour.Look("story_set_sung_" + std::to_string(songs));
        tour.Tap(0, kConfirm);
        tour.PassWords(Save().IsChapterCompleted(chapter) ? "story_screen" : "chapter_song_screen");
        if (tour.Screen() != "story_screen")
            tour.Go(kCancel, "chapter_screen"), tour.Go(kCancel, "story_screen");
    }
    EXPECT_EQ(refused, "teacup");
    EXPECT_NE(tour.Passed().find("credits_screen"), std::string::npos);
}

// Lamplight opens it, and whoever starts over starts with its first song.
TEST(Story, OpensAChallengeAndPlaysItAsOneSet) {
    Tour tour;
    tour.BeginStory();
    Save().AddCreditsEarned(20);
    tour.Choose("story_panel", "story_challenges", "cred_store_screen");
    tour.Look("story_store_open");
    tour.Go(kConfirm, "challenge_screen");
    tour.PassWords("challenge_screen");
    tour.Look("story_challenge");
    const StoryChapter& challenge = *TheStory->FindChapter("three_towns");
    EXPECT_FALSE(Save().IsChapterLocked(challenge));
    tour.Tap(0, kConfirm);
    tour.TakePart(true);
    tour.Look("story_challenge_arrival");
    EXPECT_EQ(tour.SeenFrom(), "intro_venue") << "the first town welcomes the band";
    tour.Go(kPadStart, "pause_screen");
    const float paused = TheGame->GetSongMs();
    tour.Tap(0, kConfirm);
    tour.Frames(60);
    EXPECT_GT(TheGame->GetSongMs(), paused + 300) << "the view of it goes on without a count";
    tour.Until("the song's own opening", [&] { return tour.SeenFrom() == "intro_song"; });
    tour.Look("story_challenge_opening");
    EXPECT_FALSE(Script("{track_panel showing}").Int()) << "the roads come after it";
    tour.UntilSongMs(500);
    tour.Go(kPadStart, "pause_screen");
    Script("{with pause_panel {next.lst set_selected restart_challenge}}");
    tour.Tap(0, kConfirm);
    tour.UntilScreen("play_screen");
    tour.Frames(10);
    EXPECT_NE(tour.SeenFrom(), "intro_venue") << "the band is there already";
    tour.PlaySet(challenge.NumSongs());
    EXPECT_EQ(tour.LastShot(), "outro_venue") << "and the last one sees it off";
    tour.Look("story_challenge_set");
    EXPECT_EQ(Save().ChapterChallengeStars("three_towns"), 15);
    EXPECT_TRUE(TheProfileMgr.GetProfile()->HasAccomplishment("acc_steady_flame"));
    tour.Tap(0, kConfirm);
    tour.UntilScreen("story_new_prize_screen");
    tour.Look("story_new_prize");
    EXPECT_EQ(Script("{with prize_panel {prizes.lst selected_sym}}").Sym(), "prize_three_towns");
    tour.PassWords("challenge_screen");
    tour.Look("story_challenge_won");
    tour.Go(kCancel, "story_screen");
    tour.Choose("story_panel", "story_prizes", "prize_screen");
    tour.Look("story_prizes_won");
    tour.Tap(0, kConfirm);
    tour.Look("story_prize");
    EXPECT_TRUE(Script("{prize_panel is_showing_closeup}").Int());
    auto& words = dynamic_cast<RndTransformable&>(
        *Script("{{prize_panel loaded_dir} find zoomed_description.lbl}").GetObj());
    const float shown = words.WorldXfm().v.z;
    tour.Tap(0, kPadNorth);
    tour.Look("story_prize_without_words");
    EXPECT_LT(words.WorldXfm().v.z, shown - 100) << "they can be put away";
    for (const char* screen : {"prize_screen", "story_screen"}) tour.Go(kCancel, screen);
}

// A pack brings one of its own, when all others are open already.
TEST(Story, OpensTheChallengeOfAPack) {
    Tour tour;
    DownloadAttic();
    TheContentMgr->StartRefresh();
    tour.Until("the pack", [] { return TheContentMgr->RefreshDone(); });
    tour.BeginStory();
    int open = 0;
    for (const auto& chapter : TheStory->GetChapterData())
        if (chapter->IsChallenge() && !chapter->IsDownload()) Save().UnlockChapter(*chapter), ++open;
    tour.Choose("story_panel", "story_challenges", "challenge_screen");
    tour.PassWords("challenge_screen");
    tour.Go(kPadNorth, "cred_store_screen");
    tour.Look("story_store_pack");
    const int price = 20 * (open + 1);
    EXPECT_EQ(Shown("cred_store_panel", {"name.lbl"}), "The Moth Hour");
    EXPECT_EQ(Shown("cred_store_panel", {"price.lbl"}), std::to_string(price) + " lamplight");
    Save().AddCreditsEarned(price - 1);
    tour.Tap(0, kConfirm);
    tour.Frames(20);
    EXPECT_EQ(tour.Screen(), "cred_store_screen");
    Save().AddCreditsEarned(1);
    tour.Go(kConfirm, "challenge_screen");
    tour.PassWords("challenge_screen");
    tour.Highlight("challenge_panel", "challenges.lst", "moth_hour");
    tour.Look("story_challenge_pack");
    tour.Tap(0, kConfirm);
    tour.TakePart();
    EXPECT_EQ(TheStory->GetPerformer()->NumSongs(), 3);
}

// The crowd throws the band out at the second song: the first one no longer counts, and the challenge has
// been tried.
TEST(Story, LosesAChallengeAndStartsItOver) {
    Tour tour;
    tour.BeginStory();
    const StoryChapter& challenge = *TheStory->FindChapter("three_towns");
    Save().UnlockChapter(challenge);
    tour.Choose("story_panel", "story_challenges", "challenge_screen");
    tour.PassWords("challenge_screen");
    tour.Tap(0, kConfirm);
    tour.TakePart(true); // nobody is thrown out on easy
    tour.PlaySong();
    EXPECT_FALSE(Save().WasChapterAttempted(challenge));
    tour.UntilScreen("loading_screen");
    tour.Go(kPadStart, "part_screen");
    tour.Tap(0, kCancel);
    tour.Look("story_challenge_leave");
    EXPECT_EQ(Script("{ui_event_mgr current_event}").Sym(), "leave_parts") << "a song is not lost by a press";
    tour.Tap(0, kConfirm); // not after all
    tour.TakePart();
    const StoryPerformer& set = *TheStory->GetPerformer();
    EXPECT_EQ(set.Song(), challenge.GetSong(1));
    tour.UntilScreen("results_screen");
    tour.Frames(110);
    tour.Look("story_challenge_lost");
    EXPECT_TRUE(Save().WasChapterAttempted(challenge));
    EXPECT_FALSE(Save().IsChapterChallengePlayed("three_towns"));
    SetlistStatKeeper stats;
    stats.AddSongStats(set.Song());
    EXPECT_TRUE(stats.GetSongStats(set.Song())->mCrowdWasBad);
    EXPECT_EQ(Save().GetCreditsBanked(), 0);
    EXPECT_EQ(Script("{with results_panel {next.lst selected_sym}}").Sym(), "restart_challenge");
    tour.Tap(0, kConfirm);
    tour.UntilScreen("play_screen");
    EXPECT_EQ(set.NumCompleted(), 0);
    EXPECT_EQ(set.Song(), challenge.GetSong(0));
    tour.UntilSongMs(500);
    tour.Go(kPadStart, "pause_screen");
    Script("{with pause_panel {next.lst set_selected leave_challenge}}");
    tour.Go(kConfirm, "challenge_screen");
}

TEST(Story, GoesBackToATownForAnyOfItsSongs) {
    Tour tour;
    tour.BeginStory();
    Save().UnlockChapter(*TheStory->FindChapter("three_towns"));
    tour.Choose("story_panel", "story_towns", "towns_screen");
    for (const char* town : {"dreamscape", "saltmarrowfen", "ellisport"}) { // which the map turns to
        Script(std::string("{with towns_panel {next.lst set_selected_simulate_scroll ") + town + "}}");
        tour.Frames(90);
        tour.Look(std::string("story_towns_") + town);
    }
    tour.Choose("towns_panel", "brackwane", "town_songs_screen");
    tour.Look("story_town_brackwane");
    tour.Tap(0, kConfirm);
    tour.TakePart();
    tour.PlaySet(1);
    EXPECT_TRUE(Save().IsChapterSongPlayed(*TheStory->FindChapter("first_light"), "gaslight"));
    tour.Tap(0, kConfirm);
    tour.PassWords("chapter_song_screen");
    for (const char* screen : {"chapter_screen", "story_screen"}) tour.Go(kCancel, screen);
    tour.Choose("story_panel", "story_towns", "towns_screen");
    tour.Choose("towns_panel", "ellisport", "town_songs_screen");
    tour.Look("story_town_ellisport");

    // Again on a higher difficulty, with fewer stars: the row shows those, and behind them the ones of
    // before.
    tour.Go(kCancel, "towns_screen");
    tour.Choose("towns_panel", "saltmarrowfen", "town_songs_screen");
    tour.Go(kCancel, "towns_screen");
    EXPECT_EQ(Script("{with towns_panel {next.lst selected_sym}}").Sym(), "saltmarrowfen");
    tour.Choose("towns_panel", "brackwane", "town_songs_screen");
    MenuVisit::Highlight("gaslight");
    tour.Tap(0, kConfirm);
    tour.TakePart(true);
    for (int moment = 0; !ThePlayScreen->IsGameOver(); ++moment) { // a third of it is missed
        UserAt(0).GetPlayer()->SetAutoplay(moment % 3 != 0);
        UserAt(0).SetAutoplay(false); // as far as the story knows
        tour.Frames(40);
    }
    tour.UntilScreen("results_screen");
    tour.Frames(240);
    tour.Tap(0, kConfirm);
    tour.PassWords("chapter_song_screen");
    for (const char* screen : {"chapter_screen", "story_screen"}) tour.Go(kCancel, screen);
    tour.Choose("story_panel", "story_towns", "towns_screen");
    tour.Choose("towns_panel", "brackwane", "town_songs_screen");
    tour.Tap(0, kPadDown);
    const StoryChapter& chapter = *TheStory->FindChapter("first_light");
    EXPECT_LT(Save().ChapterSongStarsAtBest(chapter, "gaslight"),
              Save().ChapterSongStars(chapter, "gaslight"));
    tour.Look("story_town_again");
}

// The second start finds the band where it was; a save that is forgotten is gone for good.
TEST(Story, KeepsBandsApartUntilTheyAreForgotten) {
    Tour tour({.mWidescreen = false});
    tour.BeginStory();
    Save().AddCreditsEarned(31);
    for (const char* screen :
         {"matchmaking_screen", "matchmaking_screen", "rovu_select_screen", "start_screen"})
        tour.Go(kCancel, screen);
    EXPECT_FALSE(TheStory->GetPerformer());
    tour.Choose("start_panel", "story", "rovu_select_screen");
    tour.Look("story_saves_one");
    tour.Go(kPadNorth, "forget_band_screen");
    tour.Look("story_forget");
    tour.Go(kConfirm, "rovu_select_screen"); // not after all
    EXPECT_TRUE(TheProfileMgr.GetProfile()->GetProgress(0));
    tour.Go(kPadNorth, "forget_band_screen");
    Script("{with forget_band_panel {next.lst set_selected forget_band}}");
    tour.Go(kConfirm, "rovu_select_screen");
    EXPECT_FALSE(TheProfileMgr.GetProfile()->GetProgress(0));
    tour.Look("story_saves_none");
}

} // namespace
