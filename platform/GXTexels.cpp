#include "platform/GXTexels.h"

#include <algorithm>
#include <cmath>

namespace {

// From and to 8 bits, so that all ones stay all ones.
constexpr uint8_t Widen(int value, int bits) {
    return uint8_t(bits == 3 ? value << 5 | value << 2 | value >> 1
                             : value << (8 - bits) | value >> (2 * bits - 8));
}
constexpr int Narrow(int value, int bits) { return (value * ((1 << bits) - 1) + 127) / 255; }

GXColor Mix(GXColor a, GXColor b, int partsA, int partsB, int alpha) {
    const auto channel = [&](int x, int y) { return uint8_t((x * partsA + y * partsB) / (partsA + partsB)); };
    return {channel(a.r, b.r), channel(a.g, b.g), channel(a.b, b.b), uint8_t(alpha)};
}

// The four colours of a block. When the first end is not the greater number, the last is clear.
struct Choices {
    GXColor mColor[4];

    Choices(int first, int second) {
        mColor[0] = GXFromRGB565(first);
        mColor[1] = GXFromRGB565(second);
        const bool opaque = first > second;
        mColor[2] = opaque ? Mix(mColor[0], mColor[1], 2, 1, 255) : Mix(mColor[0], mColor[1], 1, 1, 255);
        mColor[3] = opaque ? Mix(mColor[0], mColor[1], 1, 2, 255) : Mix(mColor[0], mColor[1], 1, 1, 0);
    }

    int Nearest(GXColor texel) const {
        if (texel.a < 128 && mColor[3].a == 0) return 3;
        const auto distance = [&](GXColor c) {
            const int r = c.r - texel.r, g = c.g - texel.g, b = c.b - texel.b;
            return r * r * 2 + g * g * 4 + b * b;
        };
        const int colors = mColor[3].a == 0 ? 3 : 4;
        int best = 0;
        for (int i = 1; i < colors; ++i)
            if (distance(mColor[i]) < distance(mColor[best])) best = i;
        return best;
    }
};

// The ends of the line through the colours along which they spread most.
void FindEnds(const GXColor texels[16], GXColor& low, GXColor& high) {
    float mean[3] = {}, spread[3][3] = {};
    int count = 0;
    const auto channel = [](GXColor c, int i) { return float(i == 0 ? c.r : i == 1 ? c.g : c.b); };
    for (int t = 0; t < 16; ++t) {
        if (texels[t].a < 128) continue;
        for (int i = 0; i < 3; ++i) mean[i] += channel(texels[t], i);
        ++count;
    }
    if (!count) return;
    for (float& value : mean) value /= float(count);
    for (int t = 0; t < 16; ++t)
        for (int i = 0; i < 9; ++i)
            if (texels[t].a >= 128)
                spread[i / 3][i % 3] +=
                    (channel(texels[t], i / 3) - mean[i / 3]) * (channel(texels[t], i % 3) - mean[i % 3]);

    float axis[3] = {1, 1, 1};
    for (int round = 0; round < 4; ++round) { // power iteration
        float next[3], largest = 1e-6f;
        for (int i = 0; i < 3; ++i) {
            next[i] = spread[i][0] * axis[0] + spread[i][1] * axis[1] + spread[i][2] * axis[2];
            largest = std::max(largest, std::abs(next[i]));
        }
        for (int i = 0; i < 3; ++i) axis[i] = next[i] / largest;
    }
    float least = 1e9f, most = -1e9f;
    for (int t = 0; t < 16; ++t) {
        if (texels[t].a < 128) continue;
        const float along = texels[t].r * axis[0] + texels[t].g * axis[1] + texels[t].b * axis[2];
        if (along < least) low = texels[t];
        if (along > most) high = texels[t];
        least = std::min(least, along);
        most = std::max(most, along);
    }
}

} // namespace

GXColor GXFromRGB565(int color) {
    return {Widen(color >> 11 & 31, 5), Widen(color >> 5 & 63, 6), Widen(color & 31, 5), 255};
}
int GXToRGB565(GXColor color) {
    return Narrow(color.r, 5) << 11 | Narrow(color.g, 6) << 5 | Narrow(color.b, 5);
}

GXColor GXFromRGB5A3(int color) {
    if (color & 0x8000)
        return {Widen(color >> 10 & 31, 5), Widen(color >> 5 & 31, 5), Widen(color & 31, 5), 255};
    return {uint8_t((color >> 8 & 15) * 17), uint8_t((color >> 4 & 15) * 17), uint8_t((color & 15) * 17),
            Widen(color >> 12, 3)};
}
int GXToRGB5A3(GXColor color) {
    const int alpha = Narrow(color.a, 3);
    if (alpha == 7) return 0x8000 | Narrow(color.r, 5) << 10 | Narrow(color.g, 5) << 5 | Narrow(color.b, 5);
    return alpha << 12 | Narrow(color.r, 4) << 8 | Narrow(color.g, 4) << 4 | Narrow(color.b, 4);
}

void GXReadBlock(const uint8_t* block, GXColor texels[16]) {
    const Choices choices(GXRead16(block), GXRead16(block + 2));
    for (int i = 0; i < 16; ++i) texels[i] = choices.mColor[block[4 + i / 4] >> (6 - i % 4 * 2) & 3];
}

void GXWriteBlock(uint8_t* block, const GXColor texels[16]) {
    GXColor low = {}, high = {};
    FindEnds(texels, low, high);
    const bool clear = std::any_of(texels, texels + 16, [](GXColor c) { return c.a < 128; });
    int first = GXToRGB565(high), second = GXToRGB565(low);
    if (clear ? first > second : first < second) std::swap(first, second);

    GXWrite16(block, first);
    GXWrite16(block + 2, second);
    const Choices choices(first, second);
    for (int row = 0; row < 4; ++row) {
        block[4 + row] = 0;
        for (int i = 0; i < 4; ++i)
            block[4 + row] |= uint8_t(choices.Nearest(texels[4 * row + i]) << (6 - 2 * i));
    }
}
