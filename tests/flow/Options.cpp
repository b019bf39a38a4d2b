// What is changed in the options, with the controller as players do it, is met in the next song.
#include "tests/Samples.h"
#include "tests/flow/MenuVisit.h"
#include "tests/flow/Voice.h"

#include "core/Decibels.h"
#include "core/MakeString.h"
#include "core/MemStream.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/SongDB.h"
#include "hud/GemTrackDir.h"
#include "meta/profile/ProfileMgr.h"
#include "track/Track.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <functional>

namespace {

struct Heard {
    double mLevel = 0, mLow = 0, mApart = 0; // all of it, below some 80 Hz, and between left and right
};

Heard Listen(MenuVisit& visit, int frames) {
    constexpr int kSamples = kRate / 60;
    Samples all, low, apart;
    float held = 0;
    for (int frame = 0; frame < frames; ++frame) {
        visit.Frames();
        Samples stereo(2 * kSamples);
        AXMix(stereo.data(), kSamples, OSGetTime());
        for (int i = 0; i < 2 * kSamples; i += 2) {
            const float middle = (stereo[i] + stereo[i + 1]) / 2;
            held += (middle - held) * 0.01f;
            all.push_back(middle);
            low.push_back(held);
            apart.push_back(stereo[i] - stereo[i + 1]);
        }
    }
    return {Level(all), Level(low), Level(apart)};
}

// What a player at this console sees and hears of a song.
struct Met {
    Heard mIntro, mSong;
    float mRoadSpeed = 0;
    bool mShowsRoad = false;
};

GemTrackDir& Road() {
    auto& track = dynamic_cast<Track&>(TheGame->GetActivePlayer(0)->GetTrackDisplay());
    return dynamic_cast<GemTrackDir&>(*track.GetDir());
}

Met PlayASong(MenuVisit& visit) {
    visit.Play("gaslight", {{"guitar"}, {"vocals"}});
    Met met;
    met.mIntro = Listen(visit, 60);
    visit.UntilSongMs(TheSongDB->GetVocalNoteList(0)->Notes()[0].mMs);
    met.mSong = Listen(visit, 240);
    GemTrackDir& track = Road();
    met.mRoadSpeed = track.Property("y_per_second")->Float();
    met.mShowsRoad = track.Showing();
    return met;
}

// Step by step, from the options' own list
void Choose(MenuVisit& visit, const char* screen, int row, JoypadButton way, int steps) {
    visit.GotoScreen("options_screen");
    visit.UntilScreen("options_screen");
    Script("{with options_panel {next.lst set_selected " + std::string(screen) + "}}");
    visit.Tap(0, kConfirm);
    visit.UntilScreen(screen);
    for (; row > 0; --row) visit.Tap(0, kPadDown);
    for (; steps > 0; --steps) visit.Tap(0, way);
}

} // namespace

TEST(Options, AreMetInTheNextSong) {
    const struct {
        const char* mScreen;
        int mRow;
        JoypadButton mWay;
        int mSteps;
        std::function<bool(const Met& with, const Met& usual)> mEffect;
    } kOptions[] = {
        {"audio_screen", 0, kPadLeft, 11, // music
         [](auto& with, auto& usual) { return with.mSong.mLevel < usual.mSong.mLevel / 5; }},
        {"audio_screen", 2, kPadLeft, 11, // the crowd, which greets the band
         [](auto& with, auto& usual) { return with.mIntro.mLevel < usual.mIntro.mLevel / 5; }},
        {"audio_screen", 3, kPadRight, 1, // more bass
         [](auto& with, auto& usual) { return with.mSong.mLow > usual.mSong.mLow * 1.5; }},
        {"audio_screen", 4, kPadRight, 1, // both sides alike
         [](auto& with, auto& usual) { return with.mSong.mApart == 0 && usual.mSong.mApart > 0.01; }},
        {"audio_screen", 5, kPadRight, 1, // no guide voice
         [](auto& with, auto& usual) { return with.mSong.mLevel < usual.mSong.mLevel * 0.998; }},
        {"gameplay_screen", 1, kPadRight, 1, // faster notes
         [](auto& with, auto& usual) { return with.mRoadSpeed > usual.mRoadSpeed * 1.4f; }},
        {"gameplay_screen", 2, kPadRight, 1, // by heart
         [](auto& with, auto& usual) { return usual.mShowsRoad && !with.mShowsRoad; }},
    };
    MenuVisit visit;
    visit.Plug(PadKind::Plain, PadSource::Controller);
    const Met usual = PlayASong(visit);
    for (const auto& option : kOptions) {
        SCOPED_TRACE(MakeString("%s, row %d", option.mScreen, option.mRow));
        Choose(visit, option.mScreen, option.mRow, option.mWay, option.mSteps);
        EXPECT_TRUE(option.mEffect(PlayASong(visit), usual));
        Choose(visit, option.mScreen, option.mRow, option.mWay == kPadLeft ? kPadRight : kPadLeft,
               option.mSteps);
    }
}

// In a band the drums have the second place; whoever practises or plays without a lobby has the first. A
// friend at another machine may already have the first guitarist's place.
TEST(Options, OfAPlayerAreNobodyElsesWhereverTheyPlay) {
    MenuVisit visit;
    visit.StartBand({{"guitar"}, {"drum"}});
    UserAt(1).GetGameplayOptions()->SetLefty(true);
    for (const char* mode : {"practice", "h2h_turns_local", "drum_trainer", "qp_coop"}) {
        TheGameMode->SetMode(mode);
        for (const char* part : {"guitar", "drum"}) {
            visit.StartBand({{part}});
            EXPECT_EQ(UserAt(0).GetGameplayOptions()->GetLefty(), Symbol(part) == "drum")
                << part << " in " << mode;
        }
    }
    visit.StartBand({{"guitar"}});
    UserAt(0).GetGameplayOptions()->SetLefty(true);
    TheGameMode->SetMode("qp_online");
    UserAt(0).SetSlot(3);
    EXPECT_TRUE(UserAt(3).GetGameplayOptions()->GetLefty());
}

// The first one hums, and the other is silent anyway.
TEST(Options, ADuellistWhoWantsNoVoiceFromTheSpeakersSilencesNobodyElse) {
    const TempFolder folder;
    const std::string hum = folder.Path() / "hum.wav";
    WriteHum(hum, 59, 60);
    MenuVisit visit({.mMicrophones = "1:" + hum + ",1:" + SilentMicrophone(folder)});
    double heard[2];
    for (const int silent : {0, 1}) {
        const auto singer = [silent](int place) {
            const auto choose = [=](RovuUser& user) {
                user.GetGameplayOptions()->SetVocalVolume(place == silent ? 0 : 11);
            };
            return Session::Member{"vocals", kDifficultyExpert, false, choose};
        };
        visit.Play("gaslight", {singer(0), singer(1)}, "h2h_score_duel_local");
        TheGame->SetBackgroundVolume(kDbSilence);
        visit.Frames(300);
        heard[silent] = visit.Loudness();
        visit.GotoScreen("song_select_screen");
        visit.UntilScreen("song_select_screen");
    }
    EXPECT_GT(heard[1], 1.3 * heard[0]);
}

// The pedals of a guitar make what is heard on the left differ from the right.
TEST(Options, AGuitarsSoundIsHeardInPracticeToo) {
    MenuVisit visit;
    double apart[2];
    for (const bool pedal : {false, true}) {
        visit.Play("gaslight", {{"guitar"}}, "practice");
        TheGame->SetBackgroundVolume(kDbSilence);
        if (pedal) visit.Tap(0, kPadRight);
        visit.UntilSongMs(20000);
        apart[pedal] = Listen(visit, 120).mApart;
        visit.GotoScreen("song_select_screen");
        visit.UntilScreen("song_select_screen");
    }
    EXPECT_GT(apart[true], 1.1 * apart[false]);
}

// ---- Another day

namespace {

constexpr const char* kScreens[] = {"audio_screen", "mic_screen", "gameplay_screen"};

// These are for one evening: another one has other singers, and other moods.
bool IsKept(const std::string& name) {
    constexpr const char* kForgotten[] = {"mic_gain_0", "mic_gain_1", "mic_gain_2", "play_by_heart",
                                          "realistic_crowd"};
    return std::ranges::find(kForgotten, name) == std::end(kForgotten);
}

std::string Value(int row) { return Shown("settings_panel", {MakeString("value%d.lbl", row)}); }

// Each row of each screen of settings, highlighted
void ForEachSetting(MenuVisit& menus, const std::function<void(const std::string& name, int row)>& visit) {
    for (const char* screen : kScreens) {
        Choose(menus, screen, 0, kPadDown, 0);
        const int rows = Script("{size {settings_panel get settings}}").Int();
        EXPECT_GT(rows, 0) << screen;
        for (int row = 0; row < rows; ++row) {
            visit(Script(MakeString("{elem {elem {settings_panel get settings} %d} 0}", row)).Sym().Str(),
                  row);
            menus.Tap(0, kPadDown);
        }
    }
}

void ChangeEverything(const std::string& storage, const std::string& notes) {
    MenuVisit visit({.mStorage = storage});
    visit.Plug(PadKind::Plain, PadSource::Controller);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("save_screen");
    visit.Frames(30);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("start_screen");
    std::ofstream changed(notes);
    ForEachSetting(visit, [&](const std::string& name, int row) {
        const std::string before = Value(row);
        MemStream saved(kLittleEndian);
        TheProfileMgr.SaveGlobalOptions(saved);
        for (const JoypadButton way : {kPadRight, kPadLeft})
            if (Value(row) == before) visit.Tap(0, way);
        EXPECT_NE(Value(row), before) << name;
        EXPECT_EQ(TheProfileMgr.AreGlobalOptionsDirty(), IsKept(name)) << name;
        changed << name << ' ' << Value(row) << '\n';
    });
    TheProfileMgr.MakeGlobalOptionsDirty(); // as before the first look at them
    visit.GotoScreen("options_screen");
    visit.Frames(150);
    visit.UntilScreen("options_screen");
}

} // namespace

TEST(Options, AreFoundAgainAnotherDay) {
    const TempFolder folder;
    const std::string storage = folder.Path() / "storage", notes = folder.Path() / "notes";
    EXPECT_EXIT((ChangeEverything(storage, notes), std::exit(testing::Test::HasFailure())),
                testing::ExitedWithCode(0), "");

    MenuVisit visit({.mStorage = storage});
    visit.Plug(PadKind::Plain, PadSource::Controller);
    visit.Tap(0, kConfirm); // the film
    visit.UntilScreen("start_screen");
    std::ifstream changed(notes);
    ForEachSetting(visit, [&](const std::string& name, int row) {
        std::string was, value;
        changed >> was >> value;
        EXPECT_EQ(was, name);
        EXPECT_EQ(Value(row) == value, IsKept(name)) << name;
    });
}
