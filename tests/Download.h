#pragma once
// Downloaded packs in the storage, whose one song is a song of the disc by another name.

#include "platform/NAND.h"
#include "tests/Files.h"

// Answers the folder of the pack. Its song's name ends in "light".
inline std::filesystem::path Download(const std::string& name, int number) {
    namespace fs = std::filesystem;
    const fs::path pack = NANDFolder() + "/content/" + name;
    const fs::path made = FALWEN_MADE_DIR "/songs/lanterns";
    fs::create_directories(pack / "songs");
    fs::copy(made, pack / "songs/lanterns", fs::copy_options::recursive);
    std::string text = ReadFile(made / "lanterns.dta");
    text.replace(text.find("lanterns"), 8, name + "light");
    text.replace(text.find("1002"), 4, std::to_string(number));
    std::ofstream(pack / "songs.dta") << text;
    return pack;
}

inline std::filesystem::path DownloadMoonlight() { return Download("moon", 20002); }

// The pack that the project makes itself: it has a show of its own.
inline void DownloadAttic() {
    namespace fs = std::filesystem;
    const fs::path content = NANDFolder() + "/content";
    fs::create_directories(content);
    fs::copy(FALWEN_BINARY_DIR "/packs/attic", content / "attic", fs::copy_options::recursive);
}
