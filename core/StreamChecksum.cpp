#include "core/StreamChecksum.h"

#include "core/FileUtil.h"

#include <tomcrypt.h>

#include <algorithm>
#include <cstring>
#include <string>

static const FileChecksum* sTable;
static int sTableSize;
static void (*sErrorCallback)(const char* file);

void SetFileChecksumData(const FileChecksum* table, int count) {
    sTable = table;
    sTableSize = count;
}

bool HasFileChecksumData() { return sTable != nullptr; }

void SetChecksumErrorCallback(void (*callback)(const char* file)) { sErrorCallback = callback; }

static void ReportError(const char* file) {
    if (sErrorCallback) sErrorCallback(file);
}

struct StreamChecksum::Hash {
    hash_state state;
};

StreamChecksum::StreamChecksum() : mHash(new Hash) { sha1_init(&mHash->state); }

StreamChecksum::~StreamChecksum() { delete mHash; }

bool StreamChecksum::Begin(const char* file) {
    sha1_init(&mHash->state);
    const std::string path = FileMakePath("", file);
    const auto isFile = [&path](const FileChecksum& entry) { return path == FileMakePath("", entry.mFile); };
    const FileChecksum* end = sTable + sTableSize;
    const FileChecksum* found = std::find_if(sTable, end, isFile);
    mEntry = found == end ? nullptr : found;
    if (!mEntry) ReportError(file);
    return mEntry != nullptr;
}

void StreamChecksum::Update(const unsigned char* data, unsigned size) {
    sha1_process(&mHash->state, data, size);
}

void StreamChecksum::End() { sha1_done(&mHash->state, mDigest); }

bool StreamChecksum::Validate() {
    if (!mEntry) return false;
    const bool same = std::memcmp(mDigest, mEntry->mDigest, sizeof(mDigest)) == 0;
    if (!same) ReportError(mEntry->mFile);
    return same;
}
