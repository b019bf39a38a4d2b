// Textures keep their texels in the console's tiled formats. The first draw after a store decodes them into
// an OpenGL texture, which is found again by the address of the texels; copies from the frame buffer go into
// the same textures without passing through memory.

#include "platform/GXState.h"
#include "platform/GXTexels.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <utility>
#include <vector>

namespace gx {

namespace {

using Pixel = GXColor; // four bytes, as OpenGL reads them

size_t LevelBytes(int width, int height, GXTexFmt format) {
    const GXTile tile = GXTileOf(format);
    return size_t((width + tile.mWidth - 1) / tile.mWidth) * ((height + tile.mHeight - 1) / tile.mHeight) *
           tile.mBytes;
}

// ---- Decoding. Each function gives the texel (x, y) of a tile.

void DecodeCompressedTile(const uint8_t* tile, Pixel* out) {
    for (int part = 0; part < 4; ++part) {
        Pixel block[16];
        GXReadBlock(tile + 8 * part, block);
        Pixel* corner = out + (part >> 1) * 4 * 8 + (part & 1) * 4;
        for (int y = 0; y < 4; ++y) std::copy_n(block + 4 * y, 4, corner + 8 * y);
    }
}

void DecodeTile(const uint8_t* tile, GXTexFmt format, const Pixel* palette, Pixel* out) {
    const auto grey = [](int value) {
        return Pixel{uint8_t(value), uint8_t(value), uint8_t(value), uint8_t(value)};
    };
    switch (format) {
    case GX_TF_I4:
        for (int i = 0; i < 64; ++i) out[i] = grey((tile[i / 2] >> (i & 1 ? 0 : 4) & 15) * 17);
        break;
    case GX_TF_C4:
        for (int i = 0; i < 64; ++i) out[i] = palette[tile[i / 2] >> (i & 1 ? 0 : 4) & 15];
        break;
    case GX_TF_I8:
        for (int i = 0; i < 32; ++i) out[i] = grey(tile[i]);
        break;
    case GX_TF_C8:
        for (int i = 0; i < 32; ++i) out[i] = palette[tile[i]];
        break;
    case GX_TF_RGB565:
        for (int i = 0; i < 16; ++i) out[i] = GXFromRGB565(GXRead16(tile + 2 * i));
        break;
    case GX_TF_RGB5A3:
        for (int i = 0; i < 16; ++i) out[i] = GXFromRGB5A3(GXRead16(tile + 2 * i));
        break;
    case GX_TF_RGBA8: // alpha and red of the sixteen texels, then green and blue
        for (int i = 0; i < 16; ++i)
            out[i] = {tile[2 * i + 1], tile[32 + 2 * i], tile[33 + 2 * i], tile[2 * i]};
        break;
    case GX_TF_CMPR:
        DecodeCompressedTile(tile, out);
        break;
    default: // depth comes from the frame buffer alone
        std::fill(out, out + 16, Pixel());
    }
}

void DecodeLevel(const uint8_t* texels, int width, int height, GXTexFmt format, const Pixel* palette,
                 std::vector<Pixel>& out) {
    const GXTile tile = GXTileOf(format);
    out.resize(size_t(width) * height);
    Pixel decoded[64];
    for (int top = 0; top < height; top += tile.mHeight)
        for (int left = 0; left < width; left += tile.mWidth, texels += tile.mBytes) {
            DecodeTile(texels, format, palette, decoded);
            const int columns = std::min(tile.mWidth, width - left),
                      rows = std::min(tile.mHeight, height - top);
            for (int y = 0; y < rows; ++y)
                std::copy_n(decoded + y * tile.mWidth, columns, &out[size_t(top + y) * width + left]);
        }
}

// ---- Pictures

struct Image {
    const void* mPixels = nullptr;
    int mWidth = 0, mHeight = 0, mLevels = 0;
    GXTexFmt mFormat = GX_TF_I4;
    Picture mPicture; // larger than the texels say while it holds a copy from a finer frame buffer
    bool mStale = true;
    bool mCopied = false, mHalved = false; // the texels in memory are older than the picture; see CopyTarget
    size_t mPaletteHash = 0;

    bool Fits(const void* pixels, int width, int height, GXTexFmt format, int levels) const {
        return mPixels == pixels && mWidth == width && mHeight == height && mFormat == format &&
               mLevels == levels;
    }
};

std::vector<Image> sImages;
std::vector<int> sFreeImages;
std::map<const void*, int> sImageAt;

struct Palette {
    Pixel mColor[256] = {};
    size_t mHash = 0;
};
Palette sPalette[16];

bool HasPalette(GXTexFmt format) { return format == GX_TF_C4 || format == GX_TF_C8; }

void Resize(Image& image, int width, int height) {
    Picture& picture = image.mPicture;
    if (picture.mWidth == width && picture.mHeight == height) return;
    picture = {picture.mTexture, width, height};
    BindForChange(picture.mTexture);
    for (int level = 0; level < image.mLevels; ++level)
        AllocateLevel(level, IsDepth(image.mFormat), std::max(width >> level, 1),
                      std::max(height >> level, 1));
}

void Allocate(Image& image) {
    glGenTextures(1, &image.mPicture.mTexture);
    Resize(image, image.mWidth, image.mHeight);
    // These have no alpha plane; a copy from the frame buffer brings coverage along.
    if (image.mFormat == GX_TF_RGB565) glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_A, GL_ONE);
}

void Forget(int index) {
    Image& image = sImages[index];
    DeleteTexture(image.mPicture.mTexture);
    sImageAt.erase(image.mPixels);
    image = Image();
    sFreeImages.push_back(index);
}

int FindImage(const void* pixels, int width, int height, GXTexFmt format, int levels) {
    const auto found = sImageAt.find(pixels);
    if (found != sImageAt.end()) {
        const int index = found->second;
        if (sImages[index].Fits(pixels, width, height, format, levels)) return index;
        Forget(index);
    }
    if (sFreeImages.empty()) {
        sFreeImages.push_back(int(sImages.size()));
        sImages.emplace_back();
    }
    const int index = sFreeImages.back();
    sFreeImages.pop_back();
    Image& image = sImages[index];
    image.mPixels = pixels;
    image.mWidth = width;
    image.mHeight = height;
    image.mFormat = format;
    image.mLevels = levels;
    Allocate(image);
    sImageAt[pixels] = index;
    return index;
}

void Decode(Image& image, const Palette& palette) {
    image.mStale = image.mCopied = false;
    Resize(image, image.mWidth, image.mHeight);
    image.mPaletteHash = palette.mHash;
    if (IsDepth(image.mFormat)) return;
    static std::vector<Pixel> sPixels;
    BindForChange(image.mPicture.mTexture);
    const uint8_t* texels = static_cast<const uint8_t*>(image.mPixels);
    for (int level = 0; level < image.mLevels; ++level) {
        const int width = std::max(image.mWidth >> level, 1), height = std::max(image.mHeight >> level, 1);
        DecodeLevel(texels, width, height, image.mFormat, palette.mColor, sPixels);
        glTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, sPixels.data());
        texels += LevelBytes(width, height, image.mFormat);
    }
}

// ---- From a copy back to memory

void EncodeTexel(uint8_t* tile, int index, GXTexFmt format, Pixel color) {
    switch (format) {
    case GX_TF_I8:
        tile[index] = color.r;
        break;
    case GX_TF_RGB565:
        GXWrite16(tile + 2 * index, GXToRGB565(color));
        break;
    case GX_TF_RGBA8:
        GXWrite16(tile + 2 * index, color.a << 8 | color.r);
        GXWrite16(tile + 32 + 2 * index, color.g << 8 | color.b);
        break;
    default: // depth is read by draws alone
        break;
    }
}

// Of a finer picture each texel takes the pixel in its middle.
void Encode(Image& image) {
    if (!std::exchange(image.mCopied, false) || IsDepth(image.mFormat)) return;
    const Picture& picture = image.mPicture;
    std::vector<Pixel> pixels(size_t(picture.mWidth) * picture.mHeight);
    BindForChange(picture.mTexture);
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());

    const GXTile tile = GXTileOf(image.mFormat);
    const int tilesAcross = (image.mWidth + tile.mWidth - 1) / tile.mWidth;
    auto* const texels = static_cast<uint8_t*>(const_cast<void*>(image.mPixels)); // GXCopyTex was given them
    for (int y = 0; y < image.mHeight; ++y) {
        const Pixel* const row =
            &pixels[size_t((2 * y + 1) * picture.mHeight / (2 * image.mHeight)) * picture.mWidth];
        for (int x = 0; x < image.mWidth; ++x)
            EncodeTexel(texels + (y / tile.mHeight * tilesAcross + x / tile.mWidth) * tile.mBytes,
                        y % tile.mHeight * tile.mWidth + x % tile.mWidth, image.mFormat,
                        row[(2 * x + 1) * picture.mWidth / (2 * image.mWidth)]);
    }
}

template <class F> void ForImagesIn(const void* address, size_t bytes, F function) {
    auto found = sImageAt.lower_bound(address);
    if (found != sImageAt.begin()) {
        const auto before = std::prev(found);
        const Image& image = sImages[before->second];
        const size_t size =
            GXGetTexBufferSize(image.mWidth, image.mHeight, image.mFormat, image.mLevels > 1, image.mLevels);
        if (static_cast<const uint8_t*>(image.mPixels) + size > address) found = before;
    }
    const void* end = static_cast<const uint8_t*>(address) + bytes;
    while (found != sImageAt.end() && found->first < end) function((found++)->second);
}

} // namespace

void ImagesStored(const void* address, size_t bytes) {
    ForImagesIn(address, bytes, [](int index) {
        sImages[index].mStale = true;
        sImages[index].mCopied = false;
    });
}

void ImagesReleased(const void* address, size_t bytes) { ForImagesIn(address, bytes, Forget); }

void AllocateLevel(int level, bool depth, int width, int height) {
    if (depth)
        glTexImage2D(GL_TEXTURE_2D, level, GL_DEPTH_COMPONENT24, width, height, 0, GL_DEPTH_COMPONENT,
                     GL_UNSIGNED_INT, nullptr);
    else
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, level);
}

GLuint FindSampler(const GXTexObj& texture) {
    static GLuint sSamplers[3][3][3][2];
    GLuint& sampler =
        sSamplers[texture.mWrapS][texture.mWrapT][texture.mMinFilter][texture.mMagFilter != GX_NEAR];
    if (sampler) return sampler;
    constexpr GLint kWrap[] = {GL_CLAMP_TO_EDGE, GL_REPEAT, GL_MIRRORED_REPEAT};
    constexpr GLint kMinFilter[] = {GL_NEAREST, GL_LINEAR, GL_LINEAR_MIPMAP_NEAREST};
    glGenSamplers(1, &sampler);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, kWrap[texture.mWrapS]);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_T, kWrap[texture.mWrapT]);
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, kMinFilter[texture.mMinFilter]);
    glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER,
                        texture.mMagFilter == GX_NEAR ? GL_NEAREST : GL_LINEAR);
    return sampler;
}

Picture CopyTarget(const void* pixels, int width, int height, GXTexFmt format, bool halved) {
    Image& image = sImages[FindImage(pixels, width, height, format, 1)];
    image.mStale = false;
    image.mCopied = true;
    image.mHalved |= halved;
    const Rect size = image.mHalved ? Rect{0, 0, width, height} : ToPixels(0, 0, float(width), float(height));
    Resize(image, size.mWidth, size.mHeight);
    return image.mPicture;
}

} // namespace gx

using namespace gx;

void DCInvalidateRange(void* address, size_t bytes) {
    ForImagesIn(address, bytes, [](int index) { Encode(sImages[index]); });
}

size_t GXGetTexBufferSize(int width, int height, GXTexFmt format, bool mipmap, int levels) {
    size_t bytes = 0;
    for (int level = 0; level < (mipmap ? levels : 1); ++level)
        bytes += LevelBytes(std::max(width >> level, 1), std::max(height >> level, 1), format);
    return bytes;
}

void GXInitTexObj(GXTexObj& texture, const void* pixels, int width, int height, GXTexFmt format,
                  GXTexWrapMode wrapS, GXTexWrapMode wrapT, bool mipmap) {
    texture = GXTexObj();
    texture.mPixels = pixels;
    texture.mWidth = uint16_t(width);
    texture.mHeight = uint16_t(height);
    texture.mFormat = format;
    texture.mWrapS = wrapS;
    texture.mWrapT = wrapT;
    if (mipmap) texture.mMinFilter = GX_LIN_MIP_NEAR;
}

void GXInitTexObjCI(GXTexObj& texture, const void* pixels, int width, int height, GXTexFmt format,
                    GXTexWrapMode wrapS, GXTexWrapMode wrapT, bool mipmap, int palette) {
    GXInitTexObj(texture, pixels, width, height, format, wrapS, wrapT, mipmap);
    texture.mPalette = uint8_t(palette);
}

void GXInitTexObjData(GXTexObj& texture, const void* pixels) { texture.mPixels = pixels; }
void GXInitTexObjTlut(GXTexObj& texture, int palette) { texture.mPalette = uint8_t(palette); }

void GXInitTexObjWrapMode(GXTexObj& texture, GXTexWrapMode wrapS, GXTexWrapMode wrapT) {
    texture.mWrapS = wrapS;
    texture.mWrapT = wrapT;
}

void GXInitTexObjLOD(GXTexObj& texture, GXTexFilter minify, GXTexFilter magnify, int lastLevel) {
    texture.mMinFilter = minify;
    texture.mMagFilter = magnify;
    texture.mLevels = uint8_t(lastLevel + 1);
}

void GXLoadTexObj(GXTexObj& texture, GXTexMapID map) {
    if (!texture.mPixels || !texture.mWidth || !texture.mHeight) return;
    const bool known = size_t(texture.mImage) < sImages.size() &&
                       sImages[texture.mImage].Fits(texture.mPixels, texture.mWidth, texture.mHeight,
                                                    texture.mFormat, texture.mLevels);
    if (!known)
        texture.mImage =
            FindImage(texture.mPixels, texture.mWidth, texture.mHeight, texture.mFormat, texture.mLevels);
    Image& image = sImages[texture.mImage];
    const Palette& palette = sPalette[texture.mPalette];
    if (image.mStale || (HasPalette(image.mFormat) && image.mPaletteHash != palette.mHash))
        Decode(image, palette);

    Map& target = gState.mMap[map];
    const bool depth = IsDepth(image.mFormat);
    if (depth != target.mDepth) gState.mShapeChanged = true;
    target = {image.mPicture.mTexture, FindSampler(texture), depth};
    SetUniform(kTexels, gState.mTexels.mSize[map], {1.f / texture.mWidth, 1.f / texture.mHeight, 0, 0});
}

void GXInitTlutObj(GXTlutObj& palette, const void* colors, int count) {
    palette = {colors, std::min(count, 256)};
}

void GXLoadTlut(const GXTlutObj& palette, int slot) {
    const uint8_t* colors = static_cast<const uint8_t*>(palette.mColors);
    Palette& target = sPalette[slot];
    const size_t hash =
        std::hash<std::string_view>()({reinterpret_cast<const char*>(colors), size_t(palette.mCount) * 2});
    if (target.mHash == hash) return;
    target.mHash = hash;
    for (int i = 0; i < palette.mCount; ++i) target.mColor[i] = GXFromRGB5A3(GXRead16(colors + 2 * i));
}
