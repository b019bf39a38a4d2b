#include "system/System.h"

#include "core/BSPTree.h"
#include "core/Collision.h"
#include "core/Config.h"
#include "core/Contains.h"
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
#include "core/StreamChecksum.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "platform/DVD.h"
#include "platform/NAND.h"
#include "platform/SC.h"
#include "system/Archive.h"
#include "system/Cheats.h"
#include "system/FileCache.h"
#include "system/Joypad.h"
#include "system/Keyboard.h"
#include "system/Options.h"
#include "system/PlatformMgr.h"
#include "system/ThreadCall.h"
#include "system/VirtualKeyboard.h"

namespace {

// Symbols take a few bytes each; the table is sized for a whole run.
constexpr int kSymbolBytes = 640000;
constexpr int kSymbolSlots = 80000;
constexpr const char* kTokensOnly = "pse"; // a language that shows the texts' own names

// Both for the whole run.
FileSource* sDisc = nullptr;
FileSource* sWritten = nullptr;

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

void ReportDiscError(DiscError error, const char* file) {
    ThePlatformMgr.GetDiscErrorMgr().SetError(error, file);
}

// The disc is one archive. While the game is made its files may also lie in the folder as they are, and
// change without the program knowing their checksums.
void MountDisc(const char* firstConfig) {
    const String name(MakeString("gen/main_%s", PlatformSymbol(ConsolePlatform())));
    if (!OptionBool("force_cd", false)) {
        auto archive = std::make_unique<Archive>(name.c_str());
        if (archive->Found()) {
            const std::string damaged = archive->FindDamage();
            if (!damaged.empty()) ReportDiscError(kDiscErrorRead, damaged.c_str());
            archive->SetDamageCallback([](const char* file) { ReportDiscError(kDiscErrorRead, file); });
            SetChecksumErrorCallback([](const char* file) { ReportDiscError(kDiscErrorChecksum, file); });
            sDisc = archive.release();
            return;
        }
    }
    SetFileChecksumData(nullptr, 0);
    sDisc = new HostFolder(DVDFolder().c_str(), false);
    bool compiled;
    if (FileGetStat(CachedDataFile(firstConfig, compiled), nullptr) != 0)
        ReportDiscError(kDiscErrorMissing, "");
}

// What the configuration has so far stays wherever the file says nothing else.
void MergeConfig(const char* file) {
    DataArray* const config = DataReadFile(file);
    if (!config) return ReportDiscError(kDiscErrorRead, file);
    DataMergeTags(config, SystemConfig());
    if (SystemConfig()) DataReplaceTags(config, SystemConfig()); // for whoever holds one of its arrays
    SetSystemConfig(config);
    config->Release();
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
    const Symbol asked(OptionStr("language", chosen.Str()));
    const bool known = languages && Contains(*languages, DataNode(asked));
    if (!known && asked != chosen && asked != kTokensOnly) {
        String names;
        for (int i = 1; languages && i < languages->Size(); ++i)
            names << (i > 1 ? ", " : "") << languages->Sym(i);
        QuitOverOption("language", asked.Str(), names.c_str());
    }
    SetSystemLanguage(asked);
}

void SeedFromTheClock() {
    DateTime now;
    GetDateAndTime(now);
    SeedRand(now.ToCode());
}

} // namespace

void SystemPreInit(int argc, char** argv, const char* config) {
    OSInit();
    TheSystemArgs.assign(argv, argv + argc);
    Symbol::PreInit(kSymbolBytes, kSymbolSlots);
    sWritten = new WriteFolder((NANDFolder() + "/written").c_str()); // the oldest source is asked last
    MountDisc(config);
    ApplySystemOptions();
    SeedFromTheClock();
    Symbol::Init();
    DataInit();
    DefineMacro("YR_WII");
    DefineMacro("_SHIP");
    for (const char* name; *(name = OptionStr("define", ""));) DefineMacro(name);
    MergeConfig(config);
    ChooseLanguage();
    MemInit();
    TheLoadMgr.Init();
    JoypadInit();
    KeyboardInit();
}

void SystemInit(const char* config) {
    if (const char* const other = OptionStr("config", nullptr)) {
        MergeConfig(other);
        if (!SystemConfig("math"))
            QuitOverOption("config", other, MakeString("a whole configuration, like %s", config));
    } else {
        MergeConfig(config);
    }
    DataVariable("syscfg") = DataNode(SystemConfig(), kDataArray);
    ObjectDir::Init();
    TheTaskMgr.Init();
    ThreadCallInit();
    TrigTableInit();
    GeoInit();
    CollisionInit();
    TheLocale.Terminate();
    if (SystemLanguage() != kTokensOnly) TheLocale.Init();
    CheatsInit();
    ThePlatformMgr.Init();
    TheVirtualKeyboard.Init();
}

void SystemPoll() {
    TheDebug.Poll();
    if (!ThePlatformMgr.IsSystemScreenShown()) JoypadPoll();
    if (!TheVirtualKeyboard.IsShown()) KeyboardPoll();
    ThreadCallPoll();
    FileCache::PollAll();
    TheLoadMgr.Poll();
    ThePlatformMgr.Poll();
    TheVirtualKeyboard.Poll();
}

void SystemTerminate() {
    TheVirtualKeyboard.Terminate();
    ThreadCallTerminate();
    TheLocale.Terminate();
    TrigTableTerminate();
    DataTerminate();
}
