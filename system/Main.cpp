// The one place that sees the whole game: which parts it is made of, and in which order they start and run.

#include "core/StreamChecksum.h"
#include "core/Task.h"
#include "platform/GX.h"
#include "platform/VI.h"
#include "system/App.h"
#include "system/PlatformMgr.h"

static constexpr AppPart kParts[] = {
    {.mName = "video", .mInit = [] { GXInit(); }},
    {.mName = "tasks", .mPoll = [] { TheTaskMgr.Poll(); }},
};

static void DrawFrame() {
    ThePlatformMgr.Draw();
    VIWaitForRetrace();
}

// Made with the disc.
extern const FileChecksum kFileChecksums[];
extern const int kNumFileChecksums;

int main(int argc, char** argv) {
    SetFileChecksumData(kFileChecksums, kNumFileChecksums);
    App app(argc, argv, kParts, DrawFrame);
    return app.Run();
}
