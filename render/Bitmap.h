#pragma once
// A picture in memory, with its palette and its smaller levels. Pixels lie in plain rows, red first, or in
// one of the console's tiled layouts, which the graphics processor reads as they are.

#include "core/Color.h"

#include <memory>
#include <vector>

class BinStream;

class RndBitmap {
public:
    // The order of the pixels.
    enum Order : int {
        kOrderRows = 0,
        kOrderCompressed = 0x8, // 4 x 4 pixels in 8 bytes
        kOrderCompressedBits = 0x38,
        kOrderTiled = 0x40,
        kOrderIntensity = 0x80,    // brightness alone, which is alpha as well
        kOrderAlphaFollows = 0x100 // behind each level a compressed image whose green is the alpha
    };
    static constexpr int kMaxSize = 4096; // of a side

    RndBitmap() = default;
    RndBitmap(RndBitmap&&) = default;
    RndBitmap& operator=(RndBitmap&&) = default;

    int Width() const { return mWidth; }
    int Height() const { return mHeight; }
    int Bpp() const { return mBpp; }
    int GetOrder() const { return mOrder; }
    int RowBytes() const { return mRowBytes; }
    int PixelBytes() const;   // of this level, without an alpha image
    int PaletteBytes() const; // 0 without a palette
    uint8_t* Pixels() { return mPixels; }
    const uint8_t* Pixels() const { return mPixels; }
    uint8_t* Palette() { return mPalette; }
    int NumMips() const;
    RndBitmap* NextMip() { return mMip.get(); }
    const RndBitmap* NextMip() const { return mMip.get(); }

    void Reset();
    // Over memory of somebody else's when `pixels` is given, else with memory of its own, zeroed. `rowBytes`
    // 0 is the natural length.
    void Create(int width, int height, int rowBytes, int bpp, int order, void* palette, void* pixels,
                void* mip);
    // The same picture with other bits and order.
    void Create(const RndBitmap& from, int bpp, int order);
    void GenerateMips(); // each half the size of the one before, down to 8 pixels

    void PixelColor(int x, int y, uint8_t& r, uint8_t& g, uint8_t& b, uint8_t& a) const;
    void SetPixelColor(int x, int y, uint8_t r, uint8_t g, uint8_t b, uint8_t a);
    void Blit(const RndBitmap& from, int left, int top, int fromLeft, int fromTop, int width, int height);

    // The project's own files and records; false, with the bitmap empty, for one that is damaged.
    void Save(BinStream& stream) const;
    bool Load(BinStream& stream);
    // Windows bitmaps.
    bool LoadBmp(BinStream& stream);
    bool SaveBmp(const char* path) const;

private:
    struct Block;

    bool Compressed() const { return mOrder & kOrderCompressedBits; }
    int LevelBytes() const; // with the alpha image
    int PixelIndex(int x, int y) const;
    void SetPaletteColor(int index, uint8_t r, uint8_t g, uint8_t b, uint8_t a);
    void MakePalette(const RndBitmap& from);
    void Compress(const RndBitmap& from);

    uint16_t mWidth = 0, mHeight = 0;
    uint16_t mRowBytes = 0;
    uint8_t mBpp = 32;
    int mOrder = 0;
    uint8_t* mPixels = nullptr;
    uint8_t* mPalette = nullptr;
    std::vector<uint8_t> mOwn; // palette and pixels, unless they are somebody else's
    std::unique_ptr<RndBitmap> mMip;
};
