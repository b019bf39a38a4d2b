#include "system/System.h"

#include "core/BSPTree.h"
#include "core/Collision.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/DateTime.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/FileUtil.h"
#include "core/HostFolder.h"
#include "core/Loader.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"
#include "core/MemTrack.h"
#include "core/Platform.h"
#include "core/Rand.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "platform/DVD.h"
#include "platform/SC.h"
#include "system/Archive.h"
#include "system/Cheats.h"
#include "system/FileCache.h"
#include "system/Joypad.h"
#include "system/Keyboard.h"
#include "system/PlatformMgr.h"
#include "system/ThreadCall.h"

namespace {

// Symbols take a few bytes each; the table is sized for a whole run.
constexpr int kSymbolBytes = 640000;
constexpr int kSymbolSlots = 80000;

Archive* sArchive = nullptr;
HostFolder* sLooseFiles = nullptr;

const char* LanguageName(SCLanguage language) {
    switch (language) {
    case SCLanguage::Japanese:
        return "jpn";
    case SCLanguage::German:
        return "deu";
    case SCLanguage::French:
        return "fre";
    case SCLanguage::Spanish:
        return "esl";
    case SCLanguage::Italian:
        return "ita";
    case SCLanguage::English:
        break;
    }
    return "eng";
}

// The disc is one archive; while the game is made, or with "force_cd", its files may also lie in the folder
// as they are.
bool MountDisc() {
    const String name(MakeString("gen/main_%s", PlatformSymbol(ConsolePlatform())));
    const bool loose = OptionBool("force_cd", false);
    if (!loose) sArchive = new Archive(name.c_str());
    if (sArchive && sArchive->Valid()) return true;
    if (!sArchive || !sArchive->Found()) {
        sLooseFiles = new HostFolder(DVDFolder().c_str(), false);
        FileStat stat;
        if (FileGetStat("config/gen/falwen_preinit.dtb", &stat) == 0) return true;
        OSReport("There is no game disc in %s.\n", DVDFolder().c_str());
    } else {
        OSReport("The game disc in %s is damaged.\n", DVDFolder().c_str());
    }
    return false;
}

void DefineMacro(const char* name) { DataSetMacro(name, DataArrayPtr(new DataArray(0))); }

// The configuration tells which languages there are, and may name one to use.
void ChooseLanguage() {
    const Symbol wanted(LanguageName(SCGetLanguage()));
    const DataArray* const languages = SystemConfig("system", "language");
    Symbol chosen("eng");
    for (int i = 1; languages && i < languages->Size(); ++i) {
        if (languages->Sym(i) == wanted) chosen = wanted;
    }
    SetSystemLanguage(OptionStr("language", chosen.Str()));
}

void SeedFromTheClock() {
    DateTime now;
    GetDateAndTime(now);
    SeedRand(now.ToCode());
}

} // namespace

bool SystemPreInit(int argc, char** argv, const char* config) {
    OSInit();
    TheSystemArgs.assign(argv, argv + argc);
    Symbol::PreInit(kSymbolBytes, kSymbolSlots);
    if (!MountDisc()) return false;
    SeedFromTheClock();
    Symbol::Init();
    DataInit();
    DefineMacro("YR_WII");
    DefineMacro("_SHIP");
    for (const char* name; *(name = OptionStr("define", ""));) DefineMacro(name);

    DataArray* const first = DataReadFile(config, true);
    if (!first) {
        OSReport("The game disc in %s has no %s.\n", DVDFolder().c_str(), config);
        return false;
    }
    SetSystemConfig(first);
    first->Release();
    ChooseLanguage();
    MemInit();
    TheLoadMgr.Init();
    JoypadInit();
    KeyboardInit();
    ThreadCallInit();
    return true;
}

void SystemInit(const char* config) {
    if (DataArray* const main = DataReadFile(OptionStr("config", config), true)) {
        DataMergeTags(main, SystemConfig());
        SetSystemConfig(main);
        main->Release();
    }
    DataVariable("syscfg") = DataNode(SystemConfig(), kDataArray);
    ObjectDir::Init();
    TheTaskMgr.Init();
    TrigTableInit();
    GeoInit();
    CollisionInit();
    TheLocale.Terminate();
    TheLocale.Init();
    CheatsInit();
    ThePlatformMgr.Init();
}

void SystemPoll() {
    TheDebug.Poll();
    if (!ThePlatformMgr.IsHomeMenuShown()) JoypadPoll();
    KeyboardPoll();
    ThreadCallPoll();
    FileCache::PollAll();
    TheLoadMgr.Poll();
    ThePlatformMgr.Poll();
}

void SystemTerminate() {
    ThreadCallTerminate();
    TheLocale.Terminate();
    DataTerminate();
}
