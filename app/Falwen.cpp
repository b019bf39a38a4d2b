#include "app/Falwen.h"

#include "beatmatch/MidiParser.h"
#include "char/Char.h"
#include "core/Task.h"
#include "game/GameInit.h"
#include "game/WiiContentMgr.h"
#include "hud/Hud.h"
#include "meta/shell/MetaPanel.h"
#include "meta/shell/RovuInit.h"
#include "meta/shell/RovuUI.h"
#include "meta/shell/WayIn.h"
#include "meta/songselect/SongSelectInit.h"
#include "net/Net.h"
#include "net/link/Link.h"
#include "online/Online.h"
#include "render/Splash.h"
#include "render/SystemLettering.h"
#include "render/console/PostProc.h"
#include "render/console/Rnd.h"
#include "stage/Stage.h"
#include "synth/Synth.h"
#include "system/PlatformMgr.h"
#include "system/System.h"
#include "track/Track.h"
#include "ui/UIPanel.h"
#include "world/Crowd.h"
#include "world/Dir.h"
#include "world/World.h"

#include <algorithm>
#include <cstring>
#include <memory>

static std::unique_ptr<RovuUI> sUI;
static std::unique_ptr<SystemLettering> sSystemLettering;

static void StartInterface() {
    sUI = std::make_unique<RovuUI>();
    RovuInit(); // which finds the widgets' looks with it
    RegisterWayIn();
    sUI->Init();
    auto* const overlay = ObjectDir::sMainDir->TryFind<UIPanel>("helpbar");
    ObjectDir* const look = overlay ? overlay->LoadedDir() : nullptr; // lies over every screen, so it stays
    if (look) sSystemLettering = std::make_unique<SystemLettering>(look->TryFind<RndFont>("title.font"));
}

// The panels go before the game that they show.
static void EndInterface() {
    sSystemLettering.reset();
    std::vector<Yrn::Object*> panels;
    for (ObjDirItr<UIPanel> panel(ObjectDir::sMainDir, false); panel; ++panel) panels.push_back(panel);
    for (Yrn::Object* panel : panels) delete panel;
    MetaPanel::Terminate();
    sUI.reset();
}

static constexpr AppPart kParts[] = {
    {.mName = "renderer",
     .mInit =
         [] {
             WiiRnd::WiiPreInit();
             TheRnd->Init();
         },
     .mTerminate = [] { TheRnd->Terminate(); }},
    {.mName = "system", .mInit = [] { SystemInit("config/falwen.dta"); }, .mPoll = SystemPoll},
    {.mName = "downloads", .mPoll = [] { TheContentMgr->PollRefresh(); }},
    {.mName = "sound",
     .mInit = Synth::Init,
     .mPoll = [] { TheSynth->Poll(); },
     .mTerminate = Synth::Terminate},
    {.mName = "figures", .mInit = CharInit},
    {.mName = "charts", .mInit = BeatMatchInit},
    {.mName = "tracks", .mInit = TrackInit},
    {.mName = "display", .mInit = RegisterHudClasses},
    {.mName = "world",
     .mInit =
         [] {
             WorldInit();
             TheWiiRnd->SetWorldPreparation(&WorldCrowd::GenerateImposters);
             WiiPostProc::SetWorldSource([]() -> ObjectDir* { return TheWorld; });
         },
     .mTerminate = WorldTerminate},
    {.mName = "stage", .mInit = StageInit, .mTerminate = StageTerminate},
    {.mName = "game", .mInit = GameInit, .mTerminate = GameTerminate},
    {.mName = "network", .mInit = LinkInit, .mPoll = [] { TheNet.Poll(); }, .mTerminate = LinkTerminate},
    {.mName = "online service", .mInit = OnlineInit, .mPoll = OnlinePoll, .mTerminate = OnlineTerminate},
    {.mName = "profile and songs",
     .mInit = SongSelectInit,
     .mPoll = SongSelectPoll,
     .mTerminate = SongSelectTerminate},
    {.mName = "interface", .mInit = StartInterface, .mPoll = [] { sUI->Poll(); }, .mTerminate = EndInterface},
    {.mName = "tasks", .mPoll = [] { TheTaskMgr.Poll(); }},
};

static void DrawFrame() {
    if (ThePlatformMgr.IsSystemScreenShown()) return ThePlatformMgr.Draw();
    TheRnd->BeginDrawing();
    if (sUI) sUI->Draw();
    ThePlatformMgr.Draw();
    TheRnd->EndDrawing();
}

App StartFalwen(int argc, char** argv, const char* before) {
    const auto end = std::find_if(std::begin(kParts), std::end(kParts), [before](const AppPart& part) {
        return before && !std::strcmp(part.mName, before);
    });
    return App(argc, argv, {std::begin(kParts), end}, DrawFrame, AdvanceSplash);
}
