#include "core/FilePath.h"

#include "core/BinStream.h"
#include "core/Debug.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"

#include <utility>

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

FilePath ReadFilePath(BinStream& stream) {
    String relative;
    stream >> relative;
    const char* const root = FilePath::sRoot.c_str();
    FilePath path(root, relative.c_str());
    if (!FileIsDownloaded(root) || !FileIsDownloaded(path.c_str()) || FileIsInside(root, path.c_str()))
        return path;
    TheDebug.Notify(MakeString("%s: a download may not use %s", root, path));
    return FilePath();
}

BinStream& operator>>(BinStream& stream, FilePath& path) {
    path = ReadFilePath(stream);
    return stream;
}
