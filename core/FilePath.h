#pragma once
// The path of a data file, always whole: made from a relative one and the file root of the moment, which is
// the folder of the object file being read. In records it is stored relative to that root again.

#include "core/Str.h"

class BinStream;

class FilePath : public String {
public:
    FilePath() = default;
    explicit FilePath(const char* path) { Set(sRoot.c_str(), path); }
    FilePath(const char* root, const char* path) { Set(root, path); }

    // An empty path stays empty.
    void Set(const char* root, const char* path);

    static FilePath sRoot;
    static const FilePath sNull;
};

// Makes a folder the file root for as long as it lives.
class FilePathTracker {
public:
    explicit FilePathTracker(const char* folder);
    ~FilePathTracker();
    FilePathTracker(const FilePathTracker&) = delete;
    FilePathTracker& operator=(const FilePathTracker&) = delete;

private:
    FilePath mOldRoot;
};

// A download may name the files of the disc and of its own folder; any other path is read as empty.
FilePath ReadFilePath(BinStream& stream);
BinStream& operator<<(BinStream& stream, const FilePath& path);
BinStream& operator>>(BinStream& stream, FilePath& path);
