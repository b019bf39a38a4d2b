#include "core/FilePath.h"

#include <utility>

#include "core/BinStream.h"
#include "core/FileUtil.h"

FilePath FilePath::sRoot(FileRoot(), ".");
const FilePath FilePath::sNull;

void FilePath::Set(const char* root, const char* path) {
    String::operator=(*path ? FileMakePath(root, path) : "");
}

FilePathTracker::FilePathTracker(const char* folder) : mOldRoot(FileRoot(), folder) {
    std::swap(mOldRoot, FilePath::sRoot);
}

FilePathTracker::~FilePathTracker() { std::swap(mOldRoot, FilePath::sRoot); }

BinStream& operator<<(BinStream& stream, const FilePath& path) {
    return stream << FileRelativePath(FilePath::sRoot.c_str(), path.c_str());
}

BinStream& operator>>(BinStream& stream, FilePath& path) {
    String relative;
    stream >> relative;
    path.Set(FilePath::sRoot.c_str(), relative.c_str());
    return stream;
}
