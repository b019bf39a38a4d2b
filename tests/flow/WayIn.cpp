// The whole program from its disc, driven by a controller alone: from the start screen through songs and
// back.
#define main GameMain
#include "system/Main.cpp"
#undef main

#include "core/Debug.h"
#include "core/MemMgr.h"
#include "game/GameHost.h"
#include "platform/PadSources.h"
#include "platform/VI.h"
#include "render/Mat.h"
#include "track/TrackDir.h"
#include "track/TrackPanel.h"
#include "track/TrackWidget.h"
#include "ui/UIComponent.h"
#include "ui/UIScreen.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>

// Scripts are checked against the disc that the program was made with; this one takes any.
extern const FileChecksum kFileChecksums[1] = {};
extern const int kNumFileChecksums = 0;

namespace {

using Step = std::function<bool()>; // true: done, on to the next

std::vector<Step> sSteps;
std::size_t sNext = 0;
int sWaited = 0;

constexpr int kPatience = 3000; // frames

std::string Screen() {
    UIScreen* const screen = TheUI->CurrentScreen();
    return screen && !TheUI->InTransition() && !TheUI->InComponentSelect() ? screen->Name() : "";
}

void WaitFor(const std::string& screen) {
    sSteps.push_back([screen] { return Screen() == screen; });
}

void Tap(JoypadButton button) {
    sSteps.push_back([button] { return PadsSetButton(0, button, true), true; });
    sSteps.push_back([button] { return PadsSetButton(0, button, false), true; });
}

void Check(std::function<void()> check) {
    sSteps.push_back([check] { return check(), true; });
}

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

void Follow() {
    if (sNext == sSteps.size()) return TheDebug.Exit(0, false);
    if (sSteps[sNext]()) {
        ++sNext;
        sWaited = 0;
    } else if (++sWaited > kPatience) {
        ADD_FAILURE() << "step " << sNext << " never came; the screen is " << Screen();
        TheDebug.Exit(1, false);
    }
}

// Few of the pictures are needed to see that all can be drawn.
void DrawSome() {
    static int frame = 0;
    if (frame++ % 10 == 0)
        DrawFrame();
    else
        VIWaitForRetrace();
}

void RunGame() {
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    setenv("FALWEN_DISC", (folder / "disc").c_str(), 1);
    setenv("FALWEN_CLOCK", "step", 1);
    setenv("FALWEN_VIDEO", "offscreen", 1);
    setenv("FALWEN_SOUND", "/dev/null", 1);
    setenv("FALWEN_INPUT", "/dev/null", 1);
    const std::filesystem::path storage = std::filesystem::temp_directory_path() / "falwen-way-in";
    setenv("FALWEN_STORAGE", storage.c_str(), 1);

    std::vector<AppPart> parts(std::begin(kParts), std::end(kParts));
    parts.push_back({.mName = "player", .mPoll = Follow});
    char name[] = "falwen";
    char* arguments[] = {name, nullptr};
    App app(1, arguments, parts, DrawSome, [](float) {});
    app.Run();
    std::filesystem::remove_all(storage);
}

TEST(WayIn, ThroughThreeSongsAndBack) {
    Check([] { PadsSetKind(0, PadKind::Guitar); });
    WaitFor("start_screen");
    Tap(kPadSouth);
    static int sFree[3];
    for (int round = 0; round < 3; ++round) {
        WaitFor("song_screen");
        Check([round] { sFree[round] = FreeBytes(); });
        Tap(kPadDown);
        Tap(kPadSouth);
        WaitFor("band_screen");
        if (round == 0) Tap(kPadSouth); // later on the seat is kept
        Tap(kPadSouth);                 // the guitar
        if (round == 0) Tap(kPadUp);    // from easy round to expert
        Tap(kPadSouth);
        Tap(kPadSouth); // everybody is ready
        WaitFor("play_screen");
        if (round == 0) Check(CheckGemLooks);
        Tap(kPadStart);
        WaitFor("pause_screen");
        Tap(kPadStart);
        WaitFor("play_screen");
        // Nobody plays, and on expert the crowd won't have that for long.
        WaitFor("results_screen");
        Tap(kPadSouth); // again
        WaitFor("play_screen");
        Check([] { EXPECT_FALSE(ThePlayScreen->IsGameOver()); });
        Tap(kPadStart);
        WaitFor("pause_screen");
        Tap(kPadDown);
        Tap(kPadDown);
        Tap(kPadSouth); // another song
    }
    WaitFor("song_screen");
    // Tables grow and shrink a little with what happens when; the first round also fills caches.
    Check([] { EXPECT_NEAR(sFree[1], sFree[2], 2000) << "a round keeps memory"; });
    Tap(kPadEast);
    WaitFor("start_screen");
    RunGame();
}

} // namespace
