#include "render/SIVideo.h"

#include "core/BinStream.h"

namespace {

constexpr int kMaxSize = 4096;

} // namespace

void SIVideo::Reset() { *this = SIVideo(); }

const uint8_t* SIVideo::Frame(int i) const {
    return i >= 0 && i < mNumFrames && !mFrames.empty() ? &mFrames[std::size_t(i) * FrameSize()] : nullptr;
}

// The oldest films have no magic: they begin with the width and end their header with five words that nobody
// reads.
bool SIVideo::Load(BinStream& stream, bool headerOnly) {
    Reset();
    int first;
    stream >> first;
    if (first == kMagic) {
        int version;
        stream >> version >> mWidth >> mHeight >> mNumFrames >> mOrder;
    } else {
        mWidth = first;
        mOrder = kCompressed;
        stream >> mHeight >> mNumFrames;
        stream.Skip(5 * 4);
    }
    const bool sound = !stream.Fail() && mWidth > 0 && mHeight > 0 && mWidth <= kMaxSize &&
                       mHeight <= kMaxSize && mNumFrames > 0 &&
                       int64_t(mNumFrames) * FrameSize() <= stream.Remaining();
    if (!sound) return Reset(), false;
    if (headerOnly) return true;
    mFrames.resize(std::size_t(mNumFrames) * FrameSize());
    stream.Read(mFrames.data(), int(mFrames.size()));
    return true;
}
