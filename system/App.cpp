#include "system/App.h"

#include "core/Debug.h"
#include "system/Cheats.h"
#include "system/PlatformMgr.h"
#include "system/System.h"

#include <cstdlib>

static std::span<const AppPart> sStartedParts;

// What runs at the end runs wherever the end comes from: the window's, a script's or the system menu's.
static void TerminateParts() {
    EnableKeyCheats(false);
    for (auto part = sStartedParts.rbegin(); part != sStartedParts.rend(); ++part) {
        if (part->mTerminate) part->mTerminate();
    }
    SystemTerminate();
}

App::App(int argc, char** argv, std::span<const AppPart> parts, void (*draw)(), void (*started)(float done))
    : mParts(parts), mDraw(draw), mStarted(SystemPreInit(argc, argv, "config/falwen_preinit.dta")) {
    if (!mStarted) return;
    SystemInit("config/falwen.dta");
    for (const AppPart& part : mParts) {
        if (part.mInit) part.mInit();
        started(float(&part - mParts.data() + 1) / float(mParts.size()));
    }
    sStartedParts = mParts;
    TheDebug.AddExitCallback(TerminateParts);
    EnableKeyCheats(true);
}

int App::Run() {
    if (!mStarted) return EXIT_FAILURE;
    while (!TheDebug.Exiting()) {
        Poll();
        Draw();
    }
    return EXIT_SUCCESS;
}

// Whatever is polled may end the program, and with it all parts.
void App::Poll() {
    if (!TheDebug.Exiting()) SystemPoll();
    for (const AppPart& part : mParts) {
        if (part.mPoll && !TheDebug.Exiting()) part.mPoll();
    }
}

void App::Draw() {
    if (!TheDebug.Exiting()) mDraw();
}
