#pragma once
// Open files, and where they come from. The disc archive, downloads, storage and plain folders each register
// as a source; whoever opens a file knows only its path in the common tree. Only paths inside that tree are
// looked up: none that is absolute or climbs out with "..".

#include <functional>

class File {
public:
    // What NewFile is asked for. Sources may define further bits for their own hints.
    enum Flags { kRead = 2, kWrite = 4, kAppend = 8 };
    enum SeekMode { kSeekBegin, kSeekCur, kSeekEnd };

    virtual ~File() = default;

    // Move up to that many bytes and return how many.
    virtual int Read(void* data, int size) = 0;
    virtual int Write(const void* data, int size) = 0;
    virtual void Flush() {}

    // Reads in the background where the source can. The buffer is in use until ReadDone has answered true, or
    // the file is deleted.
    virtual void ReadAsync(void* data, int size) { mAsyncBytes = Read(data, size); }
    virtual bool ReadDone(int& bytes);

    virtual int Tell() = 0;
    virtual int Size() = 0;
    virtual bool Seek(int offset, int mode) = 0;
    // After a failed open, read or write.
    virtual bool Fail() = 0;

private:
    int mAsyncBytes = 0;
};

struct FileStat {
    int mSize = 0;
};

class FileSource {
public:
    using Visitor = std::function<void(const char* folder, const char* name)>;

    virtual ~FileSource() = default;

    // Null when this source has no such file. Writing creates or empties it.
    virtual File* Open(const char* path, int flags) = 0;
    virtual bool Stat(const char* path, FileStat& stat) = 0;
    // Every file of the folder, with those of its subfolders if asked for, in the order of their paths.
    virtual void List(const char* folder, bool recurse, const Visitor& visit) = 0;
};

// Sources are asked from the newest to the oldest.
void FileAddSource(FileSource* source);
void FileRemoveSource(FileSource* source);

// Null when no source has the file.
File* NewFile(const char* path, int flags);
// Negative when the file does not exist. `stat` may be null.
int FileGetStat(const char* path, FileStat* stat);
inline bool FileExists(const char* path) { return FileGetStat(path, nullptr) >= 0; }
// Calls back with the folder and name of each file that fits the pattern behind the last slash.
void FileRecursePattern(const char* pattern, const FileSource::Visitor& callback, bool recurse);
// There are no folders to make: they come with their files. Answers -1.
int FileMkDir(const char* path);
