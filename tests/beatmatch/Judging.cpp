// Whole scenes of play: what a player does at which time, and what is made of it.
#include "Song.h"
#include "beatmatch/BeatMatchSink.h"
#include "beatmatch/BeatMatcher.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <sstream>

namespace {

// Writes down the judgements, "what gem@time".
class Player : public BeatMatchSink {
public:
    void Add(const char* what, int number, float now) {
        mHeard += std::string(mHeard.empty() ? "" : " ") + what + std::to_string(number) + "@" +
                  std::to_string(int(std::lround(now)));
    }
    void SeeGem(int, float, int) override { ++mSeen; }
    void Hit(int, float now, int gem, bool hammerOn, bool noStrum) override {
        Add(hammerOn ? "hammer" : noStrum ? "tap" : "hit", gem, now);
    }
    void Miss(int, int, float now, int gem) override { Add("miss", gem, now); }
    void Pass(int, float now, int gem, bool) override { Add("pass", gem, now); }
    void Ignore(int, float now, int gem, const UserGuid&) override { Add("ignore", gem, now); }
    void SwingAtHopo(int, float now, int gem) override { Add("absorb", gem, now); }
    void Hopo(int, float now, int gem) override { Add("close", gem, now); }
    void ReleaseGem(int, float now, int gem, float) override { Add("release", gem, now); }
    void FillSwing(int, int hits, int slot, int, bool, bool) override { Add("fill", hits * 10 + slot, 0); }
    void FillReset() override { Add("reset", 0, 0); }
    void FillComplete(int hits, int tick) override { Add("complete", hits, float(tick)); }
    void FilteredWhammyBar(float value) override { mWhammy = std::min(mWhammy, value); }
    void Swing(int, int, float, bool, bool) override { ++mSwings; }
    void ImplicitGem(int, float, int, const UserGuid&) override {}
    void PlayGem(int, float, int) override {}
    void Capture(int, const PhraseInfo&, bool) override {}
    void Capturing(int, bool) override {}
    void ChangeTrack(const UserGuid&, int, int) override {}
    void FretButtonDown(int, float) override {}
    void FretButtonUp(int, float) override {}
    void MercurySwitch(bool, float) override {}
    void SetCurrentPhrase(int, const PhraseInfo&) override {}
    void NoCurrentPhrase(int) override {}

    std::string mHeard;
    int mSeen = 0;
    int mSwings = 0;
    float mWhammy = 0;
};

struct Scene {
    explicit Scene(const char* instrument = "guitar", const char* controller = "guitar")
        : mController(controller) {
        mSong.AddPlayer(1, instrument);
        mSong.mChart.Track(*instrument == 'g' ? "PART GUITAR" : "PART DRUMS");
    }

    void Load() {
        mMatcher = std::make_unique<BeatMatcher>(Song::User(1), 0, 1, mController, mSong.mData.get(), nullptr,
                                                 SystemConfig("beatmatcher"), mSong.mMaster.get());
        mMatcher->RegisterSink(mPlayer);
        mSong.Load();
        mMatcher->SetTrack(0);
    }

    // Plays up to a time, a frame every 10 ms; the actions come between two frames, each "time what":
    // f3 presses fret 3, r3 releases it, s strums, t3 taps, p3 hits pad 3.
    std::string Play(const std::string& actions, float until) {
        if (!mMatcher) Load();
        std::istringstream words(actions);
        float time;
        std::string what;
        const auto frames = [&](float end) {
            for (; mFrame <= end; mFrame += 10) mMatcher->Poll(mFrame);
        };
        while (words >> time >> what) {
            frames(time);
            mMatcher->Poll(time);
            Act(what[0], what.size() > 1 ? what[1] - '0' : -1);
        }
        frames(until);
        return std::exchange(mPlayer.mHeard, "");
    }

    void Act(char what, int slot) {
        const auto highest = [this] { return int(std::bit_width(unsigned(mFrets))) - 1; };
        switch (what) {
        case 'f':
            mFrets |= 1 << slot;
            mMatcher->FretButtonDown(slot);
            mMatcher->NonStrumSwing(slot, true);
            break;
        case 'r':
            mFrets &= ~(1 << slot);
            mMatcher->FretButtonUp(slot);
            if (mFrets) mMatcher->NonStrumSwing(highest(), false);
            break;
        case 's':
            mMatcher->Swing(highest(), true, false, false);
            break;
        case 't':
            mMatcher->FretButtonDown(slot);
            mMatcher->Swing(slot, false, true, true);
            break;
        case 'p':
            mMatcher->Swing(slot, false, true, false);
            break;
        }
    }

    Song mSong;
    Player mPlayer;
    Symbol mController;
    std::unique_ptr<BeatMatcher> mMatcher;
    int mFrets = 0;
    float mFrame = 0;
};

// The expert gems of the guitar scenes, in ticks; a tick is about a millisecond.
constexpr int kGreen = 96, kRed = 97, kYellow = 98;

TEST(GuitarJudging, Strums) {
    const struct {
        const char* what;
        const char* actions;
        const char* heard;
    } kCases[] = {
        {"in time", "900 f0 1000 s", "hit0@1000"},
        {"at the window's ends", "800 f0 900 s", "hit0@900"},
        {"too early", "800 f0 890 s", "miss0@890 pass0@1110"},
        {"not at all", "", "pass0@1110"},
        {"lower frets do not matter", "800 f0 810 r0", "pass0@1110"},
        {"a wrong fret", "900 f1 1000 s", "miss0@1070 pass0@1110"},
        {"the fret comes late", "1000 s 1040 f0", "hit0@1040"},
        {"the fret comes too late", "1000 s 1075 f0", "miss0@1070 pass0@1110"},
        {"a wrong fret comes late", "1000 s 1040 f1", "miss0@1040 pass0@1110"},
        {"twice", "900 f0 1000 s 1060 s", "hit0@1000 miss0@1060"},
        {"a bounce of the bar", "900 f0 1000 s 1040 s", "hit0@1000"},
    };
    for (const auto& test : kCases) {
        Scene scene;
        scene.mSong.mChart.Note(960, 1050, kGreen);
        EXPECT_EQ(scene.Play(test.actions, 1500), test.heard) << test.what;
    }
}

TEST(GuitarJudging, Chords) {
    const struct {
        const char* actions;
        const char* heard;
    } kCases[] = {
        {"900 f0 901 f1 1000 s", "hit0@1000"},
        {"900 f0 1000 s 1040 f1", "hit0@1040"},
        {"900 f0 901 f1 902 f2 1000 s", "miss0@1070 pass0@1110"},
    };
    for (const auto& test : kCases) {
        Scene scene;
        scene.mSong.mChart.Note(960, 1050, kGreen).Note(960, 1050, kRed);
        EXPECT_EQ(scene.Play(test.actions, 1500), test.heard) << test.actions;
    }
}

TEST(GuitarJudging, HammerOns) {
    const struct {
        const char* what;
        const char* actions;
        const char* heard;
    } kCases[] = {
        {"hammered", "900 f0 1000 s 1150 f1", "hit0@1000 hammer1@1150 close1@1270 pass2@1710"},
        {"strummed as well", "900 f0 1000 s 1150 f1 1210 s",
         "hit0@1000 hammer1@1150 absorb2@1210 pass2@1710"},
        {"after a miss", "1150 f1", "pass0@1090 pass1@1270 pass2@1710"},
        {"a wrong fret, then the right one", "900 f0 1000 s 1130 f2 1150 f1 1160 r2",
         "hit0@1000 pass1@1330 pass2@1710"},
        {"a wrong fret, then a strum", "900 f0 1000 s 1130 f2 1140 r2 1150 f1 1170 s",
         "hit0@1000 hit1@1170 pass2@1710"},
    };
    for (const auto& test : kCases) {
        Scene scene;
        scene.mSong.mChart.Note(960, 1000, kGreen).Note(1120, 1200, kRed).Note(1536, 1600, kYellow);
        EXPECT_EQ(scene.Play(test.actions, 1800), test.heard) << test.what;
    }
}

TEST(GuitarJudging, TapsInSolosOnly) {
    for (const bool solo : {true, false}) {
        Scene scene;
        scene.mSong.mChart.Note(960, 1050, kGreen);
        if (solo) scene.mSong.mChart.Note(0, 1920, 103);
        EXPECT_EQ(scene.Play("1000 t0", 1200), solo ? "tap0@1000 close0@1110" : "pass0@1110");
    }
}

TEST(GuitarJudging, Sustains) {
    const struct {
        const char* actions;
        const char* heard;
    } kCases[] = {
        {"900 f0 1000 s 1500 r0", "hit0@1000 release0@1500"},
        {"900 f0 1000 s 1500 f1", "hit0@1000 release0@1500"},
        {"900 f1 901 r1 902 f0 1000 s", "hit0@1000"},
    };
    for (const auto& test : kCases) {
        Scene scene;
        scene.mSong.mChart.Note(960, 1920, kGreen);
        EXPECT_EQ(scene.Play(test.actions, 2500), test.heard) << test.actions;
    }
}

TEST(Judging, GoesByTheSyncOffset) {
    Scene scene;
    scene.mSong.mChart.Note(960, 1050, kGreen);
    scene.Load();
    scene.mMatcher->SetSyncOffset(20);
    EXPECT_EQ(scene.Play("800 f0 879 s 1080 s", 1200), "miss0@879 hit0@1080");
}

TEST(Judging, PassesCloseGemsHalfway) {
    Scene scene;
    scene.mSong.mChart.Note(960, 1000, kGreen).Note(1056, 1100, kGreen);
    EXPECT_EQ(scene.Play("", 1300), "pass0@1060 pass1@1210");
}

TEST(Judging, StartsAnewAfterAJump) {
    Scene scene;
    scene.mSong.mChart.Note(960, 1050, kGreen).Note(1920, 2000, kRed);
    EXPECT_EQ(scene.Play("900 f0 1000 s", 1200), "hit0@1000");
    scene.mMatcher->Jump(500);
    scene.mFrame = 510;
    EXPECT_EQ(scene.Play("1010 s", 1200), "hit0@1010");
    scene.mMatcher->Jump(1500);
    scene.mFrame = 1510;
    EXPECT_EQ(scene.Play("", 2200), "pass1@2110") << "gems before the jump are over";
}

TEST(Judging, PlaysByItself) {
    Scene scene;
    for (int i = 0; i < 100; ++i) scene.mSong.mChart.Note(960 + i * 240, 1050 + i * 240, kGreen);
    scene.Load();
    scene.mMatcher->SetAutoplay(true);
    const std::string heard = scene.Play("1000 s", 30000);
    EXPECT_EQ(heard.find("pass"), std::string::npos);
    EXPECT_NE(heard.find("hit99@"), std::string::npos);
    EXPECT_EQ(scene.mPlayer.mSwings, 0) << "the player has no say";
    EXPECT_EQ(scene.mPlayer.mSeen, 100);
}

constexpr int kKick = 96, kSnare = 97, kTom = 98, kCrash = 100;

TEST(DrumJudging, LooksForThePadsOwnGem) {
    const struct {
        const char* what;
        const char* actions;
        const char* heard;
    } kCases[] = {
        {"both pads", "1000 p1 1005 p0", "hit1@1000 hit0@1005"},
        {"another pad", "1000 p3 1030 p0 1060 p1", "miss1@1000 hit0@1030 hit1@1060"},
        {"the same pad twice", "1000 p1 1040 p1", "hit1@1000 miss1@1040 pass0@1110"},
    };
    for (const auto& test : kCases) {
        Scene scene("drum", "drum");
        scene.mSong.mChart.Note(960, 1000, kKick).Note(972, 1000, kSnare);
        EXPECT_EQ(scene.Play(test.actions, 1300), test.heard) << test.what;
    }
}

TEST(DrumJudging, Fills) {
    Scene scene("drum", "drum");
    scene.mSong.mChart.Note(1920, 3840, 120).Note(1920, 3840, 121).Note(1920, 3840, 124);
    scene.mSong.mChart.Note(2880, 2900, kSnare).Note(3840, 3860, kCrash).Note(5760, 5800, kTom);
    scene.Load();
    scene.mMatcher->SetFillsEnabled(true);
    EXPECT_EQ(
        scene.Play("2200 p0 2500 p1 3000 p1 3200 p2 4000 p4", 6200),
        "fill10@0 fill21@0 fill31@0 ignore0@3110 fill32@0 fill44@0 complete4@3840 reset0@0 ignore1@4110 "
        "pass2@6110");
}

// Whoever leaves a fill without its crash, or starts over in it, has nothing in hand for the next one.
TEST(DrumJudging, AFillCountsItsOwnHits) {
    for (const bool startsOver : {false, true}) {
        Scene scene("drum", "drum");
        for (const int start : {1920, 5760})
            scene.mSong.mChart.Note(start, start + 1920, 120).Note(start, start + 1920, 124);
        scene.mSong.mChart.Note(4800, 4820, kTom);
        scene.Load();
        scene.mMatcher->SetFillsEnabled(true);
        EXPECT_EQ(scene.Play("2200 p0 2500 p0 3000 p0 5000 p2", 5100),
                  "fill10@0 fill20@0 fill30@0 hit0@5000");
        if (startsOver) {
            scene.mMatcher->Jump(0);
            scene.mMatcher->SetFillsEnabled(true);
            scene.mFrame = 0;
            EXPECT_EQ(scene.Play("4000 p4", 4010), "fill14@0 complete1@3840 reset0@0");
        } else {
            EXPECT_EQ(scene.Play("8000 p4", 8010), "fill14@0 complete1@7680 reset0@0");
        }
    }
}

TEST(DrumJudging, AFillThatRunsIsLeftOut) {
    Scene scene("drum", "drum");
    scene.mSong.mChart.Note(1920, 3840, 120).Note(5760, 7680, 120).Note(2880, 2900, kSnare);
    scene.Play("", 2500);
    scene.mMatcher->SetFillsEnabled(true);
    EXPECT_FALSE(scene.mMatcher->InFill(3000, true));
    EXPECT_TRUE(scene.mMatcher->InFill(5760, true));
    scene.Play("", 6500);
    scene.mMatcher->SetFillsEnabled(false);
    EXPECT_TRUE(scene.mMatcher->InFill(7680, true)) << "this one can be played to its end";
}

TEST(JoypadJudging, PutsChordsTogether) {
    const struct {
        const char* actions;
        const char* heard;
    } kCases[] = {
        {"1000 p0 1040 p1", "hit0@1040"},
        {"1090 p0 1120 p1", "hit0@1120"}, // begun in time
        {"1000 p0 1070 p1", "miss0@1060 miss0@1130 pass0@1140"},
        {"1000 p0 1040 p2", "miss0@1040 pass0@1110"},
    };
    for (const auto& test : kCases) {
        Scene scene("guitar", "keys");
        scene.mSong.mChart.Note(960, 1050, kGreen).Note(960, 1050, kRed);
        EXPECT_EQ(scene.Play(test.actions, 1300), test.heard) << test.actions;
    }
    Scene fast("guitar", "keys"); // a chord each 94 ms
    for (const int tick : {960, 1050})
        fast.mSong.mChart.Note(tick, tick + 45, kGreen).Note(tick, tick + 45, kRed);
    EXPECT_EQ(fast.Play("1040 p0 1050 p1 1130 p1 1150 p0", 1300), "hit0@1050 hit1@1150")
        << "the second press comes nearer to the next chord";
}

} // namespace
