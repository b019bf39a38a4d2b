#pragma once
// A text log in numbered files: the network's and the judging of play. Each run of the program takes the
// first number that is free, once there is something to write.

#include "core/FileStream.h"
#include "core/Str.h"

#include <memory>

class LogFile : public TextStream {
public:
    // The file's name with a place for its number: "netlog-%05d.txt".
    explicit LogFile(const char* pattern) : mPattern(pattern) {}

    // Dropped while no file can be made.
    void Print(const char* text) override;
    // The next text goes to a new file, unless the current one is still empty.
    void AdvanceFile();
    void Reset() { AdvanceFile(); }

    // For those who write: whether they should.
    bool mEnabled = false;

private:
    String mPattern;
    int mSerial = 0;
    bool mWritten = false;
    std::unique_ptr<TextFileStream> mFile;
};

extern LogFile& NetLog;
