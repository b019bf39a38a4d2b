// Notes and words of a vocal track.
#include "Highway.h"

#include "core/Debug.h"
#include "track/NoteTube.h"
#include "track/VocalTrack.h"

#include <gtest/gtest.h>

namespace {

// A vocal track 24 units wide, with the now line at -8. Letters are as wide as the text's size.
class Stage : public VocalTrackScene {
public:
    Stage() {
        SetName("stage", this);
        mTrackLeft = -12;
        mTrackRight = 12;
        mNowBar = -8;
        for (const char* name :
             {"scroller.trans", "lead_lyric_scroller.trans", "harmony_lyric_scroller.trans"})
            Make<RndTransformable>(name, *this);
        for (const char* name : {"lyrics.grp", "lyrics_harmony.grp", "tubes.grp", "markers.grp",
                                 "pitch_scroll.grp", "lead_lyric_scroll.grp", "harmony_lyric_scroll.grp"})
            Make<RndGroup>(name, *this);
        for (const char* name : {"beat_marker.mesh", "downbeat_marker.mesh", "phrase_marker.mesh"})
            Make<RndMesh>(name, *this);
        Find<RndGroup>("tubes.grp")->SetTransParent(Find<RndTransformable>("scroller.trans"), false);
        Make<RndMultiMesh>("tambourine_gems.mm", *this);
        Make<RndMultiMesh>("tambourine_missed.mm", *this);
        mSmasher = Make<RndDir>("tambourine_smasher", *this);
        mMat = Make<RndMat>("tube.mat", *this);
        mText = Make<RndText>("lyric.txt", *this);
        auto* const font = Make<RndFont>("lyric.font", *this);
        mText->SetFont(font);
    }

    void SetRange(float low, float high, int) override {
        mLastMin = low;
        mLastMax = low + (high - low) / mZoom;
    }
    void RecalculateLyricZ(bool* lead, bool*) override { *lead = std::exchange(mLineMoved, false); }
    RndMat* TubeMat(TubeLayer, int) override { return mMat; }
    RndGroup* TubeGroup(TubeLayer, int) override { return Find<RndGroup>("tubes.grp"); }
    RndMat* DeployMat(bool) override { return mMat; }
    RndText* LyricText(bool, bool) override { return mText; }
    RndDir* TambourineSmasher() override { return mSmasher; }

    int Count(const char* group) { return Find<RndGroup>(group)->Objects().size(); }
    float mZoom = 1;
    bool mLineMoved = false;

    int Gems(const char* name) { return static_cast<int>(Find<RndMultiMesh>(name)->Instances().size()); }

private:
    RndDir* mSmasher;
    RndMat* mMat;
    RndText* mText;
};

class BandOnStage : public Band {
public:
    explicit BandOnStage(int parts = 1) : Band({"vocals"}) {
        if (parts > 1) mUsers[0]->SetPreferredScoreType(kScoreHarmony);
    }
    ~BandOnStage() override { mUsers[0]->SetTrack(nullptr); }

    // Four-beat phrases from beat 4 on, each with a note of three beats.
    void Sing(const char* track, int phrases, const char* lyric, float late = 0) {
        mChart.Track(track);
        for (int i = 0; i < phrases; ++i) {
            const int start = Tick(4.0f + 4 * i), note = start + Tick(0.5f + late);
            mChart.Note(start, start + Tick(4), 105).Note(note, start + Tick(3.5f), 60).Lyric(note, lyric);
        }
    }
    void Begin() {
        Load();
        mTrack = std::make_unique<VocalTrack>(mUsers[0]);
        mUsers[0]->SetTrack(mTrack.get());
        mTrack->SetDir(&mStage);
        GetPlayer(0).HookupTrack();
    }
    void Show(float beat) {
        TheTaskMgr.SetSeconds(beat * kBeatMs / 1000, false);
        mTrack->Poll(beat * kBeatMs);
    }

    SceneClasses mClasses;
    TrackGraphics mGraphics;
    Stage mStage;
    std::unique_ptr<VocalTrack> mTrack;
};

} // namespace

TEST(VocalTrack, NotesAndWordsComeWithTheSongAndGo) {
    BandOnStage band;
    band.Sing("PART VOCALS", 8, "la");
    band.Begin();
    band.Show(1);
    EXPECT_GT(band.mStage.Count("tubes.grp"), 0);
    EXPECT_GT(band.mStage.Count("lyrics.grp"), 0);
    EXPECT_GT(band.mStage.Count("markers.grp"), 0);
    EXPECT_FLOAT_EQ(band.mStage.mLastMax - band.mStage.mLastMin, 12);
    for (float beat = 1; beat < 60; ++beat) band.Show(beat);
    EXPECT_EQ(band.mStage.Count("tubes.grp"), 0);
    EXPECT_EQ(band.mStage.Count("markers.grp"), 0);
}

TEST(VocalTrack, ASongOfSpokenWordsHasNoRangeAndStillGoesOn) {
    BandOnStage band;
    band.Sing("PART VOCALS", 4, "hey#");
    band.Begin();
    for (float beat = 0; beat < 24; ++beat) band.Show(beat);
    EXPECT_EQ(band.mTrack->GetTopDisplayPitch(), 0);
}

// What is in view is drawn anew.
TEST(VocalTrack, NotesGrowWhenTheirScaleChanges) {
    BandOnStage band;
    band.Sing("PART VOCALS", 4, "la");
    band.mChart.Note(480 * 9, 480 * 10, 0); // the range shifts for a beat
    band.Begin();
    const auto height = [&](float from, float to) {
        for (float beat = from; beat < to; beat += 0.1f) band.Show(beat);
        const auto& tubes = band.mStage.Find<RndGroup>("tubes.grp")->Objects();
        const auto& mesh = dynamic_cast<RndMesh&>(*tubes.front());
        float highest = 0, lowest = 0;
        for (const RndMesh::Vert& vert : mesh.Verts()) {
            highest = std::max(highest, vert.pos.z);
            lowest = std::min(lowest, vert.pos.z);
        }
        return highest - lowest;
    };
    const float before = height(1, 9);
    EXPECT_GT(before, 0);
    band.mStage.mZoom = 2;
    EXPECT_NEAR(height(9, 11), 2 * before, 0.01f);
}

TEST(VocalTrack, ScriptsChooseHowItsWordsMove) {
    BandOnStage band;
    band.Sing("PART VOCALS", 4, "la");
    band.Begin();
    const auto tell = [&](auto... message) { return band.mTrack->Send(Message(message...)).ForceSym(); };
    for (const char* mode : {"static", "scrolling"}) {
        EXPECT_EQ(tell("set_display_mode", Symbol(mode)), Symbol(mode));
        EXPECT_EQ(tell("display_mode"), Symbol(mode));
    }
    EXPECT_EQ(tell("set_display_mode", Symbol("upside_down")), Symbol("unrecognized"));
    EXPECT_EQ(tell("display_mode"), Symbol("scrolling"));
}

// The words go where their panel goes, spoken ones to a place of their own.
TEST(VocalTrack, WordsFollowTheHeightOfTheirLine) {
    BandOnStage band;
    band.Sing("PART VOCALS", 4, "la");
    band.Begin();
    band.Show(1);
    const auto height = [&] {
        return dynamic_cast<RndText&>(*band.mStage.Find<RndGroup>("lyrics.grp")->Objects().front())
            .LocalXfm()
            .v.z;
    };
    const float before = height();
    band.mStage.mLeadLyricZ.mSung += 3;
    band.mStage.mLineMoved = true;
    band.Show(1.1f);
    EXPECT_FLOAT_EQ(height(), before + 3);
}

TEST(VocalTrack, PointsAreShownWhileTheyAreLookedInto) {
    BandOnStage band;
    band.Sing("PART VOCALS", 4, "la");
    band.Begin();
    auto* const group = Make<RndGroup>("debug_score.grp", band.mStage);
    auto* const text = Make<RndText>("debug_score_current.txt", band.mStage);
    group->SetShowing(false);
    band.Show(1);
    EXPECT_STREQ(text->Text(), "");
    band.mTrack->ToggleScoreDebug();
    EXPECT_TRUE(group->Showing());
    band.Show(2);
    EXPECT_STREQ(text->Text(), "current: 0\n");
    band.mTrack->OnPhraseComplete(1, 1, 123);
    EXPECT_STREQ(text->Text(), "last: 123\n");
    band.mTrack->ToggleScoreDebug();
    EXPECT_FALSE(group->Showing());
}

TEST(VocalTrack, PlatesAreListedForWhoeverTunesThem) {
    BandOnStage band;
    band.Sing("PART VOCALS", 8, "la");
    band.Begin();
    band.Show(1);
    String log;
    TextStream* const former = TheDebug.SetLog(&log);
    band.mTrack->Send(Message("dump_plates"));
    const String listed = std::exchange(log, String());
    EXPECT_EQ(band.mTrack->Send(Message("set_verbose_plates", 1)).Int(), 1);
    for (float beat = 1; beat < 60; ++beat) band.Show(beat);
    band.mTrack->Send(Message("set_verbose_plates", 0));
    TheDebug.SetLog(former);
    EXPECT_TRUE(strstr(listed.c_str(), "tube.mat"));
    EXPECT_TRUE(strstr(log.c_str(), "gone"));
}

TEST(VocalTrack, AWordOnTheBorderOfTwoPhrasesBeginsTheSecond) {
    BandOnStage band;
    band.Sing("PART VOCALS", 2, "la", -0.5f);
    band.Begin();
    band.Show(4);
    EXPECT_EQ(band.mStage.Count("lyrics.grp"), 2);
    for (Yrn::Object* plate : band.mStage.Find<RndGroup>("lyrics.grp")->Objects())
        EXPECT_STREQ(dynamic_cast<RndText&>(*plate).Text(), "la");
}

TEST(VocalTrack, StaticWordsStandSideBySideAndShift) {
    BandOnStage band;
    band.Sing("PART VOCALS", 8, "la");
    band.Begin();
    band.mTrack->SetVocalStyle(kVocalStatic);
    auto& scroller = *band.mStage.Find<RndTransformable>("lead_lyric_scroller.trans");
    for (float beat = 1; beat < 5.5f; beat += 0.1f) band.Show(beat);
    const float before = scroller.LocalXfm().v.x;
    band.Show(7);
    EXPECT_EQ(scroller.LocalXfm().v.x, before);
    for (float beat = 7; beat < 8.4f; beat += 0.1f) band.Show(beat);
    EXPECT_LT(scroller.LocalXfm().v.x, before);
}

TEST(VocalTrack, TambourineGemsThatWereHitComeBackOnlyAfterAJump) {
    BandOnStage band;
    band.Sing("PART VOCALS", 1, "la");
    band.mChart.Note(480 * 8, 480 * 12, 105)
        .Note(480 * 9, 480 * 9 + 60, 96)
        .Note(480 * 10, 480 * 10 + 60, 96);
    band.Begin();
    band.Show(8);
    EXPECT_EQ(band.mStage.Gems("tambourine_gems.mm"), 2);
    band.mTrack->HitTambourineGem(0);
    band.mTrack->MissTambourineGem(1, false);
    band.mTrack->RebuildHUD();
    band.Show(9.1f);
    EXPECT_EQ(band.mStage.Gems("tambourine_gems.mm"), 1);
    band.Show(8);
    band.mTrack->RebuildHUD();
    band.Show(8);
    EXPECT_EQ(band.mStage.Gems("tambourine_gems.mm"), 2);
}

TEST(Lyrics, SyllablesJoinAsTheyAreWritten) {
    const struct {
        const char *text, *scrolling, *fixed;
        bool wordEnd;
    } kCases[] = {
        {"night", "night ", "night  ", true},
        {"lan-", "lan-", "lan", false},
        {"well=", "well- ", "well-", false},
        {"-", "-", "", false},
        {"", " ", "  ", true},
    };
    for (const auto& each : kCases) {
        bool wordEnd;
        EXPECT_STREQ(UpdateSyllableText(each.text, false, wordEnd).c_str(), each.scrolling);
        EXPECT_EQ(wordEnd, each.wordEnd);
        EXPECT_STREQ(UpdateSyllableText(each.text, true, wordEnd).c_str(), each.fixed);
    }
}

// ---- Tubes

TEST(NoteTube, HasAsManyVerticesAsItsShapeNeeds) {
    const SceneClasses classes;
    RndMat mat;
    const struct {
        NoteTube::Shape shape;
        int points;
        float length;
        int verts;
    } kCases[] = {
        {NoteTube::kSung, 1, 3, 0},     {NoteTube::kSung, 2, 3, 8},   {NoteTube::kSung, 4, 3, 12},
        {NoteTube::kPhoneme, 2, 3, 8},  {NoteTube::kStrip, 2, 12, 8}, {NoteTube::kStrip, 2, 10, 6},
        {NoteTube::kStrip, 2, 205, 86},
    };
    for (const auto& each : kCases) {
        TubePlate plate;
        NoteTube tube;
        tube.Start(each.shape, each.points);
        tube.SetLayer(kTubeFront, {&plate, &mat, nullptr});
        tube.SetWidth(0.5f);
        tube.SetXOffset(100);
        for (int i = 0; i < each.points; ++i)
            tube.SetPointPos(i, each.length * i / std::max(1, each.points - 1), 0);
        tube.CreateMeshes(0);
        EXPECT_EQ(plate.Empty(), each.verts == 0);
        plate.Bake();
        EXPECT_EQ(plate.Mesh().AllVerts().size(), each.verts);
        if (each.verts) {
            EXPECT_NEAR(plate.CurrentEndX(), 100 + each.length, 1.1f);
        }
    }
}

TEST(NoteTube, AStripShrinksWhileItsTimeRunsOut) {
    const SceneClasses classes;
    RndMat mat;
    TubePlate plate;
    NoteTube tube;
    tube.Start(NoteTube::kStrip, 2);
    tube.SetLayer(kTubeBack, {&plate, &mat, nullptr});
    tube.SetWidth(0.5f);
    tube.SetPointPos(1, 4, 0);
    tube.CreateMeshes(0);
    tube.SetDeployTiming(1000, 2000);
    tube.BakePlates();
    for (const auto& [ms, x] : {std::pair(900.0f, 4.0f), {1500, 2}, {1750, 1}, {2100, 1}}) {
        plate.PollDeploy(ms);
        EXPECT_FLOAT_EQ(plate.Mesh().Verts(2).pos.x, x) << ms;
    }
}
