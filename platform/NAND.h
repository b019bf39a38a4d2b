#pragma once

// The console's internal storage: small files of the program's own, in a folder under the user's data
// directory unless FALWEN_STORAGE names another. A file is replaced whole or not at all.

#include <string>

enum class NANDResult {
    Ok,
    NoFile,
    Full,
    Denied, // the host refuses: a read-only folder, somebody else's file
    Corrupt // the host cannot read or write the medium
};

const std::string& NANDFolder();

// One program at a time plays with these files: two would put their progress in each other's place. False
// when another one has them; otherwise this one keeps them until it ends.
bool NANDClaim();

NANDResult NANDGetLength(const char* name, int& length);
NANDResult NANDDelete(const char* name);

// What is left: blocks of 16 KB, and new files; each at most 0x7FFFFFFF.
NANDResult NANDGetFreeSpace(int& blocks, int& files);

class NANDReader {
public:
    NANDReader() = default;
    ~NANDReader();
    NANDReader(const NANDReader&) = delete;
    NANDReader& operator=(const NANDReader&) = delete;

    NANDResult Open(const char* name);
    NANDResult Read(void* data, int bytes, int& bytesRead);

private:
    int mFile = -1;
};

// Writes a new file beside the old one. Only Commit, once everything is on the medium, puts it in the old
// one's place; a writer destroyed before that leaves no trace.
class NANDWriter {
public:
    NANDWriter() = default;
    ~NANDWriter();
    NANDWriter(const NANDWriter&) = delete;
    NANDWriter& operator=(const NANDWriter&) = delete;

    NANDResult Open(const char* name, bool isPrivate = false); // private: for its owner's eyes alone
    NANDResult Write(const void* data, int bytes);
    NANDResult Commit();

private:
    int mFile = -1;
    std::string mPath;
    std::string mTemporary;
    NANDResult mResult = NANDResult::Ok; // the first failure, which Commit answers again
};
