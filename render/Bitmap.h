#pragma once
// A picture in memory, with its palette and its smaller levels. Pixels lie in plain rows, red first, or in
// one of the console's tiled layouts, which the graphics processor reads as they are.

#include "platform/GXTypes.h"

#include <memory>
#include <vector>

class BinStream;

class RndBitmap {
public:
    // The order of the pixels.
    enum Order : int {
        kOrderRows = 0,
        kOrderCompressed = 0x8, // 4 x 4 pixels in 8 bytes; always tiled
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
    int RowBytes() const { return mRowBytes; } // of plain rows
    int PixelBytes() const;                    // of this level, without an alpha image
    int LevelBytes() const;                    // with it
    int PaletteBytes() const;                  // 0 without a palette
    uint8_t* Pixels() { return mPixels; }
    const uint8_t* Pixels() const { return mPixels; }
    uint8_t* Palette() { return mPalette; }
    const uint8_t* Palette() const { return mPalette; }
    int NumMips() const;
    RndBitmap* NextMip() { return mMip.get(); }
    const RndBitmap* NextMip() const { return mMip.get(); }

    void Reset();
    // A view of somebody else's memory when `pixels` is given, else with memory of its own, zeroed.
    // `rowBytes` 0 is the natural length.
    void Create(int width, int height, int rowBytes, int bpp, int order, void* palette, void* pixels);
    // The same picture with other bits and another order.
    void Create(const RndBitmap& from, int bpp, int order);
    void GenerateMips(); // each half the size of the one before, down to 8 pixels

    void PixelColor(int x, int y, uint8_t& r, uint8_t& g, uint8_t& b, uint8_t& a) const;
    void SetPixelColor(int x, int y, uint8_t r, uint8_t g, uint8_t b, uint8_t a);
    // The same as one value. Where there is a palette, a colour takes the nearest of its entries.
    GXColor Pixel(int x, int y) const;
    void SetPixel(int x, int y, GXColor color);
    void SetPixels(const GXColor* pixels); // all of them, in rows

    // Records and files of pictures; false, and empty, for a damaged one.
    void Save(BinStream& stream) const;
    bool Load(BinStream& stream);
    // Windows bitmaps.
    bool LoadBmp(BinStream& stream);
    bool SaveBmp(const char* path) const;

private:
    struct Place {
        uint8_t* mByte;
        int mShift; // of a 4-bit pixel
    };

    bool Compressed() const { return mOrder & kOrderCompressedBits; }
    bool Tiled() const { return mOrder & (kOrderTiled | kOrderCompressedBits); }
    bool HasPalette() const { return mBpp <= 8 && !(mOrder & (kOrderCompressedBits | kOrderIntensity)); }
    GXTexFmt TileFormat() const;
    Place PlaceOf(int x, int y) const;
    uint8_t* BlockOf(int x, int y, bool alpha) const;
    GXColor PaletteColor(int index) const;
    void SetPaletteColor(int index, GXColor color);
    int SmallValue(int x, int y) const; // of a pixel of 4 or 8 bits
    void SetSmallValue(int x, int y, int value);
    void CopyIndexed(const RndBitmap& from);
    void SetPaletteFor(const RndBitmap& from);
    void Compress(const RndBitmap& from);
    static bool Sound(int width, int height, int bpp, int order);

    int mWidth = 0, mHeight = 0;
    int mRowBytes = 0;
    int mBpp = 32;
    int mOrder = 0;
    uint8_t* mPixels = nullptr;
    uint8_t* mPalette = nullptr;
    std::vector<uint8_t> mOwn; // palette and pixels, unless they are somebody else's
    std::unique_ptr<RndBitmap> mMip;
};
