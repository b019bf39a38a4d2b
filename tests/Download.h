#pragma once
// A downloaded pack "moon" in the storage, whose one song "moonlight" is a song of the disc by another name.

#include "platform/NAND.h"

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

// Answers the pack's folder.
inline std::filesystem::path DownloadMoonlight() {
    namespace fs = std::filesystem;
    const fs::path pack = NANDFolder() + "/content/moon";
    const fs::path made = FALWEN_MADE_DIR "/songs/lanterns";
    fs::create_directories(pack / "songs");
    fs::copy(made, pack / "songs/lanterns", fs::copy_options::recursive);
    std::stringstream entry;
    entry << std::ifstream(made / "lanterns.dta").rdbuf();
    std::string text = entry.str();
    text.replace(text.find("lanterns"), 8, "moonlight").replace(text.find("1002"), 4, "9002");
    std::ofstream(pack / "songs.dta") << text;
    return pack;
}
