// Gems, tails and lines on the highway of an instrument.
#include "Highway.h"

#include "render/PropAnim.h"

#include <gtest/gtest.h>

using Beats = std::vector<float>;

TEST(GemTrack, ShowsTheGemsBetweenItsEndsEachOnItsLane) {
    BandOnHighway band("guitar");
    band.Chart().Track("PART GUITAR");
    for (int lane = 0; lane < 5; ++lane) band.Gem(4 + lane, lane);
    band.Begin();
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats());
    band.Show(4.5f); // a second of the song, or two beats, is in view
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats({4}));
    EXPECT_EQ(band.Scene().Beats("gem_yellow.wid"), Beats({6}));
    EXPECT_EQ(band.Scene().Beats("gem_blue.wid"), Beats());
    EXPECT_EQ(band.Scene().Widget("gem_yellow.wid").Instances().front().xfm.v.x, 0);
    band.Show(5.7f);
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats());
}

TEST(GemTrack, AGemLeavesWhenItIsHitAndStaysAsAnotherWhenItIsMissed) {
    BandOnHighway band("guitar");
    band.Chart().Track("PART GUITAR");
    band.Gem(0.5f, 0).Gem(1, 0).Gem(1.5f, 0);
    band.Begin();
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats({0.5f, 1, 1.5f}));
    band.Track().Hit(500, 0, 0);
    band.Track().Pass(1);
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats({1.5f}));
    EXPECT_EQ(band.Scene().Beats("gem_green_miss.wid"), Beats({1}));
    EXPECT_EQ(band.Scene().Heard(), "hit pass");
}

TEST(GemTrack, AfterAJumpBackEverythingIsThereAgain) {
    BandOnHighway band("guitar");
    band.Chart().Track("PART GUITAR");
    band.Gem(1, 0).Gem(6, 0);
    band.Begin();
    band.Track().Hit(500, 0, 0);
    band.Show(6);
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats({6}));
    TheTaskMgr.SetSeconds(0.25f, true);
    band.Track().Jump(250);
    band.Show(0.5f);
    band.Show(0.5f);
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats({1}));
    EXPECT_EQ(band.Scene().Beats("bar_measure.wid"), Beats({0}));
}

TEST(GemTrack, AnotherSpeedMovesWhatIsInView) {
    BandOnHighway band("guitar");
    band.Chart().Track("PART GUITAR");
    band.Gem(1, 0, 1).Gem(3, 1);
    band.Begin();
    band.Track().Hit(500, 0, 0);
    band.Scene().SetScrollSpeed(2);
    band.Show(1);
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats());
    EXPECT_EQ(band.Scene().Beats("gem_red.wid"), Beats({3}));
    EXPECT_EQ(band.Scene().Find<RndGroup>("tails.grp")->Objects().size(), 1);
}

// An energy phrase of one player has stars. Once missed, its gems are ordinary ones; the last one hit ends
// it, even as the last gem of the song.
TEST(GemTrack, EnergyPhrases) {
    BandOnHighway band("guitar");
    band.Chart().Track("PART GUITAR");
    band.Gem(0.5f, 0).Gem(1, 0).Gem(1.5f, 0).Phrase(0.9f, 1);
    band.Begin();
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats({0.5f}));
    EXPECT_EQ(band.Scene().Beats("gem_green_star.wid"), Beats({1, 1.5f}));
    for (int gem = 0; gem < 3; ++gem) band.Track().Hit(0, gem, 0);
    EXPECT_EQ(band.Scene().Heard(), "hit hit_bonus combo");

    band.Track().Jump(0);
    band.Show(0);
    band.Track().OnMissPhrase(TheSongDB->GetPhraseIDs(band.GetPlayer(0).GetTrackNum())[1]);
    EXPECT_EQ(band.Scene().Beats("gem_green.wid"), Beats({0.5f, 1, 1.5f}));
}

TEST(GemTrack, OneSustainIsHeldAtATime) {
    BandOnHighway band("guitar");
    band.Chart().Track("PART GUITAR");
    band.Gem(1, 0, 2).Gem(1, 1, 2).Gem(2, 2, 1);
    band.Begin();
    RndGroup& tails = *band.Scene().Find<RndGroup>("tails.grp");
    EXPECT_EQ(tails.Objects().size(), 2); // the chord has one for each lane
    band.Track().Hit(500, 0, 0);
    EXPECT_EQ(band.Scene().Heard(), "hit burn hit burn");
    band.Track().Hit(1000, 1, 0);
    EXPECT_EQ(band.Scene().Heard(), "stop stop stop stop stop hit burn");
    band.Show(3.1f); // the end of it
    EXPECT_EQ(band.Scene().Heard(), "stop stop stop stop stop");
    band.Show(4);
    EXPECT_EQ(tails.Objects().size(), 0);
}

TEST(GemTrack, ASavedPlayerGetsTheGemsInViewBackWithTheirTails) {
    BandOnHighway band("guitar");
    band.Chart().Track("PART GUITAR");
    band.Gem(0.5f, 0, 2).Gem(3, 1, 2);
    band.Begin();
    band.Track().Hit(250, 0, 0);
    EXPECT_EQ(band.Scene().TailPartsShown(), 3); // the ribbon, its mirror image and the glow
    band.Track().SetGemsEnabled(-1);
    band.Show(1.5f);
    EXPECT_EQ(band.Scene().TailPartsShown(), 0);
    EXPECT_EQ(band.Scene().Beats("gem_red.wid"), Beats());
    band.Track().SetGemsEnabled(1000);
    EXPECT_EQ(band.Scene().TailPartsShown(), 1);
    EXPECT_EQ(band.Scene().Beats("gem_red.wid"), Beats({3}));
}

TEST(GemTrack, LinesMarkMeasuresBeatsAndHalves) {
    BandOnHighway band("guitar");
    band.Chart().Track("PART GUITAR");
    band.Gem(8, 0).Phrase(1, 2, 103);
    band.Begin();
    for (float beat = 0; beat <= 2.5f; beat += 0.1f) band.Show(beat);
    EXPECT_EQ(band.Scene().Beats("bar_measure.wid"), Beats({4}));
    EXPECT_EQ(band.Scene().Beats("bar_beat.wid"), Beats({2, 3}));
    EXPECT_EQ(band.Scene().Beats("bar_half_beat.wid"), Beats({2.5f, 3.5f, 4.5f}));
    EXPECT_EQ(band.Scene().Beats("guitar_solo_mask.wid"), Beats({1}));
    EXPECT_EQ(band.Scene().Beats("finish_line.wid"), Beats());
}

TEST(GemTrack, DrumFillsLieInTheirLanesAndEndWithACrash) {
    BandOnHighway band("drum");
    band.Chart().Track("PART DRUMS");
    band.Gem(1, 1).Gem(8, 1);
    for (int note = 120; note <= 124; ++note) band.Phrase(3, 1.5f, note);
    band.Begin();
    band.Gems().EnableFills(0);
    for (float beat = 0; beat < 3; beat += 0.1f) band.Show(beat);
    EXPECT_EQ(band.Scene().Beats("drum_mash_1.wid"), Beats({3}));
    EXPECT_EQ(band.Scene().Beats("drum_mash_4.wid"), Beats({3}));
    EXPECT_EQ(band.Scene().Beats("drum_crash.wid"), Beats({4.5f}));

    // Another speed, or the other hand, in the middle of it: it is all there once more, and only once.
    band.Scene().SetScrollSpeed(1.5f);
    band.Show(4);
    band.GetPlayer(0).GetUser()->GetGameplayOptions()->SetLefty(true);
    EXPECT_EQ(band.Scene().Beats("drum_mash_1.wid"), Beats({3}));
    band.Track().UpdateLeftyFlip();
    EXPECT_EQ(band.Scene().Beats("drum_mash_1.wid"), Beats({3}));
    EXPECT_EQ(band.Scene().Widget("drum_mash_1.wid").Instances().front().xfm.v.x, 2);
    EXPECT_EQ(band.Scene().Beats("drum_crash.wid"), Beats({4.5f}));
}

TEST(GemTrack, WhereFillsHaveNoLanesOneMarkLiesAcrossTheTrack) {
    BandOnHighway band("drum");
    ScoringBlock("star_power").FindArray("fills")->Node(1) = DataNode(0);
    DataArray* const crashLane = SystemConfig("track_graphics", "gem", "gems", "drum")->Array(5);
    crashLane->Insert(crashLane->Size(), DataNode(DataArrayPtr(Symbol("beard"), Symbol("beard.wid"))));
    band.Chart().Track("PART DRUMS");
    band.Gem(1, 1).Gem(8, 1);
    for (int note = 120; note <= 124; ++note) band.Phrase(3, 1.5f, note);
    band.Begin();
    auto& stretch = *Make<RndPropAnim>("deploy_beard.anim", band.Scene());
    band.Gems().EnableFills(0);
    for (float beat = 0; beat < 3; beat += 0.1f) band.Show(beat);
    EXPECT_EQ(band.Scene().Beats("beard.wid"), Beats({3}));
    EXPECT_EQ(band.Scene().Beats("drum_mash_1.wid"), Beats());
    const float length = band.Scene().SecondsToY(1.5f * kBeatMs / 1000);
    EXPECT_FLOAT_EQ(stretch.GetFrame(), length);
    EXPECT_FLOAT_EQ(band.Scene().Widget("beard.wid").Property("base_length")->Float(), length);
}

TEST(GemTrack, DeployingTakesTheFillsAwayButNotTheBigEnding) {
    BandOnHighway band("drum");
    band.Chart().Track("PART DRUMS");
    band.Gem(1, 1).Gem(12, 1);
    for (int note = 120; note <= 124; ++note) band.Phrase(3, 1, note).Phrase(6, 4, note);
    band.Marker(6, "coda");
    band.Begin();
    band.Scene().SetScrollSpeed(4);
    band.GetPlayer(0).SetEnergy(1);
    band.Gems().EnableFills(0);
    band.Show(0);
    EXPECT_EQ(band.Scene().Beats("drum_mash_1.wid"), Beats({3, 6}));
    ASSERT_TRUE(band.GetPlayer(0).DeployRovuEnergyIfPossible());
    band.Track().UpdateGems();
    EXPECT_EQ(band.Scene().Beats("drum_mash_1.wid"), Beats({6}));
    EXPECT_EQ(band.Scene().Beats("drum_crash.wid"), Beats());
}

// Lessons leave lanes out and bring them back. What is in view stays as it is.
TEST(GemTrack, LanesAreSwitchedOffForWhatIsStillToCome) {
    BandOnHighway band("guitar");
    band.Chart().Track("PART GUITAR");
    for (const float beat : {1.f, 3.f, 5.f, 7.f, 9.f}) band.Gem(beat, 0).Gem(beat + 0.5f, 1);
    band.Begin();
    const auto tell = [&](const char* message, int lane) { band.Track().Send(Message(message, lane)); };
    const auto show = [&](float from, float to) {
        for (float beat = from; beat <= to; beat += 0.1f) band.Show(beat);
        return band.Scene().Beats("gem_green.wid");
    };
    EXPECT_EQ(show(0, 1.5f), Beats({1, 3}));
    tell("disable_slot", 0);
    tell("disable_slot", 99);
    EXPECT_EQ(show(1.6f, 5.5f), Beats());
    EXPECT_EQ(band.Scene().Beats("gem_red.wid"), Beats({5.5f}));
    tell("enable_slot", 0);
    EXPECT_EQ(show(5.6f, 8), Beats({9}));
}

// ---- Scene and widgets

TEST(TrackDir, ShowsAsMuchOfTheSongAsItIsTold) {
    TrackDir scene;
    EXPECT_FLOAT_EQ(scene.TopSeconds(), 1);
    EXPECT_FLOAT_EQ(scene.BottomSeconds(), -0.3f);
    scene.SetScrollSpeed(2);
    EXPECT_FLOAT_EQ(scene.SecondsToY(1), 5);
    scene.SetScrollSpeed(0);
    EXPECT_FLOAT_EQ(scene.SecondsToY(1), 5);
    scene.SetYPerSecond(0);
    EXPECT_EQ(scene.ViewTimeSeconds(), 0);
    scene.SetSlotPosition(3, {1, 2});
    EXPECT_EQ(scene.GetSlotPosition(3), (TrackDir::SlotPosition{1, 2}));
    EXPECT_EQ(scene.GetSlotPosition(1), TrackDir::SlotPosition());
    EXPECT_EQ(scene.GetSlotPosition(4), TrackDir::SlotPosition());
}

TEST(TrackDir, WhoeverDesignsItTriesItsWidgets) {
    const SceneClasses classes;
    TrackDir scene;
    scene.SetName("scene", &scene);
    auto& widget = *Make<TrackWidget>("widget", scene);
    auto& moves = *Make<RndGroup>("moves.grp", scene);
    scene.SetProperty("anim_group", &moves);
    scene.SetScrollSpeed(1);
    scene.SetSlotPosition(2, {3, 4});
    TheTaskMgr.SetSeconds(2, true);
    const auto add = [&](int slot) {
        scene.Send(Message("add_test_widget", DataNode(&widget), slot));
        return widget.Instances().size();
    };
    EXPECT_EQ(add(3), 0u) << "there is no such lane";
    EXPECT_EQ(add(2), 1u);
    const Vector3 place = widget.Instances().front().xfm.v;
    EXPECT_EQ(place.x, 3);
    EXPECT_EQ(place.z, 4);
    EXPECT_FLOAT_EQ(place.y, scene.SecondsToY(3)) << "where gems come into view";

    scene.Poll();
    EXPECT_FLOAT_EQ(moves.GetFrame(), scene.SecondsToY(2));
    scene.Send(Message("toggle_running"));
    scene.Poll();
    EXPECT_EQ(moves.GetFrame(), 0);
    EXPECT_EQ(add(2), 1u);
    scene.Send(Message("clear_all"));
    EXPECT_TRUE(widget.Instances().empty());
}

class Widgets : public testing::TestWithParam<bool> {};

TEST_P(Widgets, KeepTheirInstancesInOrderUntilTheyHaveLeftTheTrack) {
    const SceneClasses classes;
    TrackDir scene;
    scene.SetName("scene", &scene);
    auto& widget = *Make<TrackWidget>("widget", scene);
    widget.SetProperty("multi_mesh", DataNode(int(GetParam())));
    widget.SetBaseLength(5);
    TheTaskMgr.SetSeconds(0, true);
    widget.Enter();
    for (float y : {1.0f, 3.0f, 2.0f}) widget.AddInstance(Transform({}, {0, y, 0}), y == 2 ? 2.0f : 0);
    const auto ys = [&] {
        std::vector<float> ys;
        for (const auto& instance : widget.Instances()) ys.push_back(instance.xfm.v.y);
        return ys;
    };
    EXPECT_EQ(ys(), std::vector<float>({1, 2, 3}));
    EXPECT_FLOAT_EQ(std::next(widget.Instances().begin())->xfm.m.y.y, 4); // 20 units long
    TheTaskMgr.SetSeconds(1.0f, false);                                   // the track ends at y = 7
    widget.Poll();
    EXPECT_EQ(ys(), std::vector<float>({2, 3})); // nothing goes before what is still in view
    widget.RemoveAt(0.2f, 0);
    EXPECT_EQ(ys(), std::vector<float>({3}));
}

INSTANTIATE_TEST_SUITE_P(Both, Widgets, testing::Bool());

// Its ends keep their shape: the bone at the far one moves.
TEST(TrackWidget, AMeshWithABoneIsStretchedByIt) {
    struct DrawnMesh : RndMesh {
        void DrawShowing() override {
            mSeen += MakeString("%.0f+%.0f*%.0f ", WorldXfm().v.y, Bones()[0].bone->LocalXfm().v.y,
                                WorldXfm().m.y.y);
        }
        std::string mSeen;
    };
    const SceneClasses classes;
    TrackDir scene;
    scene.SetName("scene", &scene);
    auto& mesh = *Make<DrawnMesh>("mesh", scene);
    mesh.Bones().resize(1);
    mesh.SetBone(0, Make<RndTransformable>("end", scene), false);
    auto& widget = *Make<TrackWidget>("widget", scene);
    widget.InsertProperty(DataArrayPtr(DataNode(Symbol("meshes")), DataNode(0)), DataNode(&mesh));
    widget.SetBaseLength(1);
    widget.Enter();
    scene.SetYPerSecond(10);
    widget.AddInstance(Transform({}, {0, 1, 0}), 0.3f);
    widget.AddInstance(Transform({}, {0, 5, 0}), 0.7f);
    widget.DrawShowing();
    EXPECT_EQ(mesh.mSeen, "1+3*1 5+7*1 ");
}

TEST(ColouredWidget, LendsItsColourOnlyWhileItDraws) {
    struct DrawnMesh : RndMesh {
        void DrawShowing() override { mSeen += std::to_string(Mat()->GetColor().r) + " "; }
        std::string mSeen;
    };
    const SceneClasses classes;
    TrackDir scene;
    scene.SetName("scene", &scene);
    auto& mat = *Make<RndMat>("mat", scene);
    auto& mesh = *Make<DrawnMesh>("mesh", scene);
    mesh.SetMat(&mat);
    auto& widget = *Make<TrackWidgetColored>("widget", scene);
    const auto add = [&widget](const char* list, Yrn::Object* object) {
        widget.InsertProperty(DataArrayPtr(DataNode(Symbol(list)), DataNode(0)), DataNode(object));
    };
    add("meshes", &mesh);
    for (int twice = 0; twice < 2; ++twice) add("mats", &mat);
    for (const char* const list : {"meshes", "mats"}) add(list, nullptr); // which is passed over
    widget.SetProperty("color", DataNode(0x00FF00));
    widget.DrawShowing();
    EXPECT_EQ(mesh.mSeen, "") << "there is no instance";
    for (float y : {1.0f, 2.0f}) widget.AddInstance(Transform({}, {0, y, 0}), 0);
    widget.DrawShowing();
    EXPECT_EQ(mesh.mSeen, "0.000000 0.000000 ");
    EXPECT_EQ(mat.GetColor().r, 1);
}
