// The one place that sees the whole game: which parts it is made of, and in which order they start and run.

#include "beatmatch/MidiParser.h"
#include "core/StreamChecksum.h"
#include "core/Task.h"
#include "game/GameInit.h"
#include "game/QuickPlay.h"
#include "game/WiiContentMgr.h"
#include "render/Splash.h"
#include "render/console/Rnd.h"
#include "synth/Synth.h"
#include "system/App.h"
#include "system/PlatformMgr.h"
#include "track/Track.h"

#include <memory>

// Until there are menus.
static std::unique_ptr<QuickPlay> sQuickPlay;

static constexpr AppPart kParts[] = {
    {.mName = "renderer",
     .mInit =
         [] {
             WiiRnd::WiiPreInit();
             TheRnd->Init();
         },
     .mTerminate = [] { TheRnd->Terminate(); }},
    {.mName = "sound",
     .mInit = Synth::Init,
     .mPoll = [] { TheSynth->Poll(); },
     .mTerminate = Synth::Terminate},
    {.mName = "charts", .mInit = BeatMatchInit},
    {.mName = "game",
     .mInit = GameInit,
     .mPoll = [] { TheContentMgr->PollRefresh(); },
     .mTerminate = GameTerminate},
    {.mName = "tracks", .mInit = TrackInit},
    {.mName = "play",
     .mInit = [] { sQuickPlay = std::make_unique<QuickPlay>(); },
     .mPoll = [] { sQuickPlay->Poll(); },
     .mTerminate = [] { sQuickPlay.reset(); }},
    {.mName = "tasks", .mPoll = [] { TheTaskMgr.Poll(); }},
};

static void DrawFrame() {
    if (ThePlatformMgr.IsHomeMenuShown()) return ThePlatformMgr.Draw();
    TheRnd->BeginDrawing();
    ThePlatformMgr.Draw();
    TheRnd->EndDrawing();
}

// Made with the disc.
extern const FileChecksum kFileChecksums[];
extern const int kNumFileChecksums;

int main(int argc, char** argv) {
    SetFileChecksumData(kFileChecksums, kNumFileChecksums);
    App app(argc, argv, kParts, DrawFrame, DrawSplash);
    return app.Run();
}
