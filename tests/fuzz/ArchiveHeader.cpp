// The disc's header, with the files it leads to.
#include "system/Archive.h"
#include "tests/fuzz/driver/Driver.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>

static const std::string kFolder = std::filesystem::temp_directory_path() / "falwen_fuzz_disc";

std::vector<std::string> FuzzSeeds() {
    std::filesystem::create_directories(kFolder + "/gen");
    setenv("FALWEN_DISC", kFolder.c_str(), 1);
    ArchiveWriter writer(kFolder.c_str(), "gen/main");
    for (const char* path : {"a", "b/c", "b/d.txt"}) writer.Add(path, "bytes", 5);
    writer.Finish();
    std::ostringstream header;
    header << std::ifstream(kFolder + "/gen/main.hdr", std::ios::binary).rdbuf();
    return {header.str()};
}

void FuzzRead(const std::string& input) {
    std::ofstream(kFolder + "/gen/main.hdr", std::ios::binary) << input;
    Archive archive("gen/main");
    for (const ArchiveEntry& entry : archive.Entries()) {
        const std::unique_ptr<File> file(archive.Open(entry.mPath.c_str(), File::kRead));
        char bytes[100];
        if (file) file->Read(bytes, sizeof(bytes));
    }
}
