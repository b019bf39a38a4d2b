#pragma once
// Keeps whole files in memory, so that a screen or a song finds them there. Files are announced in sets; the
// most important ones are read first, for as long as there is room.

#include "core/File.h"
#include "core/FilePath.h"

#include <memory>
#include <string>
#include <vector>

class FileLoader;

class FileCache : public FileSource {
public:
    explicit FileCache(int bytes);
    ~FileCache() override;

    void Clear();
    // What earlier sets brought stays with this priority, until the new set needs the room.
    void StartSet(int oldPriority);
    // The file is read from another one if that is named. Adding it again keeps the higher priority.
    void Add(const FilePath& file, int priority, const FilePath& readFrom = FilePath::sNull);
    void EndSet();
    bool DoneCaching() const;
    bool FileCached(const char* path) const;

    // Once a frame, for every cache there is.
    static void PollAll();

    File* Open(const char* path, int flags) override;
    bool Stat(const char* path, FileStat& stat) override;
    void List(const char*, bool, const Visitor&) override {} // the disc lists them

private:
    struct Entry {
        std::string mPath;
        FilePath mReadFrom;
        int mPriority;
        std::unique_ptr<FileLoader> mLoader;             // while it is read
        std::shared_ptr<const std::vector<char>> mBytes; // shared with the files opened from it
        bool mFailed = false;                            // it is not there, or there is no room
    };
    void Poll();
    bool MakeRoom(const Entry& wanted);
    Entry* Next();
    const Entry* Find(const char* path) const;
    int Used() const;

    int mSize;
    std::vector<Entry> mEntries; // the most important first
    bool mReading = false;
};
