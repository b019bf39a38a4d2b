// falwen_disc WORKSHOP DISC CHECKSUMS SOURCES...: builds what changed in the source folders, packs the disc,
// and writes the table of checksums that the program is linked with.
#include "tools/disc/Disc.h"

#include "char/Char.h"
#include "core/Collision.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/Loader.h"
#include "core/Locale.h"
#include "core/Trig.h"
#include "hud/Hud.h"
#include "meta/shell/RovuInit.h"
#include "meta/story/TitleManager.h"
#include "render/Rnd.h"
#include "stage/Stage.h"
#include "system/Archive.h"
#include "tools/disc/Workshop.h"
#include "track/Track.h"
#include "ui/UI.h"
#include "world/World.h"

#include <tomcrypt.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <vector>

namespace fs = std::filesystem;

namespace {

bool sFailed = false; // outside the builds

std::string ReadWhole(const fs::path& path) {
    std::error_code missing;
    const auto size = fs::file_size(path, missing);
    std::string bytes(missing ? 0 : size, '\0');
    std::ifstream(path, std::ios::binary).read(bytes.data(), std::ssize(bytes));
    return bytes;
}

// Not what is for other tools and for people, and not what belongs to packs.
bool IsForDisc(const std::string& path) {
    return !path.ends_with(".txt") && !path.ends_with(".md") && !path.starts_with("packs/");
}

bool Pack(const Workshop::Files& files, const fs::path& disc) {
    fs::create_directories(disc / "gen");
    ArchiveWriter archive(disc.c_str(), "gen/main_wii");
    for (const auto& [path, file] : files) {
        if (!IsForDisc(path)) continue;
        const std::string bytes = ReadWhole(file);
        archive.Add(path.c_str(), bytes.data(), static_cast<int>(bytes.size()));
    }
    return archive.Finish();
}

// The compiled scripts and the charts are what a changed disc could do most harm with.
void WriteChecksums(const Workshop::Files& files, const fs::path& table) {
    std::ostringstream text;
    text << "#include \"core/StreamChecksum.h\"\n\nextern const FileChecksum kFileChecksums[] = {\n";
    int count = 0;
    for (const auto& [path, file] : files) {
        if (!IsForDisc(path) || (!path.ends_with(".dtb") && !path.ends_with(".mid"))) continue;
        const std::string bytes = ReadWhole(file);
        unsigned char digest[20];
        hash_state state;
        sha1_init(&state);
        sha1_process(&state, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
        sha1_done(&state, digest);
        text << "    {\"" << path << "\", {";
        for (const int byte : digest) text << byte << ',';
        text << "}},\n";
        ++count;
    }
    text << "};\nextern const int kNumFileChecksums = " << count << ";\n";
    if (ReadWhole(table) == text.str()) return; // so that nothing is linked again
    fs::create_directories(table.parent_path());
    std::ofstream(table) << text.str();
}

// What compiling scripts needs.
void StartScripts() {
    Symbol::PreInit(640000, 80000);
    Symbol::Init();
    DataInit();
    TheLoadMgr.Init();
    TheDebug.AddFailCallback([](const char*) { sFailed = true; });
}

// What making objects needs: the configuration knows their types.
void StartObjects() {
    for (const char* file : {"config/falwen.dta", "config/falwen_preinit.dta"}) {
        DataArray* const config = DataReadFile(file);
        if (!config) continue;
        if (SystemConfig())
            DataMergeTags(SystemConfig(), config);
        else
            SetSystemConfig(config);
        config->Release();
    }
    TheLocale.Init(); // a text that nobody wrote is a slip
    TrigTableInit();
    ObjectDir::Init();
    CollisionInit();
    static Rnd renderer; // draws nothing
    renderer.PreInit();
    UIManager::RegisterClasses();
    TrackInit();
    RegisterHudClasses();
    CharRegister();
    RovuInit();
    WorldInit();
    StageInit();
    TheTitleManager.Init();
}

} // namespace

int main(int argc, char** argv) {
    if (argc < 5) {
        std::fprintf(stderr, "usage: %s WORKSHOP DISC CHECKSUMS SOURCES...\n", argv[0]);
        return EXIT_FAILURE;
    }
    Workshop workshop(argv[1], {argv + 4, argv + argc}, "/proc/self/exe");
    StartScripts();
    if (!workshop.Build({kScriptBuilder})) return EXIT_FAILURE;
    StartObjects();
    AddSceneWords();
    if (sFailed) return EXIT_FAILURE;
    if (!workshop.Build({kPaintBuilder, kSketchBuilder})) return EXIT_FAILURE;
    if (!workshop.Build({kFilmBuilder, kSceneBuilder})) return EXIT_FAILURE;
    if (!Pack(workshop.Results(), argv[2])) return EXIT_FAILURE;
    WriteChecksums(workshop.Results(), argv[3]);
    return EXIT_SUCCESS;
}
