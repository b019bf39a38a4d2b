// The stage behind the tracks.
#include "tests/flow/Session.h"

#include "core/Dir.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "game/Game.h"
#include "game/RovuPerformer.h"
#include "render/Anim.h"
#include "render/Cam.h"
#include "render/Dir.h"
#include "ui/UIPanel.h"

#include <gtest/gtest.h>

namespace {

ObjectDir& Stage() { return *ObjectDir::sMainDir->Find<UIPanel>("stage_panel")->DataDir(); }
float FrameOf(const char* animation) { return Stage().Find<RndAnimatable>(animation)->GetFrame(); }

// The mean red between the lamps and the band, left of a lone guitarist's track.
int Warmth(const VIPicture& picture) {
    int sum = 0, count = 0;
    for (int y = picture.mHeight * 20 / 100; y < picture.mHeight * 30 / 100; ++y)
        for (int x = picture.mWidth * 31 / 100; x < picture.mWidth * 39 / 100; ++x, ++count)
            sum += picture.At(x, y)[0];
    return sum / count;
}

} // namespace

TEST(Stage, MovesToTheBeatAndShinesForAHappyCrowd) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(10'000);
    EXPECT_NEAR(FrameOf("beat.grp"), TheTaskMgr.Beat(), 0.05f);

    const auto warmthAt = [&](float rating, const char* name) {
        for (int frame = 0; frame < 150; ++frame) {
            TheGame->GetMainPerformer()->Handle(Message("set_crowd_rating", rating), true);
            session.Frames();
        }
        EXPECT_NEAR(FrameOf("mood.anim"), rating, 0.1f);
        return Warmth(session.TakePicture(name));
    };
    const int happy = warmthAt(1, "stage_happy"), bored = warmthAt(0.1f, "stage_bored");
    EXPECT_GT(happy, bored + 15);
}

TEST(Stage, TheBandStandsAsideForALoneRoad) {
    Session session;
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(1000);
    session.DrawnFrames();
    RndCam& cam = *Stage().Find<RndCam>("venue.cam");
    for (const char* musician : {"guitarist", "singer", "drummer", "bassist"}) {
        constexpr float kRoad = 0.13f; // of the screen, from its middle to a rail at the height of their feet
        Vector2 feet;
        cam.WorldToScreen(Stage().Find<RndDir>(musician)->WorldXfm().v, feet);
        EXPECT_GT(std::abs(feet.x - 0.5f), kRoad) << musician;
    }
}

TEST(Stage, CheersForTheBetterOneOfADuel) {
    Session session;
    session.Play("gaslight", {{"guitar", kDifficultyExpert, false}, {"guitar"}}, "h2h_score_duel_local");
    session.UntilSongMs(30'000);
    EXPECT_GT(FrameOf("mood.anim"), 0.7f);
}
