#include "core/FileUtil.h"

#include "core/Config.h"
#include "core/Contains.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace {

bool IsSlash(char c) { return c == '/' || c == '\\'; }

// "disc:" in "disc:/songs"; empty where a slash comes before any colon.
std::string_view Drive(std::string_view path) {
    const size_t end = path.find_first_of(":/\\");
    return end != path.npos && path[end] == ':' ? path.substr(0, end + 1) : std::string_view();
}

bool IsAbsolute(std::string_view path) {
    path.remove_prefix(Drive(path).size());
    return path.empty() || IsSlash(path[0]);
}

using Folders = std::vector<std::string_view>;

// The path's components without "." and without any ".." that leaves one of them.
Folders Components(std::string_view path) {
    Folders folders;
    while (!path.empty()) {
        const std::string_view name = path.substr(0, path.find_first_of("/\\"));
        path.remove_prefix(std::min(path.size(), name.size() + 1));
        if (name.empty() || name == ".") continue;
        if (name == ".." && !folders.empty() && folders.back() != "..") {
            folders.pop_back();
        } else {
            folders.push_back(name);
        }
    }
    return folders;
}

std::string Join(std::string start, const Folders& folders) {
    const size_t bare = start.size();
    for (std::string_view folder : folders) {
        if (start.size() > bare) start += '/';
        start += folder;
    }
    return start;
}

std::string MakePath(std::string_view root, std::string_view path) {
    std::string whole(path);
    std::string_view drive = Drive(path);
    if (drive.empty()) drive = Drive(root);
    if (!IsAbsolute(path) && !root.empty()) whole = std::string(root) + "/" + whole;

    const std::string_view rest = std::string_view(whole).substr(Drive(whole).size());
    const bool fromTop = !rest.empty() && IsSlash(rest[0]);
    const std::string made = Join(std::string(drive) + (fromTop ? "/" : ""), Components(rest));
    return made.empty() ? "." : made;
}

const char* Keep(std::string path) {
    static thread_local std::string sPaths[16];
    static thread_local unsigned sNext;
    std::string& kept = sPaths[sNext++ % std::size(sPaths)];
    kept = std::move(path);
    return kept.c_str();
}

// Where the last component starts.
size_t NameStart(std::string_view path) {
    const size_t slash = path.find_last_of("/\\");
    return slash == path.npos ? 0 : slash + 1;
}

char Lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c; }

} // namespace

const char* FileRoot() { return "."; }
const char* FileExecRoot() { return "."; }
const char* FileSystemRoot() { return "."; }

const char* FileGetPath(const char* path) {
    const std::string_view whole = path ? path : "";
    const size_t name = NameStart(whole);
    if (name == 0) return ".";
    const bool keepSlash = name == 1 || whole[name - 2] == ':';
    return Keep(std::string(whole.substr(0, keepSlash ? name : name - 1)));
}

const char* FileGetName(const char* path) { return path + NameStart(path); }

const char* FileGetBase(const char* path) {
    const std::string_view name = FileGetName(path);
    return Keep(std::string(name.substr(0, name.rfind('.'))));
}

const char* FileGetExt(const char* path) {
    const char* name = FileGetName(path);
    const char* dot = std::strrchr(name, '.');
    return dot ? dot + 1 : name + std::strlen(name);
}

const char* FileMakePath(const char* root, const char* path) { return Keep(MakePath(root, path)); }

const char* FileRelativePath(const char* root, const char* path) {
    if (!*path) return path;
    const std::string wholeRoot = MakePath("", root), wholePath = MakePath("", path);
    if (IsAbsolute(wholeRoot) != IsAbsolute(wholePath) || Drive(wholeRoot) != Drive(wholePath)) return path;

    const Folders from = Components(wholeRoot), to = Components(wholePath);
    const auto [left, right] = std::mismatch(from.begin(), from.end(), to.begin(), to.end());
    // Nobody knows the name of a folder that the root only reaches by "..".
    if (left != from.end() && *left == "..") return path;
    Folders steps(from.end() - left, "..");
    steps.insert(steps.end(), right, to.end());
    return steps.empty() ? "." : Keep(Join("", steps));
}

const char* FileLocalize(const char* path, char* buffer) {
    static const std::string_view kLanguages[] = {"eng", "fre", "deu", "ita", "esl", "jpn"};
    const std::string_view language = SystemLanguage().Str();
    std::string localized = path;
    for (size_t start = 0, end;
         !language.empty() && (end = localized.find_first_of("/\\", start)) != localized.npos;
         start = end + 1) {
        const std::string_view folder = std::string_view(localized).substr(start, end - start);
        if (!Contains(kLanguages, folder)) continue;
        localized.replace(start, end - start, language);
        break;
    }
    return buffer ? std::strcpy(buffer, localized.c_str()) : Keep(std::move(localized));
}

void FileNormalizePath(char* path) {
    for (; *path; ++path) *path = *path == '\\' ? '/' : Lower(*path);
}

bool FileMatch(const char* name, const char* pattern) {
    // Where the last "*" stands, and where in the name it may end next.
    const char *star = nullptr, *retry = nullptr;
    while (*name) {
        if (*pattern == '*') {
            star = ++pattern;
            retry = name;
        } else if (*pattern == '?' || Lower(*pattern) == Lower(*name)) {
            ++pattern;
            ++name;
        } else if (star) {
            pattern = star;
            name = ++retry;
        } else {
            return false;
        }
    }
    return !pattern[std::strspn(pattern, "*")];
}

bool FileIsDownloaded(const char* path) {
    while (std::strncmp(path, "./", 2) == 0) path += 2;
    const std::string_view top(path, std::strcspn(path, "/\\"));
    return top == "dlc" || top == "nand";
}

bool FileIsInside(const char* folder, const char* path) {
    const std::size_t length = std::strlen(folder);
    return std::strncmp(folder, path, length) == 0 && path[length] == '/';
}
