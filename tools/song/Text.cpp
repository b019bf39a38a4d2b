#include "tools/song/Text.h"

#include <filesystem>
#include <fstream>
#include <sstream>

namespace song {

std::string ReadTextFile(const std::string& fileName) {
    std::ifstream file(fileName, std::ios::binary);
    if (!file) throw ScoreError("cannot read " + fileName);
    std::ostringstream text;
    text << file.rdbuf();
    return text.str();
}

void WriteFile(const std::string& fileName, std::string_view text) {
    const std::filesystem::path folder = std::filesystem::path(fileName).parent_path();
    if (!folder.empty()) std::filesystem::create_directories(folder);
    std::ofstream file(fileName, std::ios::binary);
    file.write(text.data(), std::streamsize(text.size()));
    file.close();
    if (!file) throw ScoreError("cannot write " + fileName);
}

void WriteFile(const std::string& fileName, const std::vector<uint8_t>& bytes) {
    WriteFile(fileName, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

std::vector<std::string> Words(std::string_view text) {
    std::istringstream stream{std::string(text)};
    std::vector<std::string> words;
    for (std::string word; stream >> word;) words.push_back(word);
    return words;
}

std::string Quoted(std::string_view text) {
    std::string quoted = "\"";
    for (const char c : text) quoted += c == '"' ? std::string("\\q") : std::string(1, c);
    return quoted + '"';
}

} // namespace song
