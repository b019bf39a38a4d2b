// The stage behind the tracks.
#include "tests/flow/Session.h"

#include "core/Dir.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "game/Game.h"
#include "game/RovuPerformer.h"
#include "render/Anim.h"
#include "ui/UIPanel.h"

#include <gtest/gtest.h>

namespace {

float FrameOf(const char* animation) {
    ObjectDir* const stage = ObjectDir::sMainDir->Find<UIPanel>("stage_panel")->DataDir();
    return stage->Find<RndAnimatable>(animation)->GetFrame();
}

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
