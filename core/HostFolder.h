#pragma once
// A plain folder of the host as a source of files: for tests, logs and the tools that build the disc. A file
// that is written takes the place of an older one only when it is first flushed or closed without a failure.

#include "core/File.h"

#include <string>

class HostFolder : public FileSource {
public:
    // Registered for as long as it lives. A folder that is not writable opens files for reading only.
    HostFolder(const char* folder, bool writable);
    ~HostFolder() override;

    File* Open(const char* path, int flags) override;
    bool Stat(const char* path, FileStat& stat) override;
    void List(const char* folder, bool recurse, const Visitor& visit) override;

private:
    std::string mFolder;
    bool mWritable;
};

// Where all goes that the running program writes by path: the files of scripts, logs, recordings, reports.
// Since the disc's scripts and scenes are trusted and these are not, only plain text is read back from here.
class WriteFolder : public HostFolder {
public:
    explicit WriteFolder(const char* folder) : HostFolder(folder, true) {}

    File* Open(const char* path, int flags) override;
    void List(const char*, bool, const Visitor&) override {}
};

// Opens a file by its path on the host, for tools that are given one on the command line.
File* OpenHostFile(const char* path, int flags);
