#pragma once
// Text: whole files of it, its words, and strings as the game's scripts write them.

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace song {

// A text that makes no sense, or a file that cannot be read or written.
struct ScoreError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

std::string ReadTextFile(const std::string& fileName);
// Makes the folders that are missing. A file that is there stays until the new one is whole.
void WriteFile(const std::string& fileName, std::string_view text);
void WriteFile(const std::string& fileName, const std::vector<uint8_t>& bytes);

std::vector<std::string> Words(std::string_view text);
double ParseNumber(const std::string& text); // throws std::invalid_argument

// What a word is looked up as: its letters, of whatever alphabet, small, and its apostrophes.
std::string Letters(std::string_view utf8);

// The keys of a table, for a complaint that lists what there is.
template <class Table> std::string KeysOf(const Table& table) {
    std::string keys;
    for (const auto& [key, value] : table) keys += (keys.empty() ? "" : " ") + std::string(key);
    return keys;
}

std::string Quoted(std::string_view text);

} // namespace song
