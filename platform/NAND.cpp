#include "platform/NAND.h"

#include "platform/HostFile.h"
#include "platform/Settings.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace {

constexpr unsigned long long kBlockSize = 16 * 1024;

std::string FindStorage() {
    if (*SettingText(Setting::Storage)) return SettingText(Setting::Storage);
    // The directory standard says to ignore a relative path there.
    if (const char* data = std::getenv("XDG_DATA_HOME"); data && *data == '/')
        return std::string(data) + "/falwen";
    const char* home = std::getenv("HOME");
    return std::string(home ? home : ".") + "/.local/share/falwen";
}

NANDResult ResultOf(int error) {
    switch (error) {
    case ENOENT:
    case ENOTDIR:
        return NANDResult::NoFile;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
        return NANDResult::Full;
    case EIO:
        return NANDResult::Corrupt;
    default:
        return NANDResult::Denied;
    }
}

// The entry of a renamed file is safe only once its folder is.
bool SyncFolder(const std::string& path) {
    const int folder =
        open(std::filesystem::path(path).parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0) return false;
    const bool synced = fsync(folder) == 0;
    close(folder);
    return synced;
}

} // namespace

const std::string& NANDFolder() {
    static const std::string folder = FindStorage();
    return folder;
}

bool NANDClaim() {
    std::error_code error;
    std::filesystem::create_directories(NANDFolder(), error);
    // Left open: the lock ends with the program, however that ends.
    static const int folder = open(NANDFolder().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    constexpr int kPatience = 50; // tenths of a second, in which one that was closed may still be saving
    for (int i = 0; flock(folder, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK; ++i) {
        if (i == kPatience) return false;
        usleep(100000);
    }
    return true;
}

NANDResult NANDGetLength(const char* name, int& length) {
    struct stat status;
    if (stat(HostPath(NANDFolder(), name).c_str(), &status) != 0) return ResultOf(errno);
    if (!S_ISREG(status.st_mode)) return NANDResult::Denied;
    length = std::min<int64_t>(status.st_size, INT_MAX);
    return NANDResult::Ok;
}

NANDResult NANDDelete(const char* name) {
    return unlink(HostPath(NANDFolder(), name).c_str()) == 0 ? NANDResult::Ok : ResultOf(errno);
}

NANDResult NANDGetFreeSpace(int& blocks, int& files) {
    std::error_code error;
    std::filesystem::create_directories(NANDFolder(), error);
    struct statvfs status;
    if (statvfs(NANDFolder().c_str(), &status) != 0) return ResultOf(errno);
    blocks = std::min<unsigned long long>(status.f_bavail * status.f_frsize / kBlockSize, INT_MAX);
    const bool unlimited = status.f_files == 0; // some file systems make entries as they need them
    files = unlimited ? INT_MAX : std::min<unsigned long long>(status.f_favail, INT_MAX);
    return NANDResult::Ok;
}

NANDReader::~NANDReader() {
    if (mFile >= 0) close(mFile);
}

NANDResult NANDReader::Open(const char* name) {
    if (mFile >= 0) close(mFile);
    mFile = open(HostPath(NANDFolder(), name).c_str(), O_RDONLY | O_CLOEXEC);
    return mFile >= 0 ? NANDResult::Ok : ResultOf(errno);
}

NANDResult NANDReader::Read(void* data, int bytes, int& bytesRead) {
    bytesRead = 0;
    while (bytesRead < bytes) {
        const ssize_t count = read(mFile, static_cast<char*>(data) + bytesRead, bytes - bytesRead);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return ResultOf(errno);
        if (count == 0) break;
        bytesRead += count;
    }
    return NANDResult::Ok;
}

NANDWriter::~NANDWriter() {
    if (mFile < 0) return;
    close(mFile);
    unlink(mTemporary.c_str());
}

NANDResult NANDWriter::Open(const char* name, bool isPrivate) {
    mPath = HostPath(NANDFolder(), name);
    if (mPath.empty()) return mResult = NANDResult::Denied;
    std::error_code error;
    std::filesystem::create_directories(std::filesystem::path(mPath).parent_path(), error);
    mTemporary = mPath + ".new";
    const mode_t mode = isPrivate ? 0600 : 0644;
    mFile = open(mTemporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode);
    // One that an earlier run left behind has its own mode.
    if (mFile < 0 || (isPrivate && fchmod(mFile, mode) != 0)) return mResult = ResultOf(errno);
    return mResult = NANDResult::Ok;
}

NANDResult NANDWriter::Write(const void* data, int bytes) {
    const char* next = static_cast<const char*>(data);
    while (mResult == NANDResult::Ok && bytes > 0) {
        const ssize_t count = write(mFile, next, bytes);
        if (count >= 0) {
            next += count;
            bytes -= count;
        } else if (errno != EINTR) {
            mResult = ResultOf(errno);
        }
    }
    return mResult;
}

NANDResult NANDWriter::Commit() {
    if (mResult != NANDResult::Ok || mFile < 0) return mResult;
    if (fsync(mFile) != 0 || std::rename(mTemporary.c_str(), mPath.c_str()) != 0)
        return mResult = ResultOf(errno);
    close(mFile);
    mFile = -1;
    return mResult = SyncFolder(mPath) ? NANDResult::Ok : ResultOf(errno);
}
