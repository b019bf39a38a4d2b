#include "platform/HostFile.h"

#include "platform/Clock.h"
#include "platform/OS.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <deque>
#include <filesystem>

namespace {

// One thread reads for everybody, one request after the other like the drive it stands for. It lives as long
// as the program, and so does its queue.
OSThread sReader;
OSThreadQueue sReaderQueue;
std::deque<HostFile*>& sRequests = *new std::deque<HostFile*>;

} // namespace

void* HostFile::ServeReads(void*) {
    OSDisableInterrupts();
    while (true) {
        while (sRequests.empty()) OSSleepThread(sReaderQueue);
        HostFile& file = *sRequests.front();
        sRequests.pop_front();
        OSRestoreInterrupts(true);
        const int result = file.Read(file.mBuffer, file.mBytes, file.mOffset);
        OSDisableInterrupts();
        file.mResult = result;
        file.mPending = false;
        OSWakeupThread(sReaderQueue);
    }
}

bool HostFile::Open(const std::string& path) {
    Close();
    if (path.empty()) return false;
    mFile = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK); // a pipe would wait for somebody to write
    struct stat status;
    if (mFile < 0 || fstat(mFile, &status) != 0 || !S_ISREG(status.st_mode)) {
        Close();
        return false;
    }
    mSize = status.st_size;
    return true;
}

void HostFile::Close() {
    if (mFile < 0) return;
    {
        OSInterruptLock lock;
        while (mPending) OSSleepThread(sReaderQueue);
    }
    close(mFile);
    mFile = -1;
    mSize = 0;
}

int HostFile::Read(void* buffer, int bytes, int64_t offset) {
    int total = 0;
    while (total < bytes) {
        const ssize_t read = pread(mFile, static_cast<char*>(buffer) + total, bytes - total, offset + total);
        if (read < 0 && errno == EINTR) continue;
        if (read < 0) return -1;
        if (read == 0) break;
        total += read;
    }
    return total;
}

// What the host has in memory is copied sooner than a thread is woken for it.
static bool ReadWithoutWaiting(int file, void* buffer, int bytes, int64_t offset) {
    constexpr int kMostBytes = 1 << 20;
    const iovec place = {buffer, size_t(bytes)};
    return bytes <= kMostBytes && preadv2(file, &place, 1, offset, RWF_NOWAIT) == bytes;
}

void HostFile::ReadAsync(void* buffer, int bytes, int64_t offset) {
    if (ReadWithoutWaiting(mFile, buffer, bytes, offset)) {
        mResult = bytes;
        return;
    }
    OSInterruptLock lock;
    if (!sReader.mFunction) OSCreateThread(sReader, ServeReads, nullptr);
    if (ClockIsStepped() || !OSResumeThread(sReader)) {
        mResult = Read(buffer, bytes, offset);
        return;
    }
    mBuffer = buffer;
    mBytes = bytes;
    mOffset = offset;
    mPending = true;
    sRequests.push_back(this);
    OSWakeupThread(sReaderQueue);
}

bool HostFile::ReadDone(int& bytes) {
    OSInterruptLock lock;
    if (mPending) return false;
    bytes = mResult;
    return true;
}

std::string HostPath(const std::string& folder, const char* name) {
    const std::filesystem::path path(name);
    if (path.empty() || path.is_absolute()) return {};
    if (std::find(path.begin(), path.end(), "..") != path.end()) return {};
    return folder + "/" + name;
}
