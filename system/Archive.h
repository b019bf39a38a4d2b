#pragma once
// The game disc as the program sees it: an archive of one header, which lists every file, and a few large
// data files in which they lie back to back.
//
// The header, little-endian and scrambled: the version; the count of data files; then for every file its
// path, the number of its data file, its place there, its size and its CRC-32, in the order of the paths.

#include "core/File.h"

#include <memory>
#include <string>
#include <vector>

class BinStream;
class BlockMgr;

struct ArchiveEntry {
    std::string mPath;
    int mArk;
    unsigned mOffset;
    int mSize;
    unsigned mCrc;
};

class Archive : public FileSource {
public:
    // `name` is the header's without its extension: "gen/main_wii" for gen/main_wii.hdr and
    // gen/main_wii_0.ark.
    explicit Archive(const char* name);
    ~Archive() override;

    // Whether there is a header, and whether it makes sense.
    bool Found() const { return mFound; }
    bool Valid() const { return mValid; }
    // The header when it makes no sense, or a data file that is missing or too short; empty when all is
    // there.
    std::string FindDamage() const;
    // A real disc tells when it is scratched. Here a file is checked when it is first opened, unless it is
    // one of the long ones that are streamed; the callback hears of those that are not as they were written.
    void SetDamageCallback(void (*callback)(const char* path)) { mOnDamage = callback; }
    const std::vector<ArchiveEntry>& Entries() const { return mEntries; }

    File* Open(const char* path, int flags) override;
    bool Stat(const char* path, FileStat& stat) override;
    void List(const char* folder, bool recurse, const Visitor& visit) override;

private:
    bool ReadHeader(BinStream& header);
    const ArchiveEntry* Find(const char* path) const;
    std::string ArkName(int ark) const;
    void Check(const ArchiveEntry& entry);

    std::string mName;
    std::vector<ArchiveEntry> mEntries;
    std::unique_ptr<BlockMgr> mBlocks;
    std::vector<bool> mSound; // for each entry: it has been checked
    void (*mOnDamage)(const char* path) = nullptr;
    bool mFound = false;
    bool mValid = false;
};

// Packs files into an archive; for the tool that makes discs.
class ArchiveWriter {
public:
    // Writes into a folder of the host.
    ArchiveWriter(const char* folder, const char* name);

    void Add(const char* path, const void* data, int size);
    // Writes the header. False when anything could not be written.
    bool Finish();

private:
    bool StartArk();

    std::string mFolder;
    std::string mName;
    std::vector<ArchiveEntry> mEntries;
    std::unique_ptr<File> mArk;
    int mArks = 0;
    unsigned mOffset = 0;
    bool mFailed = false;
};
