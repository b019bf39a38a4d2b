#include "tests/TempFolder.h"
#include "tests/hud/Hud.h"

#include "core/DirLoader.h"

#include <limits>

namespace {

class VocalTrackTest : public HudTest {
protected:
    void SetUp() override {
        HudTest::SetUp();
        mScene = Add<VocalTrackDir>("vocals");
        for (const char* name :
             {"track_left.trans", "track_right.trans", "track_bottom.trans", "track_top.trans",
              "pitch_bottom.trans", "pitch_top.trans", "pitch_mid.trans", "now_bar.trans"})
            Add<RndTransformable>(name, mScene);
        mScene->Find<RndTransformable>("track_left.trans")->SetLocalPos({-60, 0, 0});
        mScene->Find<RndTransformable>("track_right.trans")->SetLocalPos({60, 0, 0});
        for (const char* name : {"pitch_window_mesh", "lead_lyric_mesh", "harmony_lyric_mesh"})
            Set(name, Panel(name));
        Set("range_scale_anim", Add<RndPropAnim>("scale.anim", mScene));
        Set("range_offset_anim", Add<RndPropAnim>("offset.anim", mScene));
    }
    RndMesh* Panel(const char* name) {
        auto* const mesh = Add<RndMesh>(name, mScene);
        const DataArrayPtr def(DataReadString("(configurable_mesh)", ScriptTrust::kDisc));
        mesh->SetTypeDef(def->Array(0));
        return mesh;
    }
    void Set(const char* property, Yrn::Object* object) {
        mScene->SetProperty(Symbol(property), DataNode(object));
    }
    Yrn::Object* Configuration(const char* name, const char* align) {
        auto* const object = Add<Yrn::Object>(name, mScene);
        object->SetProperty(Symbol("align"), DataNode(Symbol(align)));
        SetType(object, "(apply 1)");
        object->SetProperty(Symbol("align"), DataNode(Symbol(align)));
        return object;
    }

    VocalTrackDir* mScene;
};

TEST_F(VocalTrackTest, StacksItsPanelsFromEitherEnd) {
    mScene->SetConfiguration(Configuration("vocals_bottom", "bottom"));
    mScene->ConfigPanels();
    EXPECT_FLOAT_EQ(mScene->mTrackBottom, 0);
    EXPECT_FLOAT_EQ(mScene->mTrackTop, 3.3f);
    EXPECT_FLOAT_EQ(mScene->mPitchBottom, 0.4f);

    mScene->SetConfiguration(Configuration("vocals_top", "top"));
    mScene->mHarmonyLyrics = false;
    mScene->ConfigPanels();
    EXPECT_FLOAT_EQ(mScene->mTrackTop, 0);
    EXPECT_FLOAT_EQ(mScene->mTrackBottom, -2.9f);
    EXPECT_FLOAT_EQ(mScene->mPitchTop, 0) << "the harmonies' panel is not there";
}

TEST_F(VocalTrackTest, FitsAMeshOfAnyLength) {
    RndMesh* const mesh = Panel("strip");
    VocalTrackDir::ConfigMesh(mesh, 1, 2, 0.5f, -60, 60);
    ASSERT_EQ(mesh->NumVerts(), 8);
    EXPECT_EQ(mesh->NumFaces(), 6);
    EXPECT_FLOAT_EQ(mesh->Verts(7).pos.x, 60);
    VocalTrackDir::ConfigMesh(mesh, 0, 0, 0, -60, 60);
    EXPECT_FALSE(mesh->Showing());
}

TEST_F(VocalTrackTest, FoldsPitchesIntoItsWindow) {
    mScene->mPitchBottom = 0;
    mScene->mPitchTop = 1;
    mScene->SetRange(48, 72, 60);
    const struct {
        float pitch;
        bool clamp;
        float z;
    } cases[] = {{48, false, 0},    {72, false, 1}, {84, false, 0.5f},
                 {36, false, 0.5f}, {84, true, 1},  {30, true, 0}};
    for (const auto& each : cases)
        EXPECT_FLOAT_EQ(mScene->PitchToZ(each.pitch, each.clamp), each.z) << each.pitch;
    mScene->mLastMin = mScene->mLastMax = 0; // a song that is only spoken
    EXPECT_FLOAT_EQ(mScene->PitchToZ(60, false), 0);
}

TEST_F(VocalTrackTest, KeepsItsRangeWithinReason) {
    const struct {
        float low, high, shownLow, shownHigh, offset;
    } cases[] = {{60, 70, 56, 74, 5}, {30, 90, 36, 84, 0}, {50, 70, 50, 70, 0}, {70, 70, 50, 70, 0}};
    for (const auto& each : cases) {
        mScene->SetRange(each.low, each.high, 60);
        EXPECT_FLOAT_EQ(mScene->mLastMin, each.shownLow);
        EXPECT_FLOAT_EQ(mScene->mLastMax, each.shownHigh);
        EXPECT_FLOAT_EQ(Frame(mScene, "offset.anim"), each.offset);
    }
    mScene->SetRange(50, 70, 62);
    EXPECT_FLOAT_EQ(Frame(mScene, "offset.anim"), -2) << "another key";
}

TEST_F(VocalTrackTest, ShowsOnePartAlone) {
    auto* const style = Add<Yrn::Object>("style", mScene);
    RndMat* mats[2];
    for (const auto& [property, name] :
         {std::pair("lead_front", "a.mat"), std::pair("harmony_1_front", "b.mat")}) {
        RndMat*& mat = mats[name[0] - 'a'];
        mat = Add<RndMat>(name, mScene);
        style->SetProperty(Symbol(property), DataNode(static_cast<Yrn::Object*>(mat)));
    }
    style->SetProperty(Symbol("same_as_harmony_1"), DataNode(1));
    auto* const second = Add<RndGroup>("front2.grp", mScene);
    Set("tube_style", style);
    mScene->SyncObjects();

    mScene->SetIsolatedPart(0);
    EXPECT_FLOAT_EQ(mats[0]->Alpha(), 1);
    mScene->UpdatePartIsolation();
    mScene->UpdateTubeStyle(); // as for every tube that is made
    EXPECT_FLOAT_EQ(mats[0]->Alpha(), 1);
    EXPECT_FLOAT_EQ(mats[1]->Alpha(), 0.3f);
    EXPECT_TRUE(second->Showing());

    mScene->SetIsolatedPart(1);
    mScene->UpdatePartIsolation();
    EXPECT_FLOAT_EQ(mats[1]->Alpha(), 1) << "part 2 has the same material, and is hidden instead";
    EXPECT_FALSE(second->Showing());
}

TEST_F(VocalTrackTest, ColoursWordsByTheirState) {
    mScene->SetProperty(Symbol("lead_od_past"), DataNode(Yrn::Color(1, 0, 0).Pack()));
    mScene->SetProperty(Symbol("scrolling_past_alpha"), DataNode(0.4f));
    const int past = int(kLyricOverdrive) | kLyricLead | int(kLyricPast);
    EXPECT_FLOAT_EQ(mScene->GetLyricColor(past).g, 0);
    EXPECT_FLOAT_EQ(mScene->GetLyricAlpha(past), 0.4f);
    EXPECT_FLOAT_EQ(mScene->GetLyricAlpha(kLyricLead), 0) << "not yet seen";
}

TEST_F(VocalTrackTest, ComesBackFromItsRecord) {
    mScene->SetProperty(Symbol("lead_now"), DataNode(Yrn::Color(0, 0, 1).Pack()));
    mScene->mLeadLyricHeight = 0.7f;
    mScene->mPitchGuides = "fifths";
    VocalTrackDir* const copy = Reloaded(mScene, "copy");
    EXPECT_FLOAT_EQ(copy->GetLyricColor(kLyricLead | int(kLyricNow)).b, 1);
    EXPECT_FLOAT_EQ(copy->mLeadLyricHeight, 0.7f);
    EXPECT_EQ(copy->mPitchGuides, "fifths");
}

class PitchArrowTest : public HudTest {
protected:
    void SetUp() override {
        HudTest::SetUp();
        mArrow = Add<PitchArrow>("arrow");
        for (const char* name : {"score.anim", "volume.anim", "tilt.anim", "color.anim", "color_fade.anim"})
            Add<RndPropAnim>(name, mArrow);
        AddTriggers(mArrow, {"set_pitched.trig", "set_unpitched.trig"});
        mEffects = Add<RndGroup>("arrow_fx.grp", mArrow);
        mArrow->SyncObjects();
    }
    PitchArrow* mArrow;
    RndGroup* mEffects;
};

TEST_F(PitchArrowTest, TakesColourWhileItIsHeard) {
    mArrow->SetFrameScore(0.5f, kVocalNoColor, 0);
    EXPECT_EQ(Frame(mArrow, "color.anim"), kVocalWhite);
    EXPECT_FALSE(PitchArrow::NeedSort(mArrow)) << "white effects stay where they are";
    mArrow->SetFrameScore(0.5f, kVocalBrown, 0);
    EXPECT_TRUE(PitchArrow::NeedSort(mArrow));
    EXPECT_FLOAT_EQ(mEffects->Order(), kVocalBrown);
    mArrow->SetFrameScore(0.1f, kVocalBrown, 0);
    EXPECT_FLOAT_EQ(Frame(mArrow, "color_fade.anim"), 0.1f) << "it fades by steps";
}

TEST_F(PitchArrowTest, RisesAtOnceAndSinksSlowly) {
    for (const auto& [volume, shown] :
         {std::pair(0.0f, 0.95f), std::pair(0.0f, 0.9f), std::pair(1.0f, 1.0f)}) {
        mArrow->SetVolume(volume);
        EXPECT_FLOAT_EQ(Frame(mArrow, "volume.anim"), shown);
    }
    mArrow->SetTiltDegrees(-90);
    EXPECT_FLOAT_EQ(Frame(mArrow, "tilt.anim"), 0);
}

TEST_F(PitchArrowTest, StaysAsItWasWhileSilent) {
    mArrow->SetPitched(false);
    EXPECT_EQ(Log(), "");
    mArrow->SetFrameScore(0.5f, kVocalBlue, 0);
    mArrow->SetPitched(false);
    EXPECT_EQ(Log(), "set_unpitched.trig ");
}

TEST_F(VocalTrackTest, ItsPlayersTrackKnowsHowWordsMove) {
    const auto ask = [&] { return mScene->Send(Message("display_mode")).ForceSym(); };
    EXPECT_EQ(ask(), Symbol("invalid")) << "nobody sings";
    auto* const track = Add<FakeTrack>("track");
    Set("parent", track);
    EXPECT_EQ(ask(), Symbol("invalid"));
    SetType(track, "(display_mode scrolling)");
    EXPECT_EQ(ask(), Symbol("scrolling"));
}

TEST_F(VocalTrackTest, ScriptsColourTheLyricsOfAPart) {
    auto* const lead = Add<RndText>("lead.txt", mScene);
    auto* const harmony = Add<RndText>("harmony.txt", mScene);
    auto* const style = Add<Yrn::Object>("style", mScene);
    SetType(style, "(lead_text none) (harmony_text none)");
    const DataArrayPtr type(DataReadString("(font_style)", ScriptTrust::kDisc));
    style->SetTypeDef(type->Array(0));
    style->SetProperty(Symbol("lead_text"), DataNode(static_cast<Yrn::Object*>(lead)));
    style->SetProperty(Symbol("harmony_text"), DataNode(static_cast<Yrn::Object*>(harmony)));
    mScene->ApplyFontStyle(style);
    mScene->Send(Message("set_lyric_color", 0xFF0000, Symbol("lead"), 0.5f));
    EXPECT_EQ(lead->GetColor().Pack(), 0xFF0000);
    EXPECT_EQ(lead->GetColor().a, 0.5f);
    EXPECT_EQ(harmony->GetColor().Pack(), 0xFFFFFF);
    style->SetTypeDef(nullptr);
}

TEST_F(VocalTrackTest, AStyleBringsArrowsOfItsOwn) {
    const TempFolder folder;
    TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
    Yrn::Object::Register<RndGroup>();
    PitchArrow look;
    look.SetName("look", &look);
    Add<RndGroup>("star.grp", &look);
    look.SyncObjects();
    DirLoader::SaveObjects("star.tolv", &look);
    look.DeleteObjects();

    auto *const first = Add<PitchArrow>("pitch_arrow_1", mScene),
                *second = Add<PitchArrow>("pitch_arrow_2", mScene);
    mScene->SyncObjects();
    auto* const style = Add<Yrn::Object>("style", mScene);
    for (const char* type : {"(tube_style)", "(arrow_style)"}) {
        const DataArrayPtr def(DataReadString(type, ScriptTrust::kDisc));
        style->SetTypeDef(def->Array(0));
        style->SetProperty(Symbol("arrow_A"), DataNode("star.tolv"));
        mScene->Send(Message("apply_arrow_style", style));
        EXPECT_EQ(first->TryFind<RndGroup>("star.grp") != nullptr, type == std::string("(arrow_style)"));
        style->SetTypeDef(nullptr);
    }
    EXPECT_EQ(second->TryFind<RndGroup>("star.grp"), nullptr);
}

// As a lesson may leave it.
TEST_F(VocalTrackTest, ALessonBeginsWithoutWhatTheLastOneShowed) {
    auto* const wave = Add<RndPropAnim>("freestyle_wave_show.anim", mScene);
    auto* const meter = Add<StreakMeter>("streak_meter_vox_top", mScene);
    auto* const sparks = Add<RndParticleSys>("star_power.part", meter);
    wave->SetFrame(5, 1);
    sparks->SetPool(5, RndParticleSys::kPlain);
    sparks->ExplicitParticles(3, true);
    mScene->Send(Message("tut_reset"));
    EXPECT_EQ(wave->GetFrame(), 0);
    EXPECT_EQ(sparks->NumParticles(), 0);
}

TEST_F(VocalTrackTest, ComesInAtOnceOrByItsAnimation) {
    auto* const intro = Add<RndTransAnim>("intro.tnm", mScene);
    intro->TransKeys().Add({}, 0, true);
    intro->TransKeys().Add({}, 30, true);
    mScene->Extend(true);
    EXPECT_EQ(intro->GetFrame(), 30);
    mScene->Extend(false);
    PollAt(0.5f);
    EXPECT_EQ(intro->GetFrame(), 15);
}

} // namespace
