// The whole program from its disc, driven by a controller alone: from the start screen through songs and
// back.
#include "tests/flow/Session.h"

#include "core/Config.h"
#include "core/MemMgr.h"
#include "game/GameHost.h"
#include "platform/PadSources.h"
#include "render/Mat.h"
#include "track/TrackDir.h"
#include "track/TrackPanel.h"
#include "track/TrackWidget.h"

#include <gtest/gtest.h>

namespace {

int FreeBytes() {
    int count, total = 0, largest, sum = 0;
    for (int heap = 0; heap < 4; ++heap) {
        MemFreeBlockStats(heap, count, total, largest);
        sum += total;
    }
    return sum;
}

// Each look that the configuration has for a gem is something to see on the highway.
void CheckGemLooks() {
    auto& highway = *GetTrackPanel()->LoadedDir()->Find<ObjectDir>("guitar");
    const DataArray& tracks = *SystemConfig("track_graphics", "gem", "gems");
    for (int track = 1; track < tracks.Size(); ++track) {
        for (int lane = 1; lane < tracks.Array(track)->Size(); ++lane) {
            const DataArray& looks = *tracks.Array(track)->Array(lane);
            for (int look = 1; look < looks.Size(); ++look) {
                const Symbol name = looks.Array(look)->Sym(1);
                auto* const widget = highway.Find<TrackWidget>(name.Str(), false);
                std::list<RndMat*> mats;
                if (widget) widget->Mats(mats, false);
                EXPECT_FALSE(mats.empty()) << name.Str();
            }
        }
    }
}

TEST(WayIn, ThroughThreeSongsAndBack) {
    Session session;
    const auto tap = [&](JoypadButton button) { session.Tap(0, button); };
    const auto arrive = [&](const char* screen) {
        session.UntilScreen(screen);
        session.DrawnFrames();
    };
    PadsSetKind(0, PadKind::Guitar);
    arrive("start_screen");
    tap(kPadSouth);
    int free[3];
    for (int round = 0; round < 3; ++round) {
        arrive("song_screen");
        free[round] = FreeBytes();
        tap(kPadDown);
        tap(kPadSouth);
        arrive("band_screen");
        if (round == 0) tap(kPadSouth); // later on the seat is kept
        tap(kPadSouth);                 // the guitar
        if (round == 0) tap(kPadUp);    // from easy round to expert
        tap(kPadSouth);
        tap(kPadSouth); // everybody is ready
        arrive("play_screen");
        if (round == 0) CheckGemLooks();
        tap(kPadStart);
        arrive("pause_screen");
        tap(kPadStart);
        arrive("play_screen");
        // Nobody plays, and on expert the crowd won't have that for long.
        arrive("results_screen");
        tap(kPadSouth); // again
        arrive("play_screen");
        EXPECT_FALSE(ThePlayScreen->IsGameOver());
        tap(kPadStart);
        arrive("pause_screen");
        tap(kPadDown);
        tap(kPadDown);
        tap(kPadSouth); // another song
    }
    arrive("song_screen");
    // Tables grow and shrink a little with what happens when; the first round also fills caches.
    EXPECT_NEAR(free[1], free[2], 2000) << "a round keeps memory";
    tap(kPadEast);
    arrive("start_screen");
}

} // namespace
