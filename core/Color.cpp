#include "core/Color.h"

#include "core/BinStream.h"
#include "core/TextStream.h"
#include "platform/GXTypes.h"

#include <algorithm>
#include <tuple>

void MakeHSL(const Yrn::Color& color, float& h, float& s, float& l) {
    const auto [r, g, b] = std::tuple(color.r, color.g, color.b);
    const float max = std::max({r, g, b});
    const float min = std::min({r, g, b});
    h = s = 0;
    l = (max + min) / 2;
    if (max == min) return;

    const float range = max - min;
    s = range / (l < 0.5f ? max + min : 2 - max - min);
    h = r == max ? (g - b) / range : g == max ? 2 + (b - r) / range : 4 + (r - g) / range;
    h /= 6;
    if (h < 0) h += 1;
}

// One channel: over a turn of the hue it climbs from p to q, stays, falls back and stays.
static float Channel(float p, float q, float hue) {
    if (hue < 0) hue += 1;
    if (hue > 1) hue -= 1;
    if (6 * hue < 1) return p + (q - p) * 6 * hue;
    if (2 * hue < 1) return q;
    if (3 * hue < 2) return p + (q - p) * (2.0f / 3 - hue) * 6;
    return p;
}

void MakeColor(float h, float s, float l, Yrn::Color& out) {
    if (s == 0) return out.Set(l, l, l);
    const float q = l < 0.5f ? l * (1 + s) : l + s - l * s;
    const float p = 2 * l - q;
    out.Set(Channel(p, q, h + 1.0f / 3), Channel(p, q, h), Channel(p, q, h - 1.0f / 3));
}

GXColor MakeGXColor(const Yrn::Color& color) {
    const auto byte = [](float channel) {
        return static_cast<unsigned char>(Clamp(0, 255, Truncate(channel * 256)));
    };
    return {byte(color.r), byte(color.g), byte(color.b), byte(color.a)};
}

TextStream& operator<<(TextStream& stream, const Yrn::Color& color) {
    return stream << "(r:" << color.r << " g:" << color.g << " b:" << color.b << " a:" << color.a << ")";
}

BinStream& operator<<(BinStream& stream, const Yrn::Color& color) {
    return stream << color.r << color.g << color.b << color.a;
}

BinStream& operator>>(BinStream& stream, Yrn::Color& color) {
    return stream >> color.r >> color.g >> color.b >> color.a;
}
