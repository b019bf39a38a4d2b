#include "core/File.h"

#include "core/FileUtil.h"

#include <algorithm>
#include <string>
#include <vector>

static std::vector<FileSource*>& Sources() {
    static auto* sources = new std::vector<FileSource*>;
    return *sources;
}

// The path as sources know it; empty when it leads out of the tree.
static std::string TreePath(const char* path) {
    if (!path || !*path) return "";
    std::string tree = FileMakePath("", path);
    const bool outside =
        tree[0] == '/' || tree.find(':') != tree.npos || tree == ".." || tree.starts_with("../");
    return outside ? "" : tree;
}

bool File::ReadDone(int& bytes) {
    bytes = mAsyncBytes;
    return true;
}

void FileAddSource(FileSource* source) { Sources().insert(Sources().begin(), source); }

void FileRemoveSource(FileSource* source) { std::erase(Sources(), source); }

File* NewFile(const char* path, int flags) {
    const std::string tree = TreePath(path);
    if (tree.empty()) return nullptr;
    for (FileSource* source : Sources()) {
        if (File* file = source->Open(tree.c_str(), flags)) return file;
    }
    return nullptr;
}

int FileGetStat(const char* path, FileStat* stat) {
    const std::string tree = TreePath(path);
    FileStat found;
    const auto hasFile = [&](FileSource* source) { return source->Stat(tree.c_str(), found); };
    if (tree.empty() || std::none_of(Sources().begin(), Sources().end(), hasFile)) return -1;
    if (stat) *stat = found;
    return 0;
}

void FileRecursePattern(const char* pattern, const FileSource::Visitor& callback, bool recurse) {
    const std::string folder = TreePath(FileGetPath(pattern));
    const std::string files = FileGetName(pattern);
    if (folder.empty()) return;
    for (FileSource* source : Sources()) {
        source->List(folder.c_str(), recurse, [&](const char* path, const char* name) {
            if (FileMatch(name, files.c_str())) callback(path, name);
        });
    }
}

int FileMkDir(const char*) { return -1; }
