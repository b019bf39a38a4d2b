#pragma once
// A raw film: frames of one size, ready for the graphics processor, one after the other.

#include <cstdint>
#include <vector>

class BinStream;

class SIVideo {
public:
    static constexpr int kMagic = 0x5349565F;
    static constexpr int kCompressed = 8; // the order of the pixels: 4 bits each, else 8

    void Reset();
    // The header, and with it all frames unless only the header is wanted. False, and empty, when it is
    // damaged.
    bool Load(BinStream& stream, bool headerOnly);

    int Width() const { return mWidth; }
    int Height() const { return mHeight; }
    int NumFrames() const { return mNumFrames; }
    int GetOrder() const { return mOrder; }
    int Bpp() const { return mOrder == kCompressed ? 4 : 8; }
    int FrameSize() const { return mWidth * mHeight * Bpp() / 8; }
    const uint8_t* Frame(int i) const; // null without frames in memory

private:
    int mWidth = 0, mHeight = 0, mNumFrames = 0, mOrder = 0;
    std::vector<uint8_t> mFrames;
};
