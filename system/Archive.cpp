#include "system/Archive.h"

#include "core/Debug.h"
#include "core/FileStream.h"
#include "core/HostFolder.h"
#include "core/MakeString.h"
#include "platform/DVD.h"
#include "system/BackgroundFile.h"
#include "system/BlockMgr.h"

#include <zlib.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <map>

namespace {

constexpr int kVersion = 5;
constexpr unsigned kMaxArkSize = 1u << 30;
constexpr unsigned kAlignment = 32;
constexpr int kHeaderArk = INT_MAX; // what the block cache knows the header by
constexpr int kMaxCheckedSize = 8 << 20;

unsigned Crc(unsigned soFar, const void* data, int size) {
    return unsigned(crc32(soFar, static_cast<const Bytef*>(data), uInt(size)));
}

// A stretch of a file of the disc, opened as a file. With blocks, short reads come out of them.
class DiscFile : public BackgroundFile {
public:
    DiscFile(const std::string& path, unsigned start, int size, BlockMgr* blocks, int ark)
        : BackgroundFile(Open(path), start, size), mBlocks(blocks), mArk(ark) {}

private:
    static std::unique_ptr<HostFile> Open(const std::string& path) {
        auto file = std::make_unique<HostFile>();
        DVDOpen(*file, path.c_str());
        return file;
    }
    int ReadAt(void* data, int size, int64_t offset) override {
        const bool small = mBlocks && size < BlockMgr::kBlockSize;
        return small ? mBlocks->Read(*mFile, mArk, data, size, offset) : mFile->Read(data, size, offset);
    }
    void OnDamage() override { DVDReportDamage(); }

    BlockMgr* mBlocks;
    int mArk;
};

bool PathBefore(const ArchiveEntry& a, const ArchiveEntry& b) { return a.mPath < b.mPath; }

} // namespace

// ---- Reading

Archive::Archive(const char* name) : mName(name), mBlocks(std::make_unique<BlockMgr>()) {
    DiscFile file(mName + ".hdr", 0, -1, mBlocks.get(), kHeaderArk);
    if (file.Fail()) return;
    mFound = true;
    FileStream header(&file, kLittleEndian);
    mValid = ReadHeader(header);
    if (mValid)
        FileAddSource(this);
    else
        TheDebug.Notify(MakeString("%s.hdr is damaged", name));
}

Archive::~Archive() { FileRemoveSource(this); }

bool Archive::ReadHeader(BinStream& header) {
    header.EnableReadEncryption();
    int version, arks;
    header >> version >> arks;
    if (header.Fail() || version != kVersion || arks < 0) return false;
    constexpr int kSmallestEntry = 5 * 4;
    const int count = header.ReadCount(kSmallestEntry);
    if (header.Fail()) return false;
    mEntries.reserve(count);
    for (int i = 0; i < count; ++i) {
        String path;
        ArchiveEntry entry;
        header >> path >> entry.mArk >> entry.mOffset >> entry.mSize >> entry.mCrc;
        entry.mPath = path.c_str();
        const bool sound =
            entry.mArk >= 0 && entry.mArk < arks && entry.mSize >= 0 && entry.mOffset <= kMaxArkSize;
        if (header.Fail() || !sound) return false;
        mEntries.push_back(std::move(entry));
    }
    mSound.resize(mEntries.size());
    return std::is_sorted(mEntries.begin(), mEntries.end(), PathBefore);
}

std::string Archive::ArkName(int ark) const { return MakeString("%s_%d.ark", mName.c_str(), ark); }

std::string Archive::FindDamage() const {
    if (!mValid) return mName + ".hdr";
    std::map<int, int64_t> lengths;
    for (const ArchiveEntry& entry : mEntries)
        lengths[entry.mArk] = std::max(lengths[entry.mArk], int64_t(entry.mOffset) + entry.mSize);
    for (const auto& [ark, length] : lengths) {
        HostFile file;
        if (!DVDOpen(file, ArkName(ark).c_str()) || file.Size() < length) return ArkName(ark);
    }
    return {};
}

const ArchiveEntry* Archive::Find(const char* path) const {
    const auto found =
        std::lower_bound(mEntries.begin(), mEntries.end(), path,
                         [](const ArchiveEntry& entry, const char* p) { return entry.mPath < p; });
    return found != mEntries.end() && found->mPath == path ? &*found : nullptr;
}

void Archive::Check(const ArchiveEntry& entry) {
    const size_t index = size_t(&entry - mEntries.data());
    if (!mOnDamage || mSound[index] || entry.mSize > kMaxCheckedSize) return;
    DiscFile file(ArkName(entry.mArk), entry.mOffset, entry.mSize, nullptr, entry.mArk);
    std::vector<char> block(BlockMgr::kBlockSize);
    unsigned crc = 0;
    while (const int size = file.Read(block.data(), int(block.size()))) crc = Crc(crc, block.data(), size);
    mSound[index] = crc == entry.mCrc;
    if (!mSound[index]) mOnDamage(entry.mPath.c_str());
}

File* Archive::Open(const char* path, int flags) {
    const ArchiveEntry* const entry = Find(path);
    if (!entry || (flags & (File::kWrite | File::kAppend))) return nullptr;
    Check(*entry);
    return new DiscFile(ArkName(entry->mArk), entry->mOffset, entry->mSize, mBlocks.get(), entry->mArk);
}

bool Archive::Stat(const char* path, FileStat& stat) {
    const ArchiveEntry* const entry = Find(path);
    if (entry) stat.mSize = entry->mSize;
    return entry != nullptr;
}

void Archive::List(const char* folder, bool recurse, const Visitor& visit) {
    const std::string prefix = std::strcmp(folder, ".") == 0 ? "" : std::string(folder) + '/';
    for (const ArchiveEntry& entry : mEntries) {
        if (!entry.mPath.starts_with(prefix)) continue;
        const std::size_t slash = entry.mPath.rfind('/');
        const std::string place = slash == std::string::npos ? "." : entry.mPath.substr(0, slash);
        if (recurse || place == folder) visit(place.c_str(), entry.mPath.c_str() + (slash + 1));
    }
}

// ---- Writing

ArchiveWriter::ArchiveWriter(const char* folder, const char* name) : mFolder(folder), mName(name) {}

bool ArchiveWriter::StartArk() {
    const char* const path = MakeString("%s/%s_%d.ark", mFolder.c_str(), mName.c_str(), mArks++);
    mArk.reset(OpenHostFile(path, File::kWrite));
    mOffset = 0;
    return mArk && !mArk->Fail();
}

void ArchiveWriter::Add(const char* path, const void* data, int size) {
    if (!mArk || kMaxArkSize - mOffset < static_cast<unsigned>(size)) mFailed = !StartArk() || mFailed;
    if (mFailed) return;
    static constexpr char kPadding[kAlignment] = {};
    const int padding = static_cast<int>(-mOffset % kAlignment);
    mFailed = mArk->Write(kPadding, padding) != padding || mArk->Write(data, size) != size;
    mOffset += padding;
    mEntries.push_back({path, mArks - 1, mOffset, size, Crc(0, data, size)});
    mOffset += size;
}

bool ArchiveWriter::Finish() {
    if (mFailed) return false;
    if (mArk) mArk->Flush();
    const std::unique_ptr<File> file(
        OpenHostFile(MakeString("%s/%s.hdr", mFolder.c_str(), mName.c_str()), File::kWrite));
    if (!file) return false;
    std::sort(mEntries.begin(), mEntries.end(), PathBefore);
    FileStream header(file.get(), kLittleEndian);
    header.EnableWriteEncryption(1);
    header << kVersion << mArks << static_cast<int>(mEntries.size());
    for (const ArchiveEntry& entry : mEntries)
        header << entry.mPath.c_str() << entry.mArk << entry.mOffset << entry.mSize << entry.mCrc;
    header.Flush();
    return !header.Fail() && (!mArk || !mArk->Fail());
}
