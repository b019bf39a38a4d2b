#include "tools/song/Text.h"

#include <clocale>
#include <cwctype>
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
    const std::string beside = fileName + ".new";
    std::ofstream file(beside, std::ios::binary);
    file.write(text.data(), std::streamsize(text.size()));
    file.close();
    std::error_code error;
    if (file) std::filesystem::rename(beside, fileName, error);
    if (!file || error) throw ScoreError("cannot write " + fileName);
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

double ParseNumber(const std::string& text) {
    size_t used = 0;
    try {
        const double value = std::stod(text, &used);
        if (used == text.size()) return value;
    } catch (const std::logic_error&) {
    }
    throw std::invalid_argument("\"" + text + "\" is no number");
}

namespace {

std::u32string Decode(std::string_view utf8) {
    std::u32string text;
    for (const char byte : utf8) {
        const auto bits = static_cast<unsigned char>(byte);
        if (bits < 0x80)
            text += char32_t(bits);
        else if (bits >= 0xC0)
            text += char32_t(bits & (bits < 0xE0 ? 0x1F : bits < 0xF0 ? 0x0F : 0x07));
        else if (!text.empty())
            text.back() = text.back() << 6 | (bits & 0x3F);
    }
    return text;
}

void Encode(char32_t c, std::string& utf8) {
    if (c < 0x80) {
        utf8 += char(c);
        return;
    }
    const int more = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    utf8 += char((0xFF00 >> (more + 1) & 0xFF) | c >> 6 * more);
    for (int i = more - 1; i >= 0; --i) utf8 += char(0x80 | (c >> 6 * i & 0x3F));
}

} // namespace

std::string Letters(std::string_view utf8) {
    static const locale_t kLocale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    constexpr char32_t kCurledApostrophe = 0x2019;
    std::string letters;
    for (const char32_t c : Decode(utf8)) {
        if (c == U'\'' || c == kCurledApostrophe)
            letters += '\'';
        else if (iswalpha_l(wint_t(c), kLocale))
            Encode(char32_t(towlower_l(wint_t(c), kLocale)), letters);
    }
    return letters;
}

std::string Quoted(std::string_view text) {
    std::string quoted = "\"";
    for (const char c : text) quoted += c == '"' ? std::string("\\q") : std::string(1, c);
    return quoted + '"';
}

} // namespace song
