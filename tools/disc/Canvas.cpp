#include "tools/disc/Canvas.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <utility>

namespace {

constexpr float kFar = std::numeric_limits<float>::max();

void GrowToContain(const Vector2& point, Vector2& low, Vector2& high) {
    low = {std::min(low.x, point.x), std::min(low.y, point.y)};
    high = {std::max(high.x, point.x), std::max(high.y, point.y)};
}

float SquaredDistanceToLine(const Vector2& point, const Vector2& from, const Vector2& to) {
    const Vector2 along(to.x - from.x, to.y - from.y), off(point.x - from.x, point.y - from.y);
    const float part = std::clamp(Dot(off, along) / std::max(LengthSquared(along), 1e-9f), 0.0f, 1.0f);
    return LengthSquared(Vector2(off.x - part * along.x, off.y - part * along.y));
}

// How the line crosses a ray from the point to the right: 1 downwards, -1 upwards, 0 not at all.
int Crossing(const Vector2& point, const Vector2& from, const Vector2& to) {
    if ((from.y > point.y) == (to.y > point.y)) return 0;
    const float x = from.x + (point.y - from.y) / (to.y - from.y) * (to.x - from.x);
    return x < point.x ? 0 : to.y > from.y ? 1 : -1;
}

Vector2 Project(const Vector2& point, const Yrn::Matrix3& frame) {
    Vector3 seen;
    Multiply(Vector3(point.x, point.y, 1), frame, seen);
    return {seen.x / seen.z, seen.y / seen.z};
}

float Smooth(float x) {
    x = std::clamp(x, 0.0f, 1.0f);
    return x * x * (3 - 2 * x);
}

void AddColor(Yrn::Color& sum, const Yrn::Color& color, float weight) {
    sum = {sum.r + color.r * weight, sum.g + color.g * weight, sum.b + color.b * weight,
           sum.a + color.a * weight};
}

void Lay(Yrn::Color& below, const Yrn::Color& color, float alpha, bool light) {
    const float through = light ? 1 : 1 - alpha;
    below = {below.r * through, below.g * through, below.b * through, below.a * (1 - alpha)};
    AddColor(below, {color.r, color.g, color.b, 1}, alpha);
}

} // namespace

// ---- Shapes

Canvas::Shape Canvas::Rect(const Vector2& low, const Vector2& size, float radius) {
    const Vector2 half(size.x / 2, size.y / 2), middle(low.x + half.x, low.y + half.y);
    const auto distance = [=](const Vector2& point) {
        const float x = std::abs(point.x - middle.x) - half.x + radius,
                    y = std::abs(point.y - middle.y) - half.y + radius;
        return Length(Vector2(std::max(x, 0.0f), std::max(y, 0.0f))) + std::min(std::max(x, y), 0.0f) -
               radius;
    };
    return {distance, low, {low.x + size.x, low.y + size.y}};
}

// Distances are true along the shorter axis, and stretched like the oval along the other.
Canvas::Shape Canvas::Oval(const Vector2& middle, const Vector2& radii) {
    const auto distance = [=](const Vector2& point) {
        const Vector2 off((point.x - middle.x) / radii.x, (point.y - middle.y) / radii.y);
        return (Length(off) - 1) * std::min(radii.x, radii.y);
    };
    const float beyond = 2; // room for a stretched edge
    const Vector2 reach(radii.x * (radii.x > radii.y ? beyond : 1),
                        radii.y * (radii.y > radii.x ? beyond : 1));
    return {distance, {middle.x - reach.x, middle.y - reach.y}, {middle.x + reach.x, middle.y + reach.y}};
}

Canvas::Shape Canvas::Stroke(Contour path, float width) {
    Shape shape{{}, {kFar, kFar}, {-kFar, -kFar}};
    for (const Vector2& point : path)
        for (const float side : {-width / 2, width / 2})
            GrowToContain({point.x + side, point.y + side}, shape.mLow, shape.mHigh);
    shape.mDistance = [path = std::move(path), width](const Vector2& point) {
        float least = kFar;
        for (size_t i = 1; i < path.size(); ++i)
            least = std::min(least, SquaredDistanceToLine(point, path[i - 1], path[i]));
        return std::sqrt(least) - width / 2;
    };
    return shape;
}

Canvas::Shape Canvas::Area(std::vector<Contour> contours) {
    Shape shape{{}, {kFar, kFar}, {-kFar, -kFar}};
    for (const Contour& contour : contours)
        for (const Vector2& point : contour) GrowToContain(point, shape.mLow, shape.mHigh);
    shape.mDistance = [contours = std::move(contours)](const Vector2& point) {
        float least = kFar;
        int turns = 0;
        for (const Contour& contour : contours)
            for (size_t i = 0, before = contour.size() - 1; i < contour.size(); before = i++) {
                least = std::min(least, SquaredDistanceToLine(point, contour[before], contour[i]));
                turns += Crossing(point, contour[before], contour[i]);
            }
        return turns ? -std::sqrt(least) : std::sqrt(least);
    };
    return shape;
}

// At each point the curve heads as the line between its neighbours does.
Canvas::Contour Canvas::Curve(const Contour& points, bool closed) {
    constexpr int kSteps = 6;
    const int count = static_cast<int>(points.size());
    const auto at = [&](int i) { return points[closed ? (i + count) % count : std::clamp(i, 0, count - 1)]; };
    Contour curve;
    for (int i = 0; i < count - !closed; ++i)
        for (int step = 0; step < kSteps; ++step) {
            const float t = float(step) / kSteps, rest = 1 - t;
            const float leave = t * rest * rest / 2, arrive = t * t * rest / 2, there = Smooth(t);
            Vector2& point = curve.emplace_back();
            point += at(i - 1) * -leave;
            point += at(i) * (1 - there + arrive);
            point += at(i + 1) * (there + leave);
            point += at(i + 2) * -arrive;
        }
    if (!closed && count > 0) curve.push_back(points.back());
    return curve;
}

// ---- Painting

// What stays empty is a trace of white, so that filtering gives white shapes no dark rim.
Canvas::Canvas(int width, int height)
    : mWidth(width), mHeight(height), mColors(width * height, Yrn::Color(1e-6f, 1e-6f, 1e-6f, 1e-6f)) {}

void Canvas::FindBounds(const Shape& shape, float margin, Vector2& low, Vector2& high) const {
    low = {kFar, kFar};
    high = {-kFar, -kFar};
    for (const float x : {shape.mLow.x - margin, shape.mHigh.x + margin})
        for (const float y : {shape.mLow.y - margin, shape.mHigh.y + margin})
            GrowToContain(Project({x, y}, mFrame), low, high);
    low = {std::clamp<float>(low.x - 1, 0, mWidth), std::clamp<float>(low.y - 1, 0, mHeight)};
    high = {std::clamp<float>(high.x + 1, 0, mWidth), std::clamp<float>(high.y + 1, 0, mHeight)};
}

// How much of a texel the ink covers that is so far from the shape's edge.
static float Coverage(const Canvas::Ink& ink, float distance, float edge) {
    constexpr float kGlowAtEdge = 0.6f;
    const float cover = Smooth(0.5f - distance / edge);
    if (ink.mGlow <= 0 || distance >= ink.mGlow) return cover;
    const float near = 1 - std::max(distance, 0.0f) / ink.mGlow;
    return cover + (1 - cover) * kGlowAtEdge * near * near * near;
}

// `down` runs from 0 at the shape's top to 1 at its bottom.
static Yrn::Color ColorOf(const Canvas::Ink& ink, float distance, float down) {
    constexpr float kHeat = 0.85f;
    Yrn::Color color;
    Interp(ink.mTop, ink.mBottom, std::clamp(down, 0.0f, 1.0f), color);
    if (ink.mCore > 0) Interp(color, {1, 1, 1, color.a}, kHeat * Smooth(-distance / ink.mCore), color);
    return color;
}

void Canvas::Paint(const Shape& shape, const Ink& ink) {
    Yrn::Matrix3 back;
    Invert(mFrame, back);
    Vector2 low, high;
    FindBounds(shape, ink.mOutline / 2 + std::max(ink.mSoft / 2, ink.mGlow), low, high);
    const int left = int(low.x), width = int(std::ceil(high.x)) - left;

    struct Place {
        float mDistance, mY; // from the shape's edge, and as the shape counts
    };
    std::vector<Place> row(width + 1), below(width + 1);
    const auto measure = [&](std::vector<Place>& places, int y) {
        for (int i = 0; i <= width; ++i) {
            const Vector2 point = Project({left + i + 0.5f, y + 0.5f}, back);
            const float distance = shape.mDistance(point);
            places[i] = {ink.mOutline > 0 ? std::abs(distance) - ink.mOutline / 2 : distance, point.y};
        }
    };
    measure(below, int(low.y));
    for (int y = int(low.y); y < high.y; ++y) {
        row.swap(below);
        measure(below, y + 1);
        for (int i = 0; i < width; ++i) {
            const auto [distance, placeY] = row[i];
            // An edge is as wide as a texel at least, however slanted the shape is seen.
            const Vector2 slope(row[i + 1].mDistance - distance, below[i].mDistance - distance);
            const float edge = ink.mSoft != 0 ? ink.mSoft : 1e-6f + 1.3f * Length(slope);
            const float cover = Coverage(ink, distance, edge);
            if (cover <= 0) continue;
            const float down = (placeY - shape.mLow.y) / (shape.mHigh.y - shape.mLow.y);
            const Yrn::Color color = ColorOf(ink, distance, down);
            Lay(At(left + i, y), color, color.a * cover, ink.mLight);
        }
    }
}

// Both grow towards the viewer, from nothing at the horizon.
void Canvas::Ripple(float horizon, float length, float sway) {
    const std::vector<Yrn::Color> still = mColors;
    const int first = std::clamp(int(horizon), 0, mHeight);
    std::minstd_rand random;
    for (int y = first; y < mHeight; ++y) {
        const float near = std::sqrt((y + 1.0f - first) / (mHeight - first));
        const int reach = int(length * near);
        const float row = float(random()) / random.max() * 2 - 1;
        for (int x = 0; x < mWidth; ++x) {
            const int from =
                std::clamp(x + int(sway * near * row * std::sin(x / 37.0f + y * y)), 0, mWidth - 1);
            At(x, y) = {0, 0, 0, 0};
            for (int i = -reach; i <= reach; ++i)
                AddColor(At(x, y), still[std::clamp(y + i, first, mHeight - 1) * mWidth + from],
                         float(reach + 1 - std::abs(i)) / ((reach + 1) * (reach + 1)));
        }
    }
}

std::vector<GXColor> Canvas::Texels() const {
    const auto byte = [](float part) { return uint8_t(255 * std::clamp(part, 0.0f, 1.0f) + 0.5f); };
    std::vector<GXColor> texels;
    texels.reserve(mColors.size());
    for (const Yrn::Color& c : mColors)
        texels.push_back({byte(c.r / c.a), byte(c.g / c.a), byte(c.b / c.a), byte(c.a)});
    return texels;
}
