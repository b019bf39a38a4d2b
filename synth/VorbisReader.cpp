#include "synth/VorbisReader.h"

#include "core/File.h"

#include <algorithm>

// The head of a sound lies at the front of its file; a film's other streams may put a little before it.
static constexpr int kMaxHeaderBytes = 1024 * 1024;
static constexpr int kHeaderStep = 8 * 1024;

std::unique_ptr<VorbisReader> VorbisReader::OpenMogg(std::unique_ptr<File> file,
                                                     const std::optional<MoggKey>& key) {
    std::unique_ptr<VorbisReader> reader(new VorbisReader(std::move(file)));
    reader->mFailed = !reader->ReadHead(key);
    if (!reader->mFailed) reader->ReadVorbisHeaders();
    return reader;
}

// Without a map, decoding always begins at the front.
std::unique_ptr<VorbisReader> VorbisReader::OpenOgg(std::unique_ptr<File> file) {
    std::unique_ptr<VorbisReader> reader(new VorbisReader(std::move(file)));
    reader->mHead.points = {{0, 0}};
    reader->ReadVorbisHeaders();
    return reader;
}

VorbisReader::VorbisReader(std::unique_ptr<File> file) : mBlocks(std::move(file)) {}

bool VorbisReader::ReadHead(const std::optional<MoggKey>& key) {
    std::vector<unsigned char> head(MoggHeader::kFixedSize);
    if (mBlocks.ReadNow(0, head) != int(head.size())) return false;
    head.resize(MoggHeader::SizeFrom(head, size_t(mBlocks.Size())));
    if (head.empty() || mBlocks.ReadNow(0, head) != int(head.size())) return false;
    if (!mHead.Read(head, size_t(mBlocks.Size()))) return false;
    if (mHead.version == MoggHeader::kPlain) return true;
    if (!key) return false;
    mCipher = std::make_unique<MoggCipher>(*key, mHead.nonce);
    return true;
}

void VorbisReader::ReadVorbisHeaders() {
    const int start = int(mHead.dataOffset);
    for (int at = start; !mDecoder.ReadHeaders();) {
        const std::span<unsigned char> buffer = mDecoder.Buffer(kHeaderStep);
        const int bytes = mBlocks.ReadNow(at, buffer);
        if (bytes == 0 || at - start > kMaxHeaderBytes || mDecoder.Failed()) {
            mFailed = true;
            return;
        }
        if (mCipher) mCipher->Apply(buffer.first(size_t(bytes)));
        mDecoder.Feed(size_t(bytes));
        at += bytes;
    }
    Seek(0);
}

void VorbisReader::Seek(int sample) {
    if (mFailed) return;
    const MoggSeekPoint& point = mHead.PointBefore(uint32_t(std::max(sample, 0)));
    mSkip = std::max(sample, 0) - int(point.sample);
    mBlocks.Seek(int(mHead.dataOffset + point.byte));
    if (mCipher) mCipher->Seek(point.byte);
    mDecoder.Restart();
    mEnded = false;
}

bool VorbisReader::FeedBlock() {
    const std::span<unsigned char> block = mBlocks.Next();
    if (block.empty()) return false;
    if (mCipher) mCipher->Apply(block);
    std::copy(block.begin(), block.end(), mDecoder.Buffer(block.size()).begin());
    mDecoder.Feed(block.size());
    return true;
}

int VorbisReader::Read(std::span<float* const> channels, int offset, int count) {
    int done = 0;
    while (!mFailed && done < count) {
        mSkip -= mDecoder.Skip(mSkip);
        if (mSkip == 0) done += mDecoder.Read(channels, offset + done, count - done);
        if (done == count || FeedBlock()) continue;
        mEnded = mDecoder.Ended() || mBlocks.AtEnd();
        // A file with a map was written whole: without its last page it is damaged.
        mFailed = mEnded && !mDecoder.Ended() && mHead.points.size() > 1;
        break;
    }
    return done;
}
