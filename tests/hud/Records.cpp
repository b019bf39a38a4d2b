#include "tests/hud/Hud.h"

#include "hud/RovuLeadMeter.h"
#include "hud/RovuScoreDisplay.h"

namespace {

class Records : public HudTest {
protected:
    // What stands in a record for a scene of its own.
    template <class Base> static void WriteBase(BinStream& stream) {
        Base scene;
        scene.SetName("scene", &scene);
        scene.Save(stream);
    }
    static void SkipNames(BinStream& stream, int count) {
        while (count-- > 0) stream << "";
    }
    static float Float(Yrn::Object* object, const char* property) {
        return object->Property(Symbol(property))->Float();
    }
};

TEST_F(Records, EveryClassReadsWhatItWrites) {
    for (const char* name :
         {"RovuCrowdMeterDir", "RovuLeadMeter", "RovuMeshLauncher", "RovuScoreDisplay", "RovuStarMeterDir",
          "CrowdMeterIcon", "EndingBonusDir", "GemTrackDir", "H2HTrackPanelDir", "PitchArrowDir",
          "StreakMeterDir", "TrackPanelDir", "VocalTrackDir"}) {
        for (const bool ownFile : {true, false}) {
            MemStream stream(kBigEndian);
            for (const bool saving : {true, false}) {
                Yrn::Object* const object = Yrn::Object::NewObject(name);
                ASSERT_TRUE(object) << name;
                auto* const dir = dynamic_cast<ObjectDir*>(object);
                object->SetName("it", ownFile && dir ? dir : &mMain);
                saving ? object->Save(stream) : object->Load(stream);
                if (saving) stream.Seek(0, BinStream::kSeekBegin);
                delete object;
            }
            EXPECT_FALSE(stream.Fail()) << name;
            EXPECT_TRUE(stream.Eof()) << name;
        }
    }
}

// Fields that stood behind the directory's record, and some that nobody needs any more.
TEST_F(Records, OldOnesAreUnderstood) {
    MemStream lead(kBigEndian);
    lead << 6;
    WriteBase<RndDir>(lead);
    lead << 2500;
    SkipNames(lead, 6);
    EXPECT_EQ(Loaded<RovuLeadMeter>(lead, "lead")->Property(Symbol("score_diff"))->Int(), 2500);

    MemStream score(kBigEndian);
    score << 2;
    WriteBase<RndDir>(score);
    score << 0 << 0 << "" << 120 << 3;
    EXPECT_EQ(Loaded<RovuScoreDisplay>(score, "score")->Property(Symbol("score"))->Int(), 120);

    MemStream streak(kBigEndian);
    streak << 0 << 3 << 2 << 6;
    SkipNames(streak, 9);
    WriteBase<RndDir>(streak);
    EXPECT_EQ(Loaded<StreakMeter>(streak, "streak")->GetMultiplierToShow(), 3);
}

TEST_F(Records, TheFirstVocalScenesHadOtherFields) {
    for (const bool prototype : {false, true}) {
        const DataArrayPtr config(
            DataReadString("(objects (VocalTrackDir (types (plain) (vocal_harmony_prototype"
                           " (side_fade_length 9.0) (min_pitch_range wide)))))",
                           ScriptTrust::kDisc));
        SetSystemConfig(config);
        VocalTrackDir typed;
        typed.SetName("typed", &typed);
        typed.SetType(prototype ? "vocal_harmony_prototype" : "plain");
        MemStream vocals(kBigEndian);
        vocals << 0;
        typed.RndDir::Save(vocals);
        for (int i = 0; i < 4; ++i) vocals << 0;
        vocals << 0; // configurable objects
        for (int i = 0; i < 14; ++i) vocals << Yrn::Color(i / 16.0f, 0, 0);
        SkipNames(vocals, 8);
        vocals << Yrn::Color() << Yrn::Color() << 0 << 0 << 0 << "" << false;
        vocals << 14.0f << 0.5f << 0 << 2.5f; // pitch range, smoothing, side fade
        vocals << 0 << 0;
        SkipNames(vocals, 8 + 3 + 4);
        vocals << 0 << false << Symbol("vocals"); // as a player's HUD
        SkipNames(vocals, 6 + 5);
        auto* const scene = Loaded<VocalTrackDir>(vocals, "vocals");
        EXPECT_FLOAT_EQ(scene->mMinPitchRange, 14);
        EXPECT_FLOAT_EQ(Float(scene, "side_fade_length"), prototype ? 9 : 2.5f) << "what its type says";
        EXPECT_FLOAT_EQ(scene->GetLyricColor(6).r, 1 / 16.0f);
        EXPECT_EQ(scene->Instrument(), "vocals");
        delete scene;
    }
}

// Nothing of the future is guessed at, and what waits for the second half of a record stays in order.
TEST_F(Records, UnknownRevisionsAreLeftAlone) {
    for (const int revision : {5, 9}) {
        MemStream stream(kBigEndian);
        stream << revision << 77;
        stream.Seek(0, BinStream::kSeekBegin);
        auto* const meter = Add<RovuLeadMeter>("lead");
        const std::size_t depth = Yrn::Object::RevDepth();
        meter->Load(stream);
        EXPECT_TRUE(stream.Fail());
        EXPECT_EQ(meter->Property(Symbol("score_diff"))->Int(), 0);
        EXPECT_EQ(Yrn::Object::RevDepth(), depth);
        delete meter;
    }
}

} // namespace
