// What players read and hear while they wait, and what the wait is for.
#include "../Home.h"

#include "game/GamePanel.h"
#include "meta/shell/ClipDB.h"
#include "meta/shell/ContentLoadingPanel.h"
#include "meta/shell/ContextChecker.h"
#include "meta/shell/GameTimePanel.h"
#include "meta/shell/LoadingPanel.h"
#include "meta/shell/MicInputPanel.h"
#include "meta/shell/PreloadPanel.h"
#include "render/Group.h"
#include "synth/Synth.h"
#include "system/FileCache.h"

#include <set>

namespace {

class Waiting : public Home {
protected:
    void SetUp() override {
        Home::SetUp();
        AddSongs("(a (song_id 1) (loading_sounds \"one.mogg\" \"two.mogg\") " SONG_SOUND ")"
                 "(b (song_id 2) " SONG_SOUND ")");
        AddSongs("(gone (song_id 3) " SONG_SOUND ")", "vanished_pack");
        Play("a");
    }
    static void Play(const char* song) {
        static_cast<QuickplayPerformer&>(*MetaPerformer::Current()).SetSongs({song});
    }
    static DataArrayPtr Context(const char* entries) {
        return DataArrayPtr(DataReadString(entries, ScriptTrust::kDisc));
    }
    // What comes up in so many tries
    static std::set<std::string> Picked(const DataArray* context, int tries) {
        std::set<std::string> items;
        while (tries-- > 0) items.insert(RandomContextSensitiveItem(context).Str());
        return items;
    }
};

TEST_F(Waiting, OffersWhatFitsAndWhatIsNewFirst) {
    const DataArrayPtr tips =
        Context("tips (w_1) (w_2 (song a)) (w_3 (song b)) (w_4 (not (song a))) (w_5 (weight 0))"
                " (w_6 (or (song b) (and (song a) (mode_property local_network 1)))) (w_7 (unknown))");
    EXPECT_EQ(GetNumRandomContextSensitiveItemChoices(tips), 3);
    EXPECT_EQ(Picked(tips, 3), (std::set<std::string>{"w_1", "w_2", "w_6"})) << "none twice";
    EXPECT_EQ(Picked(tips, 30).size(), 3u) << "then again";
    EXPECT_EQ(ContextSensitiveItem(tips, 2), "w_3") << "by number, whatever it asks for";
    EXPECT_TRUE(RandomContextSensitiveItem(Context("none (w_8 (song b))")).Null());
}

TEST_F(Waiting, TipsCanDependOnTheBandAndTheSong) {
    GameConfig config;
    AddSongs("(duet (song_id 4) (singer female male) (songtype slow) (new_qm_console 1) " SONG_SOUND ")");
    Play("duet");
    MetaPerformer::Current()->SetVenue("ellisport");
    Seat(kTrackGuitar, kDifficultyHard);
    const std::pair<const char*, bool> kConditions[] = {
        {"singer male", true},     {"singer nobody", false},    {"songtype fast slow", true},
        {"songtype fast", false},  {"new_qm_console 1", true},  {"new_qm_console 0", false},
        {"venue ellisport", true}, {"venue brackwane", false},  {"diff easy hard", true},
        {"diff expert", false},    {"instrument guitar", true}, {"instrument drum", false},
        {"last_song duet", false}, {"num_restarts 0", false}, // nothing is played
    };
    for (const auto& [condition, holds] : kConditions) {
        const std::string tips = std::string("tips (w (") + condition + "))";
        EXPECT_EQ(GetNumRandomContextSensitiveItemChoices(Context(tips.c_str())), holds) << condition;
    }
    MetaPerformer::Current()->AdvanceSong(5);
    EXPECT_EQ(GetNumRandomContextSensitiveItemChoices(Context("tips (w (song duet) (last_song duet))")), 1)
        << "after the last song that one counts";
}

TEST_F(Waiting, ScriptsPickTipsTheSameWay) {
    ContextCheckerInit();
    Run("{seed_random_context 7}");
    EXPECT_EQ(Run("{random_context_count (s_tips (s_1) (s_2 (song b)))}").Int(), 2)
        << "whatever they ask for";
    Run("{handle_context_used s_3}");
    EXPECT_EQ(Run("{random_context (s_tips (s_3) (s_4))}").Sym(), "s_4") << "the other was shown already";
    EXPECT_TRUE(Run("{random_context_allow_failure (s_tips (s_5 (song b)))}").Sym().Null());
}

TEST_F(Waiting, KnowsASongsOwnRecordings) {
    const DataArrayPtr lines = Context("lines (any (song_specific loading_sounds current_song))");
    EXPECT_EQ(GetNumRandomContextSensitiveItemChoices(lines), 2);
    const auto entry = GetSongSpecificEntry(RandomContextSensitiveItem(lines));
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->mSong, "a");
    EXPECT_EQ(entry->mCategory, "loading_sounds");
    EXPECT_FALSE(GetSongSpecificEntry("w_1"));
    Play("b");
    EXPECT_EQ(GetNumRandomContextSensitiveItemChoices(lines), 0);
}

TEST_F(Waiting, APackThatVanishedIsToldAtOnce) {
    auto* const panel = Make<PreloadPanel>("preload");
    const auto loads = [&](const char* song) {
        Play(song);
        panel->Load();
        for (int i = 0; i < 60 && !panel->IsLoaded(); ++i) {
            Frame();
            mContent->PollRefresh();
            FileCache::PollAll();
        }
        EXPECT_TRUE(panel->IsLoaded());
        const bool ok = panel->Property("preload_ok")->Int() != 0;
        panel->Unload();
        return ok;
    };
    EXPECT_FALSE(loads("gone"));
    EXPECT_FALSE(loads("a")) << "its chart is not there";
}

TEST_F(Waiting, ABarTellsHowManyPacksHaveCome) {
    auto* const panel = Make<ContentLoadingPanel>("packs");
    auto* const scene = new PanelDir;
    auto* const bar = new RndGroup;
    bar->SetName("progress.grp", scene);
    Run("{packs load TRUE}");
    panel->SetLoadedDir(scene, false);
    ContentMgr::Callback& news = *panel;
    const auto barAfter = [&](int seconds) {
        for (int i = 0; i < 60 * seconds; ++i) {
            Frame();
            panel->Poll();
        }
        return bar->GetFrame();
    };
    Run("{packs allowed_to_show TRUE}");
    news.ContentMountBegun(1);
    EXPECT_FALSE(panel->IsShowing()) << "one comes at once";
    news.ContentMountBegun(4);
    EXPECT_TRUE(panel->IsShowing());
    news.ContentMounted("a", "");
    news.ContentFailed("b");
    EXPECT_NEAR(barAfter(10), 55, 1) << "it runs ahead a little";
    for (const char* pack : {"c", "d"}) news.ContentMounted(pack, "");
    EXPECT_EQ(barAfter(1), 100);
    news.ContentDone();
    EXPECT_FALSE(panel->IsShowing());
    Run("{packs unload}");
}

TEST_F(Waiting, AnEmptyLoadingScreenHoldsNobodyUp) {
    auto* const panel = Make<LoadingPanel>("loading", "(max_audio_block_time 8000.0)");
    panel->Initialize();
    EXPECT_TRUE(panel->ChooseLoadingScreen().Null());
    panel->Load();
    EXPECT_TRUE(panel->IsLoaded());
    panel->Enter();
    EXPECT_FALSE(Press(panel, kActionConfirm)) << "there is nothing to skip";
    panel->Exit();
    EXPECT_FALSE(panel->Exiting());
}

TEST_F(Waiting, BetweenTwoSongsThereIsTimeToRead) {
    TheSynth = new Synth; // for its microphones
    auto* const panel = Make<NextSongPanel>("next", "(min_time 0.5)");
    panel->Enter();
    panel->Exit();
    int frames = 0;
    for (; panel->Exiting() && frames < 100; ++frames) Frame();
    EXPECT_NEAR(frames, 30, 1);
    delete panel;
    delete std::exchange(TheSynth, nullptr);
}

TEST_F(Waiting, TheSongsClockCanRunOnWithoutASong) {
    const PlayScreen& play = Make<GamePanel>("game_panel")->GetPlay();
    auto* const panel = Make<GameTimePanel>("time");
    const auto passed = [panel](int frames) {
        const float before = TheTaskMgr.Seconds(TaskMgr::kSet);
        for (int i = 0; i < frames; ++i) {
            ClockNextFrame();
            panel->Poll();
        }
        return TheTaskMgr.Seconds(TaskMgr::kSet) - before;
    };
    panel->Load();
    EXPECT_EQ(passed(60), 0) << "it is the game's";
    panel->Enter();
    EXPECT_FALSE(play.DrivesClock());
    EXPECT_NEAR(passed(60), 1, 0.05);
    panel->Exit();
    EXPECT_FALSE(play.DrivesClock());
    panel->Unload();
    EXPECT_TRUE(play.DrivesClock());
}

TEST_F(Waiting, ClipsAreChosenByMood) {
    SystemConfig()->Insert(
        0, DataNode(Context("clips (rain (type movie) (file \"rain.ogv\") (set street) (moods verse bridge)"
                            " (frames_per_beat 8 1)) (tram (type movie) (file \"tram.ogv\") (set street)"
                            " (moods chorus))")
                        .Get(),
                    kDataArray));
    ClipDB clips;
    clips.Init();
    const auto chosen = [&](const char* mood) {
        std::vector<const VizClip*> found;
        clips.Select(found, "street", mood);
        std::string names;
        for (const VizClip* clip : found) names += std::string(clip->mName.Str()) + " ";
        return names;
    };
    EXPECT_EQ(chosen("verse_2"), "rain ");
    EXPECT_EQ(chosen("chorus_1a"), "tram ");
    EXPECT_EQ(chosen("intro"), "");
    EXPECT_EQ(chosen(""), "rain tram ");
    EXPECT_TRUE(clips.GetClip("rain")->mPerBeat);
    EXPECT_EQ(clips.GetClip("snow"), nullptr);
}

} // namespace
