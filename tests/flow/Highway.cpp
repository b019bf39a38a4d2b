// The highways of guitar, bass and drums, judged by their pictures.
#include "tests/flow/Session.h"

#include "beatmatch/TimeConversion.h"
#include "core/MakeString.h"
#include "core/Trig.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/SongDB.h"
#include "hud/GemTrackDir.h"
#include "platform/PadSources.h"
#include "render/Mat.h"
#include "stage/V6Director.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"
#include "track/TrackPanel.h"
#include "ui/UILabel.h"
#include "world/Spotlight.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <set>
#include <stdexcept>

namespace {

constexpr float kFrameMs = 1000 / 60.0f;

struct Rgb {
    float r = 0, g = 0, b = 0; // 0 to 1

    float Brightness() const { return std::max({r, g, b}); }
    // Of their hues: 1 for shades of one colour.
    float Likeness(const Rgb& other) const {
        const float dot = r * other.r + g * other.g + b * other.b;
        return dot / (std::hypot(r, g, b) * std::hypot(other.r, other.g, other.b));
    }
    bool Resembles(const Rgb& other) const { return Brightness() > 0.4f && Likeness(other) > 0.975f; }
};

constexpr Rgb kGreen{0.24f, 0.86f, 0.42f}, kRed{1, 0.3f, 0.37f}, kYellow{1, 0.85f, 0.24f};
constexpr Rgb kBlue{0.3f, 0.64f, 1}, kOrange{1, 0.57f, 0.25f}, kWhite{1, 1, 1};

// The rails' colours
constexpr std::pair<const char*, Rgb> kMoods[] = {
    {"plain", {0.4f, 0.55f, 1}},      {"solo", {0.9f, 0.68f, 1}}, {"energy", {1, 0.7f, 0.28f}},
    {"groove", {0.36f, 0.9f, 0.72f}}, {"danger", kRed},
};

// One player's highway. Places on it are in lanes, from the middle of the now line.
class Highway {
public:
    explicit Highway(int slot) : mPlayer(*TheGame->GetActivePlayers()[slot]) {}

    Player& GetPlayer() const { return mPlayer; }
    GemTrackDir& Scene() const {
        return dynamic_cast<GemTrackDir&>(*dynamic_cast<Track&>(mPlayer.GetTrackDisplay()).GetDir());
    }

    Rgb At(const VIPicture& picture, float x, float y) const {
        const float nowY = Scene().Find<RndTransformable>("travel.trans")->WorldXfm().v.y;
        Vector2 place;
        Scene().GetGameCam()->WorldToScreen({x, nowY + y, 0}, place);
        const uint8_t* const pixel =
            picture.At(std::clamp(int(place.x * picture.mWidth), 0, picture.mWidth - 1),
                       std::clamp(int(place.y * picture.mHeight), 0, picture.mHeight - 1));
        return {pixel[0] / 255.0f, pixel[1] / 255.0f, pixel[2] / 255.0f};
    }
    // How much of a stretch across the road has the colour, 0 to 1.
    float Share(const VIPicture& picture, float left, float right, float y, const Rgb& color) const {
        constexpr int kSamples = 20;
        int found = 0;
        for (int i = 0; i < kSamples; ++i)
            found += At(picture, Interp(left, right, (i + 0.5f) / kSamples), y).Resembles(color);
        return float(found) / kSamples;
    }
    // What the left rail tells.
    std::string Mood(const VIPicture& picture) const {
        constexpr int kSamples = 60;
        Rgb mean;
        for (int i = 0; i < kSamples; ++i) {
            // The stage shines through the rail's glow, so the brightest dot of each stretch speaks for it.
            Rgb seen;
            for (int across = 0; across < 5; ++across) {
                const Rgb dot = At(picture, -2.82f + 0.035f * across, 2 + 0.08f * i);
                if (dot.Brightness() > seen.Brightness()) seen = dot;
            }
            mean = {mean.r + seen.r / kSamples, mean.g + seen.g / kSamples, mean.b + seen.b / kSamples};
        }
        if (mean.Brightness() < 0.4f) return "dark";
        return std::ranges::max(kMoods, {}, [&](const auto& mood) { return mean.Likeness(mood.second); })
            .first;
    }

    // The next gem that is still out of reach and fulfils the condition.
    template <class F> const GameGem& NextGem(F wanted) const {
        const int track = mPlayer.GetTrackNum();
        for (int i = 1; i < TheSongDB->GetTotalGems(track); ++i) {
            const GameGem &gem = TheSongDB->GetGem(track, i), &before = TheSongDB->GetGem(track, i - 1);
            const bool apart = before.mIgnoreDuration && gem.mMs > before.mMs + 170;
            const bool plain = !gem.mNoStrum && TheSongDB->GetPhraseIDs(track)[i] == -1;
            if (gem.mMs > TheGame->GetSongMs() + 500 && apart && plain && wanted(gem)) return gem;
        }
        throw std::runtime_error("the song has no such gem");
    }

    // Of one of the small scenes that belong to it.
    template <class T> T& Part(const char* scene, const char* name) const {
        return *dynamic_cast<ObjectDir&>(*Scene().Property(scene)->GetObj()).Find<T>(name);
    }
    bool Shows(const char* scene, const char* name) const { return Part<RndDrawable>(scene, name).Showing(); }

private:
    Player& mPlayer;
};

void PlayLeftHanded(RovuUser& user) { user.GetGameplayOptions()->SetLefty(true); }

// Sparks only move while they are drawn.
VIPicture TakeLivePicture(Session& session, const std::string& name) {
    session.DrawnFrames(3);
    return session.TakePicture(name);
}

// ---- Where and when gems are

struct LaneCase {
    const char* mName;
    const char* mPart;
    bool mLefty, mWidescreen;
    int mLane;
    float mX;
    Rgb mColor;
};

class GemsOnScreen : public testing::TestWithParam<LaneCase> {};

// An unplayed gem covers the dark middle of its socket for a few frames. Halfway through them it is on the
// bar.
TEST_P(GemsOnScreen, CrossTheirSocketWhenTheyAreJudged) {
    const LaneCase& lane = GetParam();
    Session session({.mWidescreen = lane.mWidescreen});
    session.Play("gaslight", {{.mPart = lane.mPart, .mChoose = lane.mLefty ? PlayLeftHanded : nullptr}});
    session.UntilSongMs(20000); // late enough for a wrong speed to tell
    const Highway highway(0);
    const GameGem& gem = highway.NextGem([&](const GameGem& gem) { return gem.mSlots == 1 << lane.mLane; });
    session.UntilSongMs(gem.mMs - 450);
    highway.GetPlayer().SetAutoplay(false);
    session.UntilSongMs(gem.mMs - 6 * kFrameMs);

    std::vector<float> coveredMs;
    float mostOfItsColor = 0;
    for (int frame = 0; frame < 9; ++frame) {
        const VIPicture picture = session.TakePicture(std::string("highway_") + lane.mName);
        if (highway.At(picture, lane.mX, 0).Brightness() < 0.3f) continue;
        ASSERT_GT(frame, 0) << "the socket is not empty before";
        ASSERT_LT(frame, 8) << "the socket is not empty after";
        coveredMs.push_back(TheGame->GetSongMs());
        mostOfItsColor = std::max(mostOfItsColor,
                                  highway.Share(picture, lane.mX - 0.25f, lane.mX + 0.25f, 0, lane.mColor));
    }
    ASSERT_FALSE(coveredMs.empty());
    const float lateMs = (coveredMs.front() + coveredMs.back()) / 2 - gem.mMs;
    RecordProperty("late_ms", std::to_string(lateMs));
    EXPECT_LT(std::abs(lateMs), kFrameMs);
    EXPECT_GT(mostOfItsColor, 0.5f);
}

INSTANTIATE_TEST_SUITE_P(Highway, GemsOnScreen,
                         testing::Values(LaneCase{"guitar", "guitar", false, true, 0, -2, kGreen},
                                         LaneCase{"guitar_lefty", "guitar", true, false, 1, 1, kRed},
                                         LaneCase{"bass", "bass", false, false, 3, 1, kBlue},
                                         LaneCase{"drums", "drum", false, true, 2, -0.625f, kYellow},
                                         LaneCase{"drums_lefty", "drum", true, true, 2, 0.625f, kBlue}),
                         [](const auto& info) { return info.param.mName; });

// ---- From the hand to the eye

// Runs as the main loop does, and counts until the picture on show has it.
template <class F> int FramesUntilSeen(Session& session, F seen) {
    int frames = 0;
    for (; frames < 10 && !seen(VIReadPicture()); ++frames) session.DrawnFrames();
    return frames;
}

TEST(Highway, AnswersFretsAndStrumsWithinThreeFrames) {
    Session session;
    session.Play("gaslight", {{.mPart = "guitar", .mDifficulty = kDifficultyEasy, .mAutoplay = false}});
    const Highway highway(0);
    const GameGem& gem =
        highway.NextGem([](const GameGem& gem) { return gem.mSlots == 1 && gem.mMs > 2000; });

    session.UntilSongMs(gem.mMs - 250);
    session.DrawnFrames(2);
    PadsSetButton(0, kPadSouth, true);
    const int toLight = FramesUntilSeen(
        session, [&](const VIPicture& seen) { return highway.At(seen, -2, 0).Resembles(kGreen); });
    EXPECT_GE(toLight, 1);
    EXPECT_LE(toLight, 3);
    session.TakePicture("highway_fret");

    session.UntilSongMs(gem.mMs - 3 * kFrameMs);
    session.DrawnFrames(2);
    PadsSetButton(0, kPadDown, true);
    const int toBurst = FramesUntilSeen(
        session, [&](const VIPicture& seen) { return highway.Share(seen, -2.1f, -1.9f, 0, kWhite) == 1; });
    EXPECT_GE(toBurst, 1);
    EXPECT_LE(toBurst, 3);
    EXPECT_EQ(highway.GetPlayer().GetCurrentStreak(), 1);
    RecordProperty("frames", std::to_string(toLight) + " " + std::to_string(toBurst));
    session.TakePicture("highway_hit");

    // A strum into nothing: the string of the held fret flashes.
    PadsSetButton(0, kPadDown, false);
    session.Frames(20);
    session.DrawnFrames(2);
    PadsSetButton(0, kPadDown, true);
    const int toFlash = FramesUntilSeen(
        session, [&](const VIPicture& seen) { return highway.Share(seen, -2.1f, -1.9f, 9, kRed) > 0; });
    EXPECT_GE(toFlash, 1);
    EXPECT_LE(toFlash, 3);
    session.TakePicture("highway_miss");
}

TEST(Highway, AHeldNoteGlowsAndWavesWithTheWhammyBar) {
    Session session;
    session.Play("lanterns", {{.mPart = "guitar", .mDifficulty = kDifficultyEasy, .mAutoplay = false}});
    const Highway highway(0);
    const int track = highway.GetPlayer().GetTrackNum();
    int index = 0;
    while (TheSongDB->GetGem(track, index).mDurationMs < 1500 ||
           TheSongDB->GetGem(track, index).NumSlots() > 1)
        ++index;
    const GameGem& gem = TheSongDB->GetGem(track, index);
    constexpr JoypadButton kFrets[] = {kPadSouth, kPadEast, kPadNorth};
    PadsSetButton(0, kFrets[gem.GetSlot()], true);
    session.UntilSongMs(gem.mMs - kFrameMs);
    session.Tap(0, kPadDown);

    // How much of the road is lit a little to the side of the ribbon
    const auto litBeside = [&](const VIPicture& picture) {
        int lit = 0;
        for (float y = 2; y < 4; y += 0.1f)
            lit += highway.At(picture, gem.GetSlot() - 2.3f, y).Brightness() > 0.75f;
        return lit;
    };
    session.Frames(20);
    EXPECT_EQ(litBeside(TakeLivePicture(session, "highway_held")), 0);
    PadsSetAxis(0, kAxisRX, 1);
    session.Frames(36);
    EXPECT_GT(litBeside(TakeLivePicture(session, "highway_whammy")), 4);
}

// ---- What becomes of the road

TEST(Highway, ArrivesShowsEnergySoloAndEndingAndLeaves) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    const Highway highway(0);
    Player& player = highway.GetPlayer();
    const RndGroup& track = *highway.Scene().Find<RndGroup>("track.grp");
    session.Until("the track", [&] { return track.Showing(); });
    session.Frames(6);
    EXPECT_GT(highway.Scene().GetGameCam()->ScreenRect().y, 0.05f);
    session.TakePicture("highway_arriving");
    session.Frames(45);
    EXPECT_EQ(highway.Mood(session.TakePicture("highway_arrived")), "plain");
    session.Until("a new multiplier", [&] { return player.GetIndividualMultiplier() == 2; });
    session.Frames();
    EXPECT_TRUE(TheSynth->Find<Sequence>("new_multiplier")->IsPlaying());

    session.Until("enough energy", [&] { return player.CanDeployStarPower(); });
    session.Frames(4);
    TakeLivePicture(session, "highway_energy_won");
    ASSERT_TRUE(player.DeployRovuEnergyIfPossible());
    session.Frames(40);
    EXPECT_EQ(highway.Mood(TakeLivePicture(session, "highway_deployed")), "energy");
    session.Until("its end", [&] { return !player.IsDeployingRovuEnergy(); });
    session.Frames(20);
    EXPECT_EQ(highway.Mood(session.TakePicture("highway_spent")), "plain");

    session.Until("the solo", [&] { return highway.Shows("player_feedback", "solo.grp"); });
    const UILabel& percent = highway.Part<UILabel>("player_feedback", "solo_percent.lbl");
    session.Until("half of it", [&] { return std::atoi(percent.DisplayText()) >= 50; });
    EXPECT_EQ(highway.Mood(TakeLivePicture(session, "highway_solo")), "solo");
    session.Until("its result", [&] { return highway.Shows("player_feedback", "card.grp"); });
    EXPECT_FALSE(highway.Shows("player_feedback", "solo.grp"));
    EXPECT_GT(std::atoi(highway.Part<UILabel>("player_feedback", "score.lbl").DisplayText()), 0)
        << "its bonus";
    session.Frames(8);
    TakeLivePicture(session, "highway_solo_result");

    session.UntilSongMs(TickToMs(TheSongDB->GetCodaStartTick()) + 700);
    const VIPicture ending = TakeLivePicture(session, "highway_ending");
    float x = -1;
    for (const Rgb& color : {kRed, kYellow, kBlue, kOrange}) {
        EXPECT_GT(highway.Share(ending, x - 0.45f, x + 0.45f, 5, color), 0.2f) << x;
        x += 1;
    }
    EXPECT_LT(highway.Share(ending, -2.45f, -1.55f, 5, kGreen), 0.1f)
        << "it flashes: the computer plays it all the time";
    session.Until("the last note", [&] {
        return player.IsCodaFinished() && highway.Scene().Find<RndDrawable>("flash.mesh")->Showing();
    });
    session.DrawnFrames(12);
    session.TakePicture("highway_ending_won");
    session.Until("the track to leave", [&] { return !track.Showing(); });
}

TEST(Highway, ABeginnerIsToldWhatToDoInTheBigEnding) {
    Session session;
    session.Play("gaslight", {{"guitar", kDifficultyEasy}});
    const Highway highway(0);
    const float codaMs = TickToMs(TheSongDB->GetCodaStartTick());
    session.UntilSongMs(codaMs - 100);
    highway.GetPlayer().SetAutoplay(false); // the first strum would send the hint away
    session.UntilSongMs(codaMs + 700);
    EXPECT_TRUE(highway.Shows("popup_object", "card.grp"));
    EXPECT_STREQ(highway.Part<UILabel>("popup_object", "help.lbl").DisplayText(),
                 "Go wild, then hit the last notes");
}

TEST(Highway, ComesAndGoesAsScriptsSayAndForgetsItsMoodWhenItComesBack) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    const Highway highway(0);
    const RndGroup& track = *highway.Scene().Find<RndGroup>("track.grp");
    session.UntilSongMs(1000);
    for (const auto& [message, shown] : {std::pair{"track_out", false},
                                         {"track_in", true},
                                         {"track_out_now", false},
                                         {"track_in_now", true}}) {
        if (!shown) highway.Scene().Send(Message("deploy"));
        highway.Scene().Send(Message(message));
        session.Frames(45);
        ASSERT_EQ(track.Showing(), shown) << message;
        if (shown) {
            EXPECT_EQ(highway.Mood(session.TakePicture("highway_in_again")), "plain") << message;
        }
    }
}

TEST(Highway, BeginsAfreshWhenTheSongDoes) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    const Highway highway(0);
    session.Until("the solo", [&] { return highway.Shows("player_feedback", "solo.grp"); });
    ASSERT_TRUE(highway.GetPlayer().DeployRovuEnergyIfPossible());
    session.Frames(20);
    ObjectDir::sMainDir->FindObject("game_panel")->Send(Message("start_over"));
    session.Frames(20);
    EXPECT_FALSE(highway.Scene().Find<RndDrawable>("flash.mesh")->Showing());
    std::set<float> pulse;
    for (int frame = 0; frame < 40; ++frame) {
        session.Frames();
        pulse.insert(highway.Scene().Find<RndMat>("rails.mat")->Alpha());
    }
    EXPECT_GT(pulse.size(), 10u) << "the rails glow to the beat in the intro, too";
    session.UntilSongMs(1000);
    EXPECT_EQ(highway.Mood(session.TakePicture("highway_again")), "plain");
    EXPECT_FALSE(highway.Shows("player_feedback", "solo.grp"));
    EXPECT_FALSE(highway.Shows("streak_meter", "energy.mesh"));
    EXPECT_FALSE(highway.Shows("streak_meter", "best.mesh"));
    EXPECT_FALSE(highway.Shows("star_power_meter", "fill0.mesh"));
}

TEST(Highway, AControllerTurnsTheCameraWhileItIsTweaked) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    PadsSetKind(1, PadKind::Plain);
    session.UntilSongMs(1000);
    const RndCam& cam = *Highway(0).Scene().GetGameCam();
    const float designed = cam.YFov();
    GetTrackPanel()->ToggleCamTweaking();
    PadsSetButton(1, kPadR1, true);
    session.Frames(60);
    EXPECT_NEAR(cam.YFov() - designed, 3 * kRadiansPerDegree, 0.005f);
    GetTrackPanel()->ToggleCamTweaking();
    EXPECT_EQ(cam.YFov(), designed);
}

TEST(Highway, ThePhrasesOfTheWholeBandLookDifferent) {
    Session session;
    session.Play("gaslight", {{"guitar"}, {"drum"}});
    const auto shown = [](int slot, const char* look) {
        int gems = 0;
        for (ObjDirItr<TrackWidget> widget(&Highway(slot).Scene(), false); widget; ++widget)
            if (std::strstr(widget->Name(), look)) gems += static_cast<int>(widget->Instances().size());
        return gems;
    };
    session.Until("a phrase of one player", [&] { return shown(0, "_star.") + shown(1, "_star.") > 0; });
    session.Until("a phrase of both", [&] { return shown(0, "_unison.") > 0 && shown(1, "_unison.") > 0; });
    session.TakePicture("highway_unison");
}

TEST(Highway, ABassFindsItsGroove) {
    Session session({.mWidescreen = false});
    session.Play("gaslight", {{"bass"}});
    const Highway highway(0);
    for (int hits = 1; hits <= 10; ++hits) {
        session.Until("a hit", [&] { return highway.GetPlayer().GetCurrentStreak() >= hits; });
        session.Frames(3);
        const auto& lit = highway.Part<RndMesh>("streak_meter", "lit.mesh");
        EXPECT_TRUE(lit.Showing());
        EXPECT_STREQ(lit.GeomOwner()->Name(),
                     MakeString("lights%d.mesh", highway.GetPlayer().GetCurrentStreak()));
    }
    session.Until("the groove", [&] { return highway.GetPlayer().GetIndividualMultiplier() >= 5; });
    session.Frames(20);
    EXPECT_EQ(highway.Mood(TakeLivePicture(session, "highway_groove")), "groove");
    EXPECT_TRUE(highway.Shows("player_feedback", "card.grp"));
    highway.GetPlayer().SetAutoplay(false);
    session.Until("a miss", [&] { return highway.GetPlayer().GetCurrentStreak() == 0; });
    session.TakePicture("highway_passed");
    session.Frames(20);
    EXPECT_EQ(highway.Mood(session.TakePicture("highway_groove_lost")), "plain");
}

TEST(Highway, ADrummerPlaysAFillToItsCymbal) {
    Session session;
    session.Play("gaslight", {{.mPart = "drum", .mDifficulty = kDifficultyMedium}});
    const Highway highway(0);
    Player& player = highway.GetPlayer();
    const TrackWidget& crash = *highway.Scene().Find<TrackWidget>("drum_crash.wid");
    session.Until("enough energy", [&] { return player.CanDeployStarPower(); });
    session.Frames(20);
    EXPECT_TRUE(highway.Shows("popup_object", "card.grp"));
    session.TakePicture("highway_hint");
    session.Until("the end of a fill", [&] { return !crash.Instances().empty(); });
    const float crashMs = 1000 * highway.Scene().YToSeconds(crash.Instances().front().xfm.v.y);
    session.UntilSongMs(crashMs - 750);
    player.SetAutoplay(false);
    session.Tap(0, kPadSouth);
    EXPECT_TRUE(TheSynth->Find<Sequence>("tom3.cue")->IsPlaying());
    EXPECT_FALSE(TheSynth->Find<Sequence>("crash.cue")->IsPlaying()) << "which only ends a fill";
    const auto greenLane = [&](const char* name) {
        return highway.Share(session.TakePicture(name), 1.4f, 2.3f, 1.2f, kGreen);
    };
    EXPECT_LT(greenLane("highway_lane"), 0.1f) << "it flashes";
    for (const JoypadButton pad : {kPadEast, kPadNorth, kPadWest, kPadEast}) {
        session.Frames(3);
        session.Tap(0, pad);
    }
    EXPECT_GT(greenLane("highway_fill"), 0.2f);
    session.UntilSongMs(crashMs - kFrameMs);
    session.Tap(0, kPadSouth);
    session.Frames(6);
    EXPECT_TRUE(player.IsDeployingRovuEnergy());
    EXPECT_EQ(highway.Mood(TakeLivePicture(session, "highway_crash")), "energy");
    EXPECT_TRUE(crash.Instances().empty());
    EXPECT_TRUE(highway.Shows("streak_meter", "energy.mesh"));

    player.SetAutoplay(true);
    session.Until("the end of the energy", [&] { return !player.IsDeployingRovuEnergy(); });
    session.Frames(40);
    EXPECT_NE(highway.Mood(TakeLivePicture(session, "highway_energy_spent")), "energy");
    EXPECT_FALSE(highway.Shows("streak_meter", "energy.mesh"));
}

TEST(Highway, AFailingPlayerIsWarnedGoesDarkAndIsSaved) {
    Session session;
    session.Play("gaslight", {{"guitar"}, {.mPart = "bass", .mDifficulty = kDifficultyMedium}});
    const Highway failing(0), helping(1);
    Player& player = failing.GetPlayer();
    session.UntilSongMs(15000);
    player.SetAutoplay(false);
    session.Until("danger", [&] { return player.GetCrowd().GetExcitement() <= kExcitementBad; });
    session.Frames(10);
    session.Until("the noise of somebody who has stopped playing", [] {
        const auto heard = [](const char* miss) { return TheSynth->Find<Sequence>(miss)->IsPlaying(); };
        return heard("guitar_miss1") || heard("guitar_miss2") || heard("guitar_miss3");
    });
    EXPECT_EQ(player.GetEnabledState(), kPlayerEnabled);
    EXPECT_EQ(failing.Mood(session.TakePicture("highway_danger")), "danger");

    session.Until("the failure", [&] { return player.GetEnabledState() == kPlayerFailed; });
    session.Frames(40);
    const auto light = [] {
        return TheV6Director->CurrentWorld()->Find<Spotlight>("lamp0.spot")->GetIntensity();
    };
    EXPECT_EQ(light(), 0) << "the stage goes dark";
    helping.GetPlayer().SetEnergy(0.6f);
    session.Frames(80);
    EXPECT_GT(light(), 0) << "for a moment";
    EXPECT_EQ(failing.Mood(session.TakePicture("highway_failed")), "dark");
    EXPECT_TRUE(failing.Shows("failed_feedback", "card.grp"));
    EXPECT_TRUE(helping.Shows("popup_object", "card.grp"));
    EXPECT_STREQ(helping.Part<UILabel>("popup_object", "help.lbl").DisplayText(),
                 "Bring them back: press Back");

    ASSERT_TRUE(helping.GetPlayer().DeployRovuEnergyIfPossible());
    player.SetAutoplay(true);
    session.Frames(10);
    TakeLivePicture(session, "highway_saved");
    session.Until("the return", [&] { return player.GetEnabledState() == kPlayerEnabled; });
    session.Frames(5);
    EXPECT_EQ(failing.Mood(session.TakePicture("highway_back")), "plain");
    EXPECT_FALSE(failing.Shows("failed_feedback", "card.grp"));
    EXPECT_FALSE(helping.Shows("popup_object", "card.grp"));

    player.Send(Message("fail")); // once more, and then the player leaves the band
    helping.GetPlayer().SetEnergy(0.6f);
    session.Frames(80);
    EXPECT_EQ(failing.Mood(session.TakePicture("highway_failed_again")), "dark");
    EXPECT_TRUE(failing.Shows("failed_feedback", "card.grp"));
    EXPECT_TRUE(helping.Shows("popup_object", "card.grp"));
    player.Send(Message("remote_user_left", static_cast<Yrn::Object*>(player.GetUser())));
    session.Frames(20);
    session.TakePicture("highway_gone");
    EXPECT_FALSE(helping.Shows("popup_object", "card.grp")) << "nobody is left to be saved";
}

} // namespace
