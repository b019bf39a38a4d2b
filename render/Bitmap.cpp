#include "render/Bitmap.h"

#include "core/BinStream.h"
#include "core/FileStream.h"
#include "platform/GXTexels.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace {

constexpr uint8_t kBitmapRevision = 1;
constexpr int kHeaderPadding = 19; // to 32 bytes
constexpr int kMaxMips = 12;

// 0 for the same colour.
int Difference(GXColor a, GXColor b) {
    const int r = a.r - b.r, g = a.g - b.g, blue = a.b - b.b, alpha = a.a - b.a;
    return r * r + g * g + blue * blue + alpha * alpha;
}

// Alpha and red lie in the first half of a tile, green and blue in the second.
void WriteTiled32(uint8_t* pixel, GXColor color) {
    pixel[0] = color.a, pixel[1] = color.r, pixel[32] = color.g, pixel[33] = color.b;
}

} // namespace

// ---- Layout

// A view or record with other values has no pixels to speak of.
bool RndBitmap::Sound(int width, int height, int bpp, int order) {
    if (width <= 0 || height <= 0 || width > kMaxSize || height > kMaxSize) return false;
    if (order & kOrderCompressedBits) return bpp == 4;
    return bpp == 4 || bpp == 8 || (!(order & kOrderIntensity) && (bpp == 16 || bpp == 24 || bpp == 32));
}

GXTexFmt RndBitmap::TileFormat() const {
    if (Compressed()) return GX_TF_CMPR;
    return mBpp == 4 ? GX_TF_I4 : mBpp == 8 ? GX_TF_I8 : mBpp == 16 ? GX_TF_RGB565 : GX_TF_RGBA8;
}

int RndBitmap::PixelBytes() const {
    if (!Tiled()) return mRowBytes * mHeight;
    const GXTile tile = GXTileOf(TileFormat());
    return (mWidth + tile.mWidth - 1) / tile.mWidth * ((mHeight + tile.mHeight - 1) / tile.mHeight) *
           tile.mBytes;
}

int RndBitmap::LevelBytes() const { return mOrder & kOrderAlphaFollows ? 2 * PixelBytes() : PixelBytes(); }
int RndBitmap::PaletteBytes() const { return HasPalette() ? (1 << mBpp) * (Tiled() ? 2 : 4) : 0; }

RndBitmap::Place RndBitmap::PlaceOf(int x, int y) const {
    if (!Tiled()) return {mPixels + y * mRowBytes + x * mBpp / 8, x & 1 ? 0 : 4};
    const GXTile tile = GXTileOf(TileFormat());
    const int across = (mWidth + tile.mWidth - 1) / tile.mWidth;
    uint8_t* start = mPixels + (y / tile.mHeight * across + x / tile.mWidth) * tile.mBytes;
    const int inside = y % tile.mHeight * tile.mWidth + x % tile.mWidth;
    return {start + inside * std::min(mBpp, 16) / 8, inside & 1 ? 0 : 4}; // 32 bits are two halves of a tile
}

uint8_t* RndBitmap::BlockOf(int x, int y, bool alpha) const {
    const int tile = y / 8 * ((mWidth + 7) / 8) + x / 8, block = (y / 4 & 1) * 2 + (x / 4 & 1);
    return mPixels + (alpha ? PixelBytes() : 0) + tile * 32 + block * 8;
}

int RndBitmap::NumMips() const {
    int count = 0;
    for (const RndBitmap* mip = NextMip(); mip; mip = mip->NextMip()) ++count;
    return count;
}

// ---- Making pictures

void RndBitmap::Reset() { *this = RndBitmap(); }

void RndBitmap::Create(int width, int height, int rowBytes, int bpp, int order, void* palette, void* pixels) {
    Reset();
    if (!Sound(width, height, bpp, order)) return;
    mWidth = width;
    mHeight = height;
    mBpp = bpp;
    mOrder = order;
    mRowBytes = std::max((width * bpp + 7) / 8, rowBytes);
    if (!pixels) {
        mOwn.assign(PaletteBytes() + LevelBytes(), 0);
        palette = mOwn.data();
        pixels = mOwn.data() + PaletteBytes();
    }
    mPixels = static_cast<uint8_t*>(pixels);
    mPalette = PaletteBytes() ? static_cast<uint8_t*>(palette) : nullptr;
}

void RndBitmap::Create(const RndBitmap& from, int bpp, int order) {
    RndBitmap made;
    made.Create(from.mWidth, from.mHeight, 0, bpp, order, nullptr, nullptr);
    if (made.mPixels && from.mBpp == bpp && from.mOrder == order && from.mRowBytes == made.mRowBytes) {
        std::copy_n(from.mPixels, from.LevelBytes(), made.mPixels);
        if (from.mPalette) std::copy_n(from.mPalette, from.PaletteBytes(), made.mPalette);
    } else if (made.Compressed()) {
        made.Compress(from);
    } else if (made.HasPalette() && !from.Compressed() && from.mBpp <= bpp) {
        made.CopyIndexed(from);
    } else {
        if (made.HasPalette()) made.SetPaletteFor(from);
        for (int y = 0; y < made.mHeight; ++y)
            for (int x = 0; x < made.mWidth; ++x) made.SetPixel(x, y, from.Pixel(x, y));
    }
    if (from.mMip) {
        made.mMip = std::make_unique<RndBitmap>();
        made.mMip->Create(*from.mMip, bpp, order);
    }
    *this = std::move(made);
}

void RndBitmap::GenerateMips() {
    mMip.reset();
    if (mWidth < 16 || mHeight < 16) return;
    RndBitmap half;
    half.Create(mWidth / 2, mHeight / 2, 0, 32, kOrderRows, nullptr, nullptr);
    for (int y = 0; y < half.mHeight; ++y)
        for (int x = 0; x < half.mWidth; ++x) {
            int sum[4] = {2, 2, 2, 2}; // rounds to the nearest
            for (int i = 0; i < 4; ++i) {
                const GXColor color = Pixel(2 * x + (i & 1), 2 * y + (i >> 1));
                sum[0] += color.r, sum[1] += color.g, sum[2] += color.b, sum[3] += color.a;
            }
            half.SetPixel(
                x, y, {uint8_t(sum[0] / 4), uint8_t(sum[1] / 4), uint8_t(sum[2] / 4), uint8_t(sum[3] / 4)});
        }
    half.GenerateMips();
    mMip = std::make_unique<RndBitmap>();
    mMip->Create(half, mBpp, mOrder);
}

// ---- Pixels

// A picture of brightness alone counts as having a palette of greys.
GXColor RndBitmap::PaletteColor(int index) const {
    if (mOrder & kOrderIntensity) {
        const auto grey = uint8_t(mBpp == 4 ? index * 17 : index);
        return {grey, grey, grey, grey};
    }
    if (!mPalette) return {};
    if (Tiled()) return GXFromRGB5A3(GXRead16(mPalette + 2 * index));
    const uint8_t* entry = mPalette + 4 * index;
    return {entry[0], entry[1], entry[2], entry[3]};
}

void RndBitmap::SetPaletteColor(int index, GXColor color) {
    if (Tiled())
        GXWrite16(mPalette + 2 * index, GXToRGB5A3(color));
    else
        std::memcpy(mPalette + 4 * index, &color, sizeof color);
}

int RndBitmap::SmallValue(int x, int y) const {
    const auto [byte, shift] = PlaceOf(x, y);
    return mBpp == 4 ? *byte >> shift & 15 : *byte;
}

void RndBitmap::SetSmallValue(int x, int y, int value) {
    const auto [byte, shift] = PlaceOf(x, y);
    *byte = uint8_t(mBpp == 4 ? (*byte & ~(15 << shift)) | value << shift : value);
}

// The palette has room for every value of the other picture, so no colour needs to be searched for.
void RndBitmap::CopyIndexed(const RndBitmap& from) {
    for (int i = 0; i < 1 << from.mBpp; ++i) SetPaletteColor(i, from.PaletteColor(i));
    for (int y = 0; y < mHeight; ++y)
        for (int x = 0; x < mWidth; ++x) SetSmallValue(x, y, from.SmallValue(x, y));
}

GXColor RndBitmap::Pixel(int x, int y) const {
    if (!mPixels || x < 0 || y < 0 || x >= mWidth || y >= mHeight) return {};
    if (Compressed()) {
        GXColor block[16], alpha[16];
        GXReadBlock(BlockOf(x, y, false), block);
        GXColor color = block[y % 4 * 4 + x % 4];
        if (!(mOrder & kOrderAlphaFollows)) return color;
        GXReadBlock(BlockOf(x, y, true), alpha);
        color.a = alpha[y % 4 * 4 + x % 4].g;
        return color;
    }
    if (mBpp <= 8) return PaletteColor(SmallValue(x, y));
    const uint8_t* const byte = PlaceOf(x, y).mByte;
    if (mBpp == 16) return GXFromRGB565(GXRead16(byte));
    if (Tiled()) return {byte[1], byte[32], byte[33], byte[0]};
    return {byte[0], byte[1], byte[2], mBpp == 32 ? byte[3] : uint8_t(255)};
}

void RndBitmap::SetPixel(int x, int y, GXColor color) {
    if (!mPixels || x < 0 || y < 0 || x >= mWidth || y >= mHeight) return;
    const auto changeBlock = [&](bool alpha, GXColor value) {
        GXColor block[16];
        GXReadBlock(BlockOf(x, y, alpha), block);
        block[y % 4 * 4 + x % 4] = value;
        GXWriteBlock(BlockOf(x, y, alpha), block);
    };
    if (Compressed()) {
        const bool apart = mOrder & kOrderAlphaFollows;
        changeBlock(false, apart ? GXColor{color.r, color.g, color.b, 255} : color);
        if (apart) changeBlock(true, {color.a, color.a, color.a, 255});
        return;
    }
    uint8_t* const byte = PlaceOf(x, y).mByte;
    if (mBpp <= 8) {
        int value = (color.r * 77 + color.g * 150 + color.b * 29) >> (mBpp == 4 ? 12 : 8);
        if (!(mOrder & kOrderIntensity)) {
            value = 0;
            for (int i = 1; i < 1 << mBpp; ++i)
                if (Difference(PaletteColor(i), color) < Difference(PaletteColor(value), color)) value = i;
        }
        SetSmallValue(x, y, value);
    } else if (mBpp == 16) {
        GXWrite16(byte, GXToRGB565(color));
    } else if (Tiled()) {
        WriteTiled32(byte, color);
    } else {
        std::memcpy(byte, &color, mBpp / 8);
    }
}

// Films fill tiles of 32 bits, many times a second.
void RndBitmap::SetPixels(const GXColor* pixels) {
    const bool films = Tiled() && !Compressed() && mBpp == 32;
    for (int y = 0; y < mHeight; ++y) {
        uint8_t* byte = nullptr;
        for (int x = 0; x < mWidth; ++x, byte += 2) {
            const GXColor color = *pixels++;
            if (!films) {
                SetPixel(x, y, color);
                continue;
            }
            if (x % 4 == 0) byte = PlaceOf(x, y).mByte;
            WriteTiled32(byte, color);
        }
    }
}

void RndBitmap::PixelColor(int x, int y, uint8_t& r, uint8_t& g, uint8_t& b, uint8_t& a) const {
    const GXColor color = Pixel(x, y);
    r = color.r, g = color.g, b = color.b, a = color.a;
}
void RndBitmap::SetPixelColor(int x, int y, uint8_t r, uint8_t g, uint8_t b, uint8_t a) {
    SetPixel(x, y, {r, g, b, a});
}

void RndBitmap::Compress(const RndBitmap& from) {
    const bool apart = mOrder & kOrderAlphaFollows;
    for (int top = 0; top < mHeight; top += 4)
        for (int left = 0; left < mWidth; left += 4) {
            GXColor block[16], alpha[16];
            for (int i = 0; i < 16; ++i) { // the last row and column go on beyond the edge
                block[i] = from.Pixel(std::min(left + i % 4, mWidth - 1), std::min(top + i / 4, mHeight - 1));
                alpha[i] = {block[i].a, block[i].a, block[i].a, 255};
                if (apart) block[i].a = 255;
            }
            GXWriteBlock(BlockOf(left, top, false), block);
            if (apart) GXWriteBlock(BlockOf(left, top, true), alpha);
        }
}

namespace {

int Channel(const GXColor& color, int channel) { return (&color.r)[channel]; }

auto ByChannel(int channel) {
    return [=](const GXColor& a, const GXColor& b) { return Channel(a, channel) < Channel(b, channel); };
}

// Pixels that are to share one colour of a palette, and the longest side of the box around their colours.
struct ColorBox {
    explicit ColorBox(std::span<GXColor> pixels) : mPixels(pixels) {
        for (int channel = 0; channel < 4; ++channel) {
            const auto [low, high] = std::minmax_element(pixels.begin(), pixels.end(), ByChannel(channel));
            const int length = Channel(*high, channel) - Channel(*low, channel);
            if (length > mLength) mLength = length, mLongest = channel;
        }
    }

    // Keeps the lower half of its pixels along that side, and gives the others away.
    ColorBox Split() {
        const std::span<GXColor> all = mPixels;
        const size_t half = all.size() / 2;
        std::nth_element(all.begin(), all.begin() + half, all.end(), ByChannel(mLongest));
        *this = ColorBox(all.first(half));
        return ColorBox(all.subspan(half));
    }

    GXColor Mean() const {
        const auto mean = [&](int channel) {
            size_t sum = 0;
            for (const GXColor& pixel : mPixels) sum += Channel(pixel, channel);
            return uint8_t(sum / mPixels.size());
        };
        return {mean(0), mean(1), mean(2), mean(3)};
    }

    std::span<GXColor> mPixels;
    int mLongest = 0, mLength = 0;
};

} // namespace

// Median cut: the box of colours that is longest on one side is split in the middle of its pixels, until
// there are as many boxes as the palette has entries.
void RndBitmap::SetPaletteFor(const RndBitmap& from) {
    std::vector<GXColor> pixels;
    for (int y = 0; y < from.mHeight; ++y)
        for (int x = 0; x < from.mWidth; ++x) pixels.push_back(from.Pixel(x, y));

    std::vector<ColorBox> boxes = {ColorBox(pixels)};
    while (int(boxes.size()) < 1 << mBpp) {
        ColorBox& longest = *std::ranges::max_element(boxes, {}, &ColorBox::mLength);
        if (longest.mLength == 0) break;
        boxes.push_back(longest.Split());
    }
    for (size_t i = 0; i < boxes.size(); ++i) SetPaletteColor(int(i), boxes[i].Mean());
}

// ---- Records

void RndBitmap::Save(BinStream& stream) const {
    stream << kBitmapRevision << uint8_t(mBpp) << mOrder << uint8_t(NumMips());
    stream << uint16_t(mWidth) << uint16_t(mHeight) << uint16_t(mRowBytes);
    for (int i = 0; i < kHeaderPadding; ++i) stream << uint8_t(0);
    if (mPalette) stream.Write(mPalette, PaletteBytes());
    for (const RndBitmap* level = this; level; level = level->NextMip())
        if (level->mPixels) stream.Write(level->mPixels, level->LevelBytes());
}

// Each level must be there whole before memory is taken for it. The levels share the first one's palette.
bool RndBitmap::Load(BinStream& stream) {
    Reset();
    uint8_t revision, bpp, mips;
    int order;
    uint16_t width, height, rowBytes;
    stream >> revision >> bpp >> order >> mips >> width >> height >> rowBytes;
    stream.Skip(kHeaderPadding);
    if (stream.Fail()) return false;
    if (width == 0 && height == 0) return true;
    if (revision != kBitmapRevision || mips > kMaxMips || !Sound(width, height, bpp, order))
        return stream.SetFail(), false;

    RndBitmap* level = this;
    for (int i = 0; i <= mips; ++i) {
        const auto create = [&](void* pixels) {
            level->Create(std::max(width >> i, 1), std::max(height >> i, 1), i ? 0 : rowBytes, bpp, order,
                          nullptr, pixels);
        };
        create(&revision); // a view of no pixels, to know its size
        if (level->LevelBytes() > stream.Remaining()) {
            Reset();
            return stream.SetFail(), false;
        }
        create(nullptr);
        if (i == 0 && mPalette) stream.Read(mPalette, PaletteBytes());
        if (i > 0 && mPalette) std::memcpy(level->mPalette, mPalette, PaletteBytes());
        stream.Read(level->mPixels, level->LevelBytes());
        if (i == mips) break;
        level->mMip = std::make_unique<RndBitmap>();
        level = level->mMip.get();
    }
    return !stream.Fail();
}

// ---- Windows bitmaps

namespace {

struct BmpHeader {
    int mStart = 0, mWidth = 0, mHeight = 0, mBpp = 0, mColors = 0;
    bool mTopFirst = false;
    GXColor mPalette[256] = {};
};

// Only what nearly everybody writes: no compression, and masks that leave the usual order.
bool ReadBmpHeader(BinStream& stream, BmpHeader& header) {
    uint8_t magic[2];
    int fileSize, reserved, headerSize, compression, imageSize, dotsX, dotsY, important;
    uint16_t planes, bpp;
    stream >> magic[0] >> magic[1] >> fileSize >> reserved >> header.mStart;
    stream >> headerSize >> header.mWidth >> header.mHeight >> planes >> bpp >> compression;
    stream >> imageSize >> dotsX >> dotsY >> header.mColors >> important;
    if (stream.Fail() || magic[0] != 'B' || magic[1] != 'M' || headerSize < 40 || headerSize > 256)
        return false;
    stream.Skip(headerSize - 40);
    header.mBpp = bpp;
    header.mTopFirst = header.mHeight < 0;
    if (header.mTopFirst && header.mHeight != INT32_MIN) header.mHeight = -header.mHeight;
    const bool plain = compression == 0 || (compression == 3 && bpp == 32);
    return plain && (bpp == 4 || bpp == 8 || bpp == 24 || bpp == 32);
}

void ReadBmpPalette(BinStream& stream, BmpHeader& header) {
    if (header.mBpp > 8) return;
    const int most = 1 << header.mBpp;
    const int count = header.mColors > 0 ? std::min(header.mColors, most) : most;
    for (GXColor& color : std::span(header.mPalette, count)) {
        uint8_t unused;
        stream >> color.b >> color.g >> color.r >> unused;
        color.a = 255;
    }
}

GXColor BmpPixel(const BmpHeader& header, const uint8_t* row, int x) {
    const uint8_t* const at = row + x * header.mBpp / 8;
    if (header.mBpp <= 8) return header.mPalette[header.mBpp == 8 ? *at : *at >> (x & 1 ? 0 : 4) & 15];
    return {at[2], at[1], at[0], header.mBpp == 32 ? at[3] : uint8_t(255)};
}

} // namespace

bool RndBitmap::LoadBmp(BinStream& stream) {
    Reset();
    const int start = stream.Tell();
    BmpHeader header;
    if (!ReadBmpHeader(stream, header)) return false;
    ReadBmpPalette(stream, header);
    const int64_t rowBytes = (int64_t(header.mWidth) * header.mBpp + 31) / 32 * 4;
    if (!Sound(header.mWidth, header.mHeight, 32, kOrderRows)) return false;
    stream.Seek(start + header.mStart, BinStream::kSeekBegin);
    if (stream.Fail() || rowBytes * header.mHeight > stream.Remaining()) return false;

    RndBitmap made;
    made.Create(header.mWidth, header.mHeight, 0, header.mBpp == 32 ? 32 : 24, kOrderRows, nullptr, nullptr);
    std::vector<uint8_t> row(rowBytes);
    bool anyAlpha = false;
    for (int i = 0; i < header.mHeight; ++i) {
        stream.Read(row.data(), int(rowBytes));
        const int y = header.mTopFirst ? i : header.mHeight - 1 - i;
        for (int x = 0; x < header.mWidth; ++x) {
            const GXColor color = BmpPixel(header, row.data(), x);
            anyAlpha |= color.a != 0;
            made.SetPixel(x, y, color);
        }
    }
    // Many programs leave the fourth byte zero and mean an opaque picture.
    if (!anyAlpha) made.Create(made, 24, kOrderRows);
    *this = std::move(made);
    return !stream.Fail();
}

bool RndBitmap::SaveBmp(const char* path) const {
    FileStream file(path, FileStream::kWrite, kLittleEndian);
    if (file.Fail()) return false;
    constexpr int kStart = 54;
    const int rowBytes = mWidth * 4;
    file << uint8_t('B') << uint8_t('M') << kStart + rowBytes * mHeight << 0 << kStart;
    file << 40 << mWidth << mHeight << uint16_t(1) << uint16_t(32) << 0 << rowBytes * mHeight << 0 << 0 << 0
         << 0;
    std::vector<uint8_t> row(rowBytes);
    for (int y = mHeight - 1; y >= 0; --y) {
        for (int x = 0; x < mWidth; ++x) {
            const GXColor color = Pixel(x, y);
            const uint8_t bytes[4] = {color.b, color.g, color.r, color.a};
            std::memcpy(&row[x * 4], bytes, 4);
        }
        file.Write(row.data(), rowBytes);
    }
    file.Flush();
    return !file.Fail();
}
