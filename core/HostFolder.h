#pragma once
// A plain folder of the host as a source of files: for tests, logs and the tools that build the disc.

#include <string>

#include "core/File.h"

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

// Opens a file by its path on the host, for tools that are given one on the command line.
File* OpenHostFile(const char* path, int flags);
