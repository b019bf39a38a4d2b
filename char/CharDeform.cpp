#include "char/CharDeform.h"

#include "core/Geo.h"

namespace {

// The bodies by weight and height, the average one in the middle, and the four triangles between them.
constexpr Vector2 kPoints[CharDeform::kNumFrames] = {{0.5f, 0.5f}, {1, 1}, {1, 0}, {0, 1}, {0, 0}};
struct Corners {
    int index[3];
};
constexpr Corners kTriangles[] = {{{0, 2, 1}}, {{0, 1, 3}}, {{0, 3, 4}}, {{0, 4, 2}}};

Vector2 Between(const Vector2& from, const Vector2& to) { return {to.x - from.x, to.y - from.y}; }

bool Inside(const Corners& triangle, const Vector2& point) {
    int positive = 0;
    for (int i = 0; i < 3; ++i) {
        const Vector2 &a = kPoints[triangle.index[i]], &b = kPoints[triangle.index[(i + 1) % 3]];
        positive += Cross(Between(a, point), Between(a, b)) > 0;
    }
    return positive == 0 || positive == 3;
}

// From 1 at a corner to 0 at the middle.
float Share(int corner, const Vector2& point) {
    const Vector2 way = Between(kPoints[corner], kPoints[0]);
    return 1 - std::fabs(Dot(Between(kPoints[corner], point), way) / Dot(way, way));
}

} // namespace

float CharDeform::Frame(int frame, float weight, float height) {
    const Vector2 point(weight, height);
    for (const Corners& triangle : kTriangles) {
        if (!Inside(triangle, point)) continue;
        const auto& [middle, first, second] = triangle.index;
        if (frame == middle) return 1 - Share(first, point) - Share(second, point);
        return frame == first || frame == second ? Share(frame, point) : 0;
    }
    return -1;
}
