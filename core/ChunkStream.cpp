#include "core/ChunkStream.h"

#include "core/Compress.h"
#include "platform/OS.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr char kMagic[] = {'C', 'H', 'N', 'K'};
constexpr int kHeaderSize = 8;
constexpr int kBlockSize = 0x10000;
constexpr int kMaxChunkSize = 0x400000;
constexpr unsigned kCompressedBit = 0x80000000;

unsigned ReadWord(const char* bytes) {
    unsigned word = 0;
    for (int i = 0; i < 4; ++i) word = word << 8 | static_cast<unsigned char>(bytes[i]);
    return word;
}

void WriteWord(char* bytes, unsigned word) {
    for (int i = 3; i >= 0; --i, word >>= 8) bytes[i] = static_cast<char>(word);
}

// What a file's name says about it: only "name.tolv_wii" and its like are built for a machine.
Platform PlatformOf(const std::string& name, bool& cached) {
    static constexpr Platform kPlatforms[] = {kPlatformXBox, kPlatformPS3, kPlatformWii, kPlatformPS2};
    cached = name.find(".tolv_") != name.npos;
    for (Platform platform : kPlatforms) {
        if (name.find(std::string(".tolv_") + PlatformSymbol(platform).Str()) != name.npos) return platform;
    }
    return kPlatformPC;
}

} // namespace

ChunkStream::ChunkStream(const char* file, FileType type, int chunkSize, bool compressed, Platform platform,
                         bool cached)
    : BinStream(kBigEndian), mName(file), mType(type), mChunkSize(std::clamp(chunkSize, 1, kMaxChunkSize)),
      mCompressed(compressed), mPlatform(platform), mCached(cached),
      mFile(NewFile(file, type == kRead ? File::kRead : File::kWrite)) {
    if (!mFile || mFile->Fail()) {
        SetFail();
    } else if (type == kWrite) {
        mFile->Write(kMagic, sizeof(kMagic));
    } else {
        mPlatform = PlatformOf(mName, mCached);
        Request();
    }
}

ChunkStream::~ChunkStream() {
    if (mType != kWrite || !mFile) return;
    EndChunk();
    const char end[kHeaderSize] = {};
    mFile->Write(end, sizeof(end));
}

void ChunkStream::Seek(int offset, SeekType type) {
    const int distance = type == kSeekBegin ? offset - mTell : offset;
    if (mType != kRead || type == kSeekEnd || distance < 0) {
        SetFail();
    } else {
        Skip(distance);
    }
}

// ---- Reading

bool ChunkStream::Eof() { return !HasData(false); }

int ChunkStream::ReadImpl(void* data, int size) {
    int done = 0;
    while (done < size && HasData(true)) {
        const int piece = std::min<int>(size - done, static_cast<int>(mChunk.size() - mRead));
        std::memcpy(static_cast<char*>(data) + done, mChunk.data() + mRead, piece);
        mRead += piece;
        done += piece;
    }
    mTell += done;
    return done;
}

bool ChunkStream::HasData(bool wait) {
    while (mRead == mChunk.size()) {
        if (mType != kRead || Fail() || mEnded) return false;
        if (!NextChunk() && !Fail() && !mEnded && !Receive(wait)) return false;
    }
    return true;
}

// Asks for the next block of the file, if there is more of it.
void ChunkStream::Request() {
    mRequested = std::min(kBlockSize, mFile->Size() - mFile->Tell());
    if (mRequested <= 0) return;
    mBlock.resize(kBlockSize);
    mFile->ReadAsync(mBlock.data(), mRequested);
}

// Takes in the block asked for. False while it is on its way, and when the file ends too early.
bool ChunkStream::Receive(bool wait) {
    if (mRequested <= 0) {
        SetFail();
        return false;
    }
    int bytes;
    while (!mFile->ReadDone(bytes)) {
        if (!wait) return false;
        OSSleepTicks(kOSTicksPerMillisecond / 10);
    }
    const bool whole = bytes == mRequested && !mFile->Fail();
    mRequested = 0;
    if (!whole) {
        SetFail();
        return false;
    }
    mArrived.erase(mArrived.begin(), mArrived.begin() + mUnpacked);
    mUnpacked = 0;
    mArrived.insert(mArrived.end(), mBlock.begin(), mBlock.begin() + bytes);
    Request();
    return true;
}

// Unpacks the next chunk once all of it has arrived.
bool ChunkStream::NextChunk() {
    const char* header = mArrived.data() + mUnpacked;
    const size_t arrived = mArrived.size() - mUnpacked;
    if (!mStarted) {
        if (arrived < sizeof(kMagic)) return false;
        if (std::memcmp(header, kMagic, sizeof(kMagic)) != 0) return Break();
        mStarted = true;
        mUnpacked += sizeof(kMagic);
        return NextChunk();
    }
    if (arrived < kHeaderSize) return false;
    const unsigned stored = ReadWord(header) & ~kCompressedBit;
    const bool compressed = ReadWord(header) & kCompressedBit;
    const unsigned size = ReadWord(header + 4);
    if (size > kMaxChunkSize || (compressed ? stored > size : stored != size)) return Break();
    if (arrived < kHeaderSize + stored) return false;

    mChunk.resize(size);
    mRead = 0;
    mEnded = size == 0;
    mUnpacked += kHeaderSize + stored;
    int length = static_cast<int>(size);
    if (!compressed) {
        std::copy_n(header + kHeaderSize, stored, mChunk.begin());
    } else if (!DecompressMem(header + kHeaderSize, stored, mChunk.data(), length) ||
               length != static_cast<int>(size)) {
        return Break();
    }
    return true;
}

// The file is damaged: nothing more comes out of it.
bool ChunkStream::Break() {
    mChunk.clear();
    mRead = 0;
    SetFail();
    return false;
}

// ---- Writing

int ChunkStream::WriteImpl(const void* data, int size) {
    if (mType != kWrite) return 0;
    const char* bytes = static_cast<const char*>(data);
    for (int done = 0; done < size && !Fail();) {
        const int piece = std::min(size - done, mChunkSize - static_cast<int>(mChunk.size()));
        mChunk.insert(mChunk.end(), bytes + done, bytes + done + piece);
        done += piece;
        if (static_cast<int>(mChunk.size()) == mChunkSize) EndChunk();
    }
    mTell += size;
    return size;
}

void ChunkStream::EndChunk() {
    if (mType != kWrite || mChunk.empty()) return;
    const int size = static_cast<int>(mChunk.size());
    std::vector<char> packed(size);
    int packedSize = size;
    const bool compressed = mCompressed && CompressMem(mChunk.data(), size, packed.data(), packedSize);
    const int stored = compressed ? packedSize : size;

    char header[kHeaderSize];
    WriteWord(header, stored | (compressed ? kCompressedBit : 0));
    WriteWord(header + 4, size);
    const int written =
        mFile->Write(header, kHeaderSize) + mFile->Write((compressed ? packed : mChunk).data(), stored);
    if (written != kHeaderSize + stored) SetFail();
    mChunk.clear();
}

void MarkChunk(BinStream& stream) {
    if (auto* chunks = dynamic_cast<ChunkStream*>(&stream)) chunks->EndChunk();
}
