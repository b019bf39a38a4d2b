// falwen_disc STAGE DISC CHECKSUMS SOURCES...: builds what changed in the source folders into the stage,
// packs the stage into the disc, and writes the table of checksums that the program is linked with.
#include "tools/disc/Disc.h"

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/FileUtil.h"
#include "core/HostFolder.h"
#include "core/Loader.h"
#include "core/Locale.h"
#include "core/Trig.h"
#include "hud/Hud.h"
#include "render/Rnd.h"
#include "system/Archive.h"
#include "track/Track.h"
#include "ui/UI.h"

#include <tomcrypt.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <set>
#include <sstream>
#include <vector>

namespace fs = std::filesystem;

namespace {

std::map<std::string, DiscBuilder>& Builders() {
    static std::map<std::string, DiscBuilder> builders;
    return builders;
}

int sFailures = 0;

std::string ReadWhole(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    std::ostringstream bytes;
    bytes << file.rdbuf();
    return bytes.str();
}

// Every file below the folder, as paths inside it, in order.
std::set<std::string> FilesBelow(const fs::path& folder) {
    std::set<std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        if (entry.is_regular_file()) files.insert(fs::relative(entry.path(), folder).generic_string());
    }
    return files;
}

bool Build(const fs::path& folder, const std::string& path, const fs::path& stage) {
    const auto builder = Builders().find(FileGetExt(path.c_str()));
    if (builder != Builders().end()) {
        if (builder->second(path)) return true;
        std::fprintf(stderr, "%s: not built\n", path.c_str());
        return false;
    }
    fs::create_directories((stage / path).parent_path());
    return fs::copy_file(folder / path, stage / path, fs::copy_options::overwrite_existing);
}

bool Pack(const fs::path& stage, const fs::path& disc) {
    fs::create_directories(disc / "gen");
    ArchiveWriter archive(disc.c_str(), "gen/main_wii");
    for (const std::string& path : FilesBelow(stage)) {
        const std::string bytes = ReadWhole(stage / path);
        archive.Add(path.c_str(), bytes.data(), static_cast<int>(bytes.size()));
    }
    return archive.Finish();
}

// The compiled scripts are what a changed disc could do most harm with.
void WriteChecksums(const fs::path& stage, const fs::path& table) {
    std::ostringstream text;
    text << "#include \"core/StreamChecksum.h\"\n\nextern const FileChecksum kFileChecksums[] = {\n";
    int count = 0;
    for (const std::string& path : FilesBelow(stage)) {
        if (!path.ends_with(".dtb")) continue;
        const std::string bytes = ReadWhole(stage / path);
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

} // namespace

void AddDiscBuilder(const char* extension, DiscBuilder builder) {
    Builders()[extension] = std::move(builder);
}

std::string BuiltPath(const std::string& source, const char* extension) {
    return std::string(FileGetPath(source.c_str())) + "/gen/" + FileGetBase(source.c_str()) + '.' + extension;
}

// What compiling scripts needs.
static void StartScripts() {
    Symbol::PreInit(640000, 80000);
    Symbol::Init();
    DataInit();
    TheLoadMgr.Init();
    TheDebug.AddFailCallback([](const char* text) {
        std::fprintf(stderr, "%s\n", text);
        ++sFailures;
    });
}

// What making objects needs: the configuration knows their types.
static void StartObjects() {
    for (const char* file : {"config/falwen.dta", "config/falwen_preinit.dta"}) {
        DataArray* const config = DataReadFile(file, true);
        if (!config) continue;
        if (SystemConfig())
            DataMergeTags(SystemConfig(), config);
        else
            SetSystemConfig(config);
        config->Release();
    }
    TrigTableInit();
    ObjectDir::Init();
    static Rnd renderer; // draws nothing
    renderer.PreInit();
    UIManager::RegisterClasses();
    TrackInit();
    RegisterHudClasses();
}

// Builds the sources of one kind: scripts, or everything else.
static void BuildSources(const fs::path& folder, bool scripts, const fs::path& stage) {
    for (const std::string& path : FilesBelow(folder)) {
        if (path.ends_with(".dta") == scripts && !Build(folder, path, stage)) ++sFailures;
    }
}

int main(int argc, char** argv) {
    if (argc < 5) {
        std::fprintf(stderr, "usage: %s STAGE DISC CHECKSUMS SOURCES...\n", argv[0]);
        return EXIT_FAILURE;
    }
    const fs::path stage = argv[1];
    fs::remove_all(stage);
    fs::create_directories(stage);
    HostFolder output(stage.c_str(), true);
    std::vector<std::unique_ptr<HostFolder>> sources; // all at once: scenes use what other tools have made
    for (int i = 4; i < argc; ++i) sources.push_back(std::make_unique<HostFolder>(argv[i], false));

    // Other tools have made of these what the game reads.
    for (const char* text : {"txt", "md"}) AddDiscBuilder(text, [](const std::string&) { return true; });
    StartScripts();
    AddScriptBuilder();
    for (int i = 4; i < argc; ++i) BuildSources(argv[i], true, stage);
    StartObjects();
    AddSceneBuilder();
    AddSoundBanks();
    AddFonts();
    AddShapes();
    AddPictures();
    AddIcons();
    AddLines();
    AddSolids();
    AddKeyframes();
    for (int i = 4; i < argc; ++i) BuildSources(argv[i], false, stage);

    if (sFailures == 0 && !Pack(stage, argv[2])) ++sFailures;
    if (sFailures == 0) WriteChecksums(stage, argv[3]);
    return sFailures == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
