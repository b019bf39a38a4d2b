#pragma once

// A file of the host opened for reading, at once or in the background. The disc and downloaded content hand
// these out; see DVD.h and CNT.h.

#include <cstdint>
#include <string>

class HostFile {
public:
    HostFile() = default;
    ~HostFile() { Close(); }
    HostFile(const HostFile&) = delete;
    HostFile& operator=(const HostFile&) = delete;

    bool Open(const std::string& path);
    void Close(); // waits for a read that is under way
    bool IsOpen() const { return mFile >= 0; }
    int64_t Size() const { return mSize; }

    // The number of bytes read: fewer than asked for only at the end of the file, -1 after a failure.
    int Read(void* buffer, int bytes, int64_t offset);

    // The same on the reader's thread. One read at a time; the buffer must stay until ReadDone has said true.
    // In stepped time the bytes are there at once, so that a run repeats exactly.
    void ReadAsync(void* buffer, int bytes, int64_t offset);
    bool ReadDone(int& bytes);

private:
    static void* ServeReads(void*);

    int mFile = -1;
    int64_t mSize = 0;
    void* mBuffer = nullptr;
    int mBytes = 0;
    int64_t mOffset = 0;
    bool mPending = false; // changes with interrupts disabled
    int mResult = 0;
};

// The path of a file under a folder, or the empty text when the name is absolute or leads out of the folder.
std::string HostPath(const std::string& folder, const char* name);
