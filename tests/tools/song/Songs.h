#pragma once
// The project's own songs, for the tests that hold for each of them.

#include "tools/song/Arrangement.h"

#include <algorithm>
#include <filesystem>

namespace song {

inline Score ReadSong(const std::string& name) {
    return ReadScore(std::string(FALWEN_SOURCE_DIR) + "/data/songs/" + name + "/song.txt");
}

// All of them, or those with something to play for each of the parts. Lessons have no rank.
inline std::vector<std::string> SongNames(const std::vector<std::string>& parts = {}) {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(FALWEN_SOURCE_DIR "/data/songs")) {
        if (!entry.is_directory()) continue;
        const std::string name = entry.path().filename();
        const std::vector<std::string> ranks = Words(ReadSong(name).Header("rank"));
        if (std::all_of(parts.begin(), parts.end(), [&](const std::string& part) {
                return std::find(ranks.begin(), ranks.end(), part) != ranks.end();
            }))
            names.push_back(name);
    }
    return names;
}

} // namespace song
