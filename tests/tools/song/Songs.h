// The project's own songs, for the tests that hold for each of them.
#pragma once

#include "tools/song/Arrangement.h"

#include <filesystem>

namespace song {

inline std::vector<std::string> SongNames() {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(FALWEN_SOURCE_DIR "/data/songs"))
        if (entry.is_directory()) names.push_back(entry.path().filename());
    return names;
}

inline Score ReadSong(const std::string& name) {
    return ReadScore(std::string(FALWEN_SOURCE_DIR) + "/data/songs/" + name + "/song.txt");
}

} // namespace song
