#pragma once
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

// All of a file on the host; nothing when it is not there.
inline std::string ReadFile(const std::filesystem::path& path) {
    std::ostringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return std::move(bytes).str();
}
