// Paints a texture with the picture of a small polished thing, such as a gem. Drawn on a card, it has
// smoother edges and a finer gloss than any mesh at the size of the screen, and costs two triangles.
//
//     (Tex ruby.tex
//        {paint_jewel 128 (corners 4) (reach 0.42) (round 0.1)
//           (slab (to 0.1) (color {pack_color 0.9 0.9 0.9}))
//           (slab (size 0.8) (to 0.25) (dome 0.5) (color {pack_color 1.0 0.1 0.2}) (glow 0.4))})
//
// The number is the side in texels. The picture is kJewelView wide and high, and looks down from in front at
// the point (0, `centre_y`, `centre_z`). The outline, seen from above:
//
//     (corners 3) (turn 45)  a regular polygon with a side to the viewer, unless it is turned; 0 is a circle
//     (reach 0.4)            from the middle to a side
//     (round 0.1)            the radius of its corners
//
// The thing is a pile of slabs with that outline:
//
//     (size 0.8)             of the outline; or (star 0.3), a star that reaches so far
//     (from 0) (to 0.2)      its bottom and its top
//     (bevel 0.04)           the radius of its edges
//     (dome 0.5)             how its top falls away from the middle
//     (wall 0.1)             leaves a ring so thick
//     (color packed) (gloss 1) (glow 0)   with a glow of 1 it is a lamp, which no light shades
#include "tools/disc/Disc.h"

#include "core/Color.h"
#include "core/DataFunc.h"
#include "core/Geo.h"
#include "core/Trig.h"
#include "render/Tex.h"
#include "tools/disc/Faults.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

constexpr float kJewelView = 1.125f;
constexpr float kViewPitch = 50 * kRadiansPerDegree;
constexpr float kHighest = 0.45f; // nothing stands taller

template <class T> T Read(const DataArray& settings, const char* tag, T absent) {
    settings.FindData(tag, absent);
    return absent;
}

float SmoothStep(float from, float to, float value) {
    const float t = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

// ---- The thing, as distances to its surface: below 0 within

// Everything no farther than `mRound` from a polygon, or from a single point.
struct Silhouette {
    std::vector<Vector2> mCorners;
    float mRound = 0;

    float Distance(const Vector2& point) const {
        float nearest = 1e9f;
        bool inside = false;
        const Vector2* from = &mCorners.back();
        for (const Vector2& to : mCorners) {
            const Vector2 side(to.x - from->x, to.y - from->y), off(point.x - from->x, point.y - from->y);
            const float along = std::clamp(Dot(off, side) / (Dot(side, side) + 1e-9f), 0.0f, 1.0f);
            nearest =
                std::min(nearest, LengthSquared(Vector2(off.x - along * side.x, off.y - along * side.y)));
            if ((from->y > point.y) != (to.y > point.y) && (Cross(side, off) > 0) == (side.y > 0))
                inside = !inside;
            from = &to;
        }
        return (inside ? -1 : 1) * std::sqrt(nearest) - mRound;
    }
};

Silhouette ReadPolygon(const DataArray& jewel, float size) {
    const int corners = Read(jewel, "corners", 0);
    const float reach = size * Read(jewel, "reach", 0.5f), round = size * Read(jewel, "round", 0.0f);
    if (corners < 3) return {{Vector2()}, reach};
    Silhouette outline{{}, round};
    const float radius = (reach - round) / std::cos(kPi / corners);
    for (int i = 0; i < corners; ++i) {
        const float angle = Read(jewel, "turn", 0.0f) * kRadiansPerDegree + (2 * i + 1) * kPi / corners;
        outline.mCorners.emplace_back(radius * std::sin(angle), -radius * std::cos(angle));
    }
    return outline;
}

Silhouette MakeStar(float reach) {
    Silhouette outline{{}, 0.08f * reach};
    for (int i = 0; i < 10; ++i) {
        const float radius = (i % 2 ? 0.4f : 0.92f) * reach;
        outline.mCorners.emplace_back(radius * std::sin(i * kPi / 5), radius * std::cos(i * kPi / 5));
    }
    return outline;
}

struct Slab {
    Slab(const DataArray& jewel, const DataArray& slab)
        : mFrom(Read(slab, "from", 0.0f)), mTo(Read(slab, "to", 0.1f)),
          mBevel(std::min(Read(slab, "bevel", 0.04f), (mTo - mFrom) / 2)), mDome(Read(slab, "dome", 0.0f)),
          mWall(Read(slab, "wall", 0.0f)), mColor(Read(slab, "color", 0xFFFFFF)),
          mGloss(Read(slab, "gloss", 1.0f)), mGlow(Read(slab, "glow", 0.0f)) {
        const float star = Read(slab, "star", 0.0f);
        mOutline = star > 0 ? MakeStar(star) : ReadPolygon(jewel, Read(slab, "size", 1.0f));
    }

    float Distance(const Vector3& point) const {
        const float top = mTo - mDome * (point.x * point.x + point.y * point.y);
        const float up = std::max(point.z - top, mFrom - point.z) + mBevel;
        float out = mOutline.Distance({point.x, point.y});
        if (mWall > 0) out = std::abs(out + mWall / 2) - mWall / 2;
        out += mBevel;
        return std::min(std::max(out, up), 0.0f) + Length(Vector2(std::max(out, 0.0f), std::max(up, 0.0f))) -
               mBevel;
    }

    Silhouette mOutline;
    float mFrom, mTo, mBevel, mDome, mWall;
    Yrn::Color mColor;
    float mGloss, mGlow;
};

// ---- Its picture

Vector3 NormalAt(const Slab& slab, const Vector3& point) {
    constexpr float kStep = 0.004f;
    const float here = slab.Distance(point);
    Vector3 normal(slab.Distance({point.x + kStep, point.y, point.z}) - here,
                   slab.Distance({point.x, point.y + kStep, point.z}) - here,
                   slab.Distance({point.x, point.y, point.z + kStep}) - here);
    normal = Normalized(normal);
    return normal;
}

// One lamp from above and in front shades it; it mirrors a wide, soft one from the upper left, and a faint
// one from the ground in front.
Yrn::Color Shade(const Slab& slab, const Vector3& normal, const Vector3& view) {
    constexpr Vector3 kLamp(-0.2f, -0.25f, 0.947f), kSoftLamp(-0.32f, 0.80f, 0.507f),
        kGround(0.35f, -0.93f, 0.1f);
    const Vector3 mirrored = view + normal * (-2 * Dot(view, normal));
    const float lit = 0.25f + 0.8f * SmoothStep(0.1f, 1, Dot(normal, kLamp));
    const float light = Interp(lit, 1.0f, slab.mGlow);
    const float shine = slab.mGloss * (0.75f * SmoothStep(0.955f, 0.99f, Dot(mirrored, kSoftLamp)) +
                                       0.12f * SmoothStep(0.7f, 1, Dot(mirrored, kSoftLamp)) +
                                       0.2f * SmoothStep(0.75f, 1, Dot(mirrored, kGround)));
    const auto channel = [&](float own) { return std::min(Interp(own * light, 1.0f, shine), 1.0f); };
    return {channel(slab.mColor.r), channel(slab.mColor.g), channel(slab.mColor.b), 1};
}

// Walks along the line of sight, each time as far as the nearest slab is away. Alpha 0 where it meets none.
Yrn::Color Look(const std::vector<Slab>& slabs, const Vector3& through, const Vector3& view) {
    constexpr float kTouching = 0.002f, kCaution = 0.85f; // domes are a little nearer than they say
    Vector3 point = through + view * ((kHighest - through.z) / view.z);
    while (point.z > 0) {
        float nearest = 1;
        for (const Slab& slab : slabs) {
            const float distance = slab.Distance(point);
            if (distance < kTouching) return Shade(slab, NormalAt(slab, point), view);
            nearest = std::min(nearest, distance);
        }
        point += view * (kCaution * nearest);
    }
    return {0, 0, 0, 0};
}

// What is seen at the corners of the texels, in rows.
std::vector<Yrn::Color> LookAtCorners(const std::vector<Slab>& slabs, const Vector3& centre, int side) {
    const Vector3 view(0, std::cos(kViewPitch), -std::sin(kViewPitch)), up(0, -view.z, view.y);
    std::vector<Yrn::Color> seen;
    for (int row = 0; row <= side; ++row) {
        for (int column = 0; column <= side; ++column) {
            Vector3 through = centre + up * (kJewelView * (0.5f - float(row) / side));
            through.x = kJewelView * (float(column) / side - 0.5f);
            seen.push_back(Look(slabs, through, view));
        }
    }
    return seen;
}

// Each texel is the mean of its corners. Empty ones have a colour too, since filtering mixes it into the
// edge.
std::vector<GXColor> MakeTexels(const std::vector<Yrn::Color>& corners, int side, const Yrn::Color& edge) {
    const auto byte = [](float value) { return uint8_t(std::lround(255 * value)); };
    std::vector<GXColor> texels;
    for (int i = 0; i < side * side; ++i) {
        const int first = i + i / side;
        Yrn::Color sum(0, 0, 0, 0), mean = edge;
        for (const int corner : {first, first + 1, first + side + 1, first + side + 2})
            Add(sum, corners[corner], sum);
        if (sum.a > 0) Multiply(sum, 1 / sum.a, mean);
        texels.push_back({byte(mean.r), byte(mean.g), byte(mean.b), byte(sum.a / 4)});
    }
    return texels;
}

DataNode PaintJewel(DataArray* command) {
    std::vector<Slab> slabs;
    for (const DataNode& node : *command)
        if (node.Type() == kDataArray && node.LiteralArray()->Sym(0) == "slab")
            slabs.emplace_back(*command, *node.LiteralArray());
    auto* const tex = CommandTarget<RndTex>(command);
    if (!tex) return 0;
    if (slabs.empty()) return Fault(command, "a jewel needs a slab");

    const int side = command->Int(1);
    const Vector3 centre(0, Read(*command, "centre_y", 0.0f), Read(*command, "centre_z", 0.0f));
    RndBitmap picture;
    picture.Create(side, side, 0, 32, RndBitmap::kOrderTiled, nullptr, nullptr);
    picture.SetPixels(MakeTexels(LookAtCorners(slabs, centre, side), side, slabs.front().mColor).data());
    picture.GenerateMips();
    tex->TakeBitmap(std::move(picture));
    return 0;
}

} // namespace

void AddJewels() { DataRegisterFunc("paint_jewel", PaintJewel); }
