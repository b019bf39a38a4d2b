#pragma once

// The console's texel formats, one texel or block at a time: for whoever reads and writes textures in memory.
// Numbers of more than a byte are big-endian.

#include "platform/GXTypes.h"

// Texels lie in tiles, and tiles in rows from the top left.
struct GXTile {
    int mWidth, mHeight, mBytes;
};
constexpr GXTile GXTileOf(GXTexFmt format) {
    switch (format) {
    case GX_TF_I4:
    case GX_TF_C4:
    case GX_TF_CMPR:
        return {8, 8, 32};
    case GX_TF_I8:
    case GX_TF_C8:
        return {8, 4, 32};
    case GX_TF_RGBA8:
    case GX_TF_Z24X8:
        return {4, 4, 64};
    default:
        return {4, 4, 32};
    }
}

constexpr int GXRead16(const uint8_t* bytes) { return bytes[0] << 8 | bytes[1]; }
constexpr void GXWrite16(uint8_t* bytes, int value) {
    bytes[0] = uint8_t(value >> 8), bytes[1] = uint8_t(value);
}

GXColor GXFromRGB565(int color);
int GXToRGB565(GXColor color);
// Opaque colours have 5 bits a channel; the others 4, and 3 of alpha.
GXColor GXFromRGB5A3(int color);
int GXToRGB5A3(GXColor color);

// CMPR: 4 x 4 texels in 8 bytes. Two colours and their mixes, and for each texel the choice of one; a tile
// holds four blocks. Transparent is what has less than half of the alpha.
void GXReadBlock(const uint8_t* block, GXColor texels[16]);
void GXWriteBlock(uint8_t* block, const GXColor texels[16]);
