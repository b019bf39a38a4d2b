#pragma once
// The project's own songs, for the tests that hold for each of them.

#include "tools/song/Arrangement.h"

#include <algorithm>
#include <filesystem>

namespace song {

inline Score ReadSong(const std::string& name) {
    return ReadScore(std::string(FALWEN_SOURCE_DIR) + "/data/songs/" + name + "/song.txt");
}

inline bool Has(const Arrangement& song, const std::string& part) {
    if (part == "vocals") return song.voices.contains("lead");
    return part == "drums" ? !song.drums.empty() : song.parts.contains(part);
}

// All of them, or those with something to play for each of the parts, without the lessons.
inline std::vector<std::string> SongNames(const std::vector<std::string>& parts = {}) {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(FALWEN_SOURCE_DIR "/data/songs")) {
        if (!entry.is_directory()) continue;
        const std::string name = entry.path().filename();
        const Score score = ReadSong(name);
        const Arrangement song = Arrange(score);
        if (parts.empty() || (score.Header("private").empty() &&
                              std::all_of(parts.begin(), parts.end(),
                                          [&](const std::string& part) { return Has(song, part); })))
            names.push_back(name);
    }
    return names;
}

} // namespace song
