// The panel that holds the tracks.
#include "Highway.h"

#include "track/TrackPanel.h"

#include <gtest/gtest.h>

namespace {

// A panel's scene, which remembers what it was told.
class PanelScene : public PanelDir, public TrackPanelScene {
public:
    PanelScene() { SetName("scene", this); }
    void SetTrackPanel(TrackPanelInterface* panel) override { mPanel = panel; }
    void SetMultiplier(int multiplier) override { mMultiplier = multiplier; }
    void SetScoreDiff(int difference, int*) override { mDifference = difference; }
    void StartPulseAnims(float delay) override { mPulseDelay = delay; }

    TrackPanelInterface* mPanel = nullptr;
    int mMultiplier = 0;
    int mDifference = 0;
    float mPulseDelay = -1;
};

} // namespace

TEST(TrackPanel, GivesEverybodyATrackWhileItIsUp) {
    Band band({"guitar", "drum"});
    const SceneClasses classes;
    const TrackGraphics graphics;
    band.Chart().Track("PART GUITAR");
    band.Gem(2, 0);
    band.Chart().Track("PART DRUMS");
    band.Gem(2, 1);
    band.Load();
    auto* const scene = new PanelScene;
    auto* const highway = new Highway("guitar");
    highway->SetName("guitar", scene);
    TrackPanel panel;
    panel.SetName("track_panel", ObjectDir::sMainDir);
    panel.SetLoadedDir(scene, false);
    EXPECT_TRUE(panel.IsLoaded());
    EXPECT_EQ(scene->mPanel, &panel);
    EXPECT_EQ(GetTrackPanel(), &panel);

    panel.Enter();
    EXPECT_EQ(band.mUsers[0]->GetTrack(), panel.GetTrack());
    EXPECT_EQ(panel.GetTrack()->GetDir(), highway);
    EXPECT_EQ(panel.GetTrackNum(&band.GetPlayer(1)), 1);
    TheTaskMgr.SetSeconds(0, true);
    panel.Reset();
    TheTaskMgr.SetSeconds(0.6f, false);
    panel.Poll();
    EXPECT_EQ(highway->Beats("gem_green.wid"), std::vector<float>({2}));
    EXPECT_EQ(scene->mMultiplier, 1);
    EXPECT_NEAR(scene->mPulseDelay, 0.77f, 0.01f);

    panel.Exit();
    EXPECT_EQ(band.mUsers[0]->GetTrack(), nullptr);
    band.PlayTo(2);
    panel.Unload();
    panel.Unload(); // without a scene, as when a load is given up
}

TEST(TrackPanel, SmallLeadsLookLarger) {
    for (const auto& [difference, shown] :
         {std::pair(0, 0), {5000, 7071}, {-5000, -7071}, {10000, 10000}, {-12345, -12345}})
        EXPECT_EQ(ApplyDeltaCurve(difference), shown);
}
