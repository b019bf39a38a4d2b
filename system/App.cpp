#include "system/App.h"

#include "core/Config.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/Timer.h"
#include "system/Cheats.h"
#include "system/PlatformMgr.h"
#include "system/System.h"

#include <cstdlib>

namespace {

// The script variable "notify_level": how failures are told to those who build the game.
constexpr int kNotifyOnDisplay = 1;
constexpr int kNotifyInLog = 2;

std::span<const AppPart> sStartedParts;

// What runs at the end runs wherever the end comes from: the window's, a script's or the system menu's.
void TerminateParts() {
    EnableKeyCheats(false);
    for (auto part = sStartedParts.rbegin(); part != sStartedParts.rend(); ++part) {
        if (part->mTerminate) part->mTerminate();
    }
    SystemTerminate();
}

void ShowFailure(const char* text) {
    if (DataVariable("notify_level").Int() != kNotifyOnDisplay) return;
    Yrn::Object* const display = ObjectDir::sMainDir->FindObject("cheat_display");
    if (display) display->Offer(Message("show", text));
}

// Options are used up by whoever reads them.
void RefuseUnreadArguments() {
    if (TheSystemArgs.size() <= 1) return;
    OSReport("Falwen does not know \"%s\"; -help lists what it does.\n", TheSystemArgs[1]);
    TheDebug.Exit(EXIT_FAILURE, true);
}

} // namespace

App::App(int argc, char** argv, std::span<const AppPart> parts, void (*draw)(), void (*started)(float done))
    : mParts(parts), mDraw(draw) {
    Timer boot;
    boot.Restart();
    SystemPreInit(argc, argv, "config/falwen_preinit.dta");
    DataVariable("notify_level") = DataNode(kNotifyInLog);
    TheDebug.AddFailCallback(ShowFailure);
    for (std::size_t i = 0; i < mParts.size(); ++i) {
        if (mParts[i].mInit) mParts[i].mInit();
        TheDebug << "After " << int(boot.SplitMs()) << " ms: " << mParts[i].mName << "\n";
        started(float(i + 1) / float(mParts.size()));
    }
    sStartedParts = mParts;
    TheDebug.AddExitCallback(TerminateParts);
    RefuseUnreadArguments();
    ThePlatformMgr.GetDiscErrorMgr().StartNotifying();
    EnableKeyCheats(true);
    TheDebug << "Started\n";
}

void App::Run() {
    while (!TheDebug.Exiting()) {
        Poll();
        Draw();
    }
}

// Whatever is polled may end the program, and with it all parts.
void App::Poll() {
    for (const AppPart& part : mParts) {
        if (part.mPoll && !TheDebug.Exiting()) part.mPoll();
    }
}

void App::Draw() {
    if (!TheDebug.Exiting()) mDraw();
}
