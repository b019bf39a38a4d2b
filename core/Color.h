#pragma once
// Colours as four floats, nominally 0 to 1, with their packed forms and hue, saturation and lightness.

#include "core/Interp.h"

class BinStream;
class TextStream;
struct GXColor;

namespace Yrn {

class Color {
public:
    float r = 0, g = 0, b = 0, a = 0;

    constexpr Color() = default;
    constexpr Color(float r, float g, float b, float a = 1) : r(r), g(g), b(b), a(a) {}
    constexpr explicit Color(int packed) : a(1) { Unpack(packed); }

    constexpr void Set(float red, float green, float blue) { r = red, g = green, b = blue; }
    constexpr void Set(float red, float green, float blue, float alpha) {
        Set(red, green, blue);
        a = alpha;
    }

    // Red in bits 0 to 7, green in 8 to 15, blue in 16 to 23. Alpha is not packed, and unpacking keeps it.
    constexpr int Pack() const { return PackByte(r) | PackByte(g) << 8 | PackByte(b) << 16; }
    constexpr void Unpack(int packed) {
        r = (packed & 255) / 255.0f;
        g = (packed >> 8 & 255) / 255.0f;
        b = (packed >> 16 & 255) / 255.0f;
    }

    constexpr bool operator==(const Color&) const = default;

private:
    static constexpr int PackByte(float channel) { return Truncate(channel * 255) & 255; }
};

} // namespace Yrn

// All four channels.
constexpr void Add(const Yrn::Color& a, const Yrn::Color& b, Yrn::Color& out) {
    out.Set(a.r + b.r, a.g + b.g, a.b + b.b, a.a + b.a);
}
constexpr void Subtract(const Yrn::Color& a, const Yrn::Color& b, Yrn::Color& out) {
    out.Set(a.r - b.r, a.g - b.g, a.b - b.b, a.a - b.a);
}
constexpr void Multiply(const Yrn::Color& c, float s, Yrn::Color& out) {
    out.Set(c.r * s, c.g * s, c.b * s, c.a * s);
}
constexpr void Interp(const Yrn::Color& a, const Yrn::Color& b, float t, Yrn::Color& out) {
    out.Set(Interp(a.r, b.r, t), Interp(a.g, b.g, t), Interp(a.b, b.b, t), Interp(a.a, b.a, t));
}

namespace Yrn {
using ::Interp; // templates look for it here
}

// Hue, saturation and lightness, each 0 to 1. `MakeColor` leaves alpha as it is.
void MakeHSL(const Yrn::Color& color, float& h, float& s, float& l);
void MakeColor(float h, float s, float l, Yrn::Color& out);

// The graphics processor's bytes.
GXColor MakeGXColor(const Yrn::Color& color);

TextStream& operator<<(TextStream& stream, const Yrn::Color& color);
BinStream& operator<<(BinStream& stream, const Yrn::Color& color);
BinStream& operator>>(BinStream& stream, Yrn::Color& color);
