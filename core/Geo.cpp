#include "core/Geo.h"

#include "core/BinStream.h"
#include "core/Rot.h"
#include "core/TextStream.h"

#include <algorithm>
#include <utility>

// ---- Matrices and transforms

void Transform::LookAt(const Vector3& target, const Vector3& up) {
    const Vector3 forward = target - v;
    MakeRotMatrix(forward, up, m);
}

void FastInvert(const Yrn::Matrix3& m, Yrn::Matrix3& out) {
    const auto unscale = [](const Vector3& row) {
        const float square = LengthSquared(row);
        const Vector3 result = row * (square == 0 ? 0 : 1 / square);
        return result;
    };
    Transpose({unscale(m.x), unscale(m.y), unscale(m.z)}, out);
}

// The columns of the adjugate are the cross products of the rows.
void Invert(const Yrn::Matrix3& m, Yrn::Matrix3& out) {
    Yrn::Matrix3 columns;
    columns.x = Cross(m.y, m.z);
    columns.y = Cross(m.z, m.x);
    columns.z = Cross(m.x, m.y);
    const float determinant = Dot(m.x, columns.x);
    const float factor = determinant == 0 ? 0 : 1 / determinant;
    Scale(Vector3(factor, factor, factor), columns, columns);
    Transpose(columns, out);
}

// Completes the inverse of a transform whose matrix is inverted already.
static void InvertOffset(const Vector3& v, Transform& out) {
    out.v = -v;
    Multiply(out.v, out.m, out.v);
}

void FastInvert(const Transform& t, Transform& out) {
    FastInvert(t.m, out.m);
    InvertOffset(t.v, out);
}

void Invert(const Transform& t, Transform& out) {
    Invert(t.m, out.m);
    InvertOffset(t.v, out);
}

void Transpose(const Transform& t, Transform& out) {
    Transpose(t.m, out.m);
    InvertOffset(t.v, out);
}

void Normalize(const Yrn::Matrix3& m, Yrn::Matrix3& out) { MakeRotMatrix(m.y, m.z, out); }

// ---- Planes and solids

Vector3 Plane::On() const {
    Vector3 point = Normal();
    point *= -d / LengthSquared(point);
    return point;
}

void Box::GrowToContain(const Vector3& p, bool first) {
    if (first) {
        min = max = p;
        return;
    }
    min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
    max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
}

bool Box::Clamp(Vector3& p) const {
    const Vector3 inside(::Clamp(min.x, max.x, p.x), ::Clamp(min.y, max.y, p.y), ::Clamp(min.z, max.z, p.z));
    const bool moved = !(inside == p);
    p = inside;
    return moved;
}

void Sphere::GrowToContain(const Sphere& other) {
    if (other.radius == 0) return;
    const Vector3 from = center, to = other.center;
    const float distance = Distance(from, to);
    if (radius == 0 || distance + radius < other.radius) {
        *this = other;
        return;
    }
    if (distance + other.radius <= radius || distance == 0) return;

    // From the far side of one to the far side of the other.
    const float newRadius = (radius + distance + other.radius) / 2;
    const Vector3 direction = to - from;
    const Vector3 newCenter = from + direction * ((newRadius - radius) / distance);
    *this = Sphere(newCenter, newRadius);
}

void Triangle::Set(const Vector3& a, const Vector3& b, const Vector3& c) {
    edge1 = b - a;
    edge2 = c - a;
    normal = Cross(edge1, edge2);
    origin = a;
}

void Frustum::Set(float nearDistance, float farDistance, float fov, float aspect) {
    const float s = std::sin(fov / 2), c = std::cos(fov / 2);
    Vector2 side(c, s / aspect);
    side = Normalized(side);
    const bool parallel = fov == 0;
    const float halfWidth = parallel ? 1 : 0, halfHeight = parallel ? aspect : 0;

    near.Set(0, 1, 0, -nearDistance);
    far.Set(0, -1, 0, farDistance);
    left.Set(side.x, side.y, 0, halfWidth);
    right.Set(-side.x, side.y, 0, halfWidth);
    top.Set(0, s, -c, halfHeight);
    bottom.Set(0, s, c, halfHeight);
}

void Multiply(const Plane& plane, const Transform& t, Plane& out) {
    Yrn::Matrix3 inverse;
    FastInvert(t.m, inverse);
    const Vector3 normal = plane.Normal();
    Vector3 point;
    Multiply(plane.On(), t, point);
    out.Set(point, {Dot(inverse.x, normal), Dot(inverse.y, normal), Dot(inverse.z, normal)});
}

void Multiply(const Box& box, float s, Box& out) {
    Vector3 center, halfSize;
    Interp(box.min, box.max, 0.5f, center);
    halfSize = box.max - center;
    out.min = center + halfSize * -s;
    out.max = center + halfSize * s;
}

void Multiply(const Sphere& sphere, const Transform& t, Sphere& out) {
    Multiply(Vector3(sphere.center), t, out.center);
    out.radius = sphere.radius;
}

Vector3 ProjectOnto(const Vector3& v, const Plane& plane) {
    const Vector3 result = v + plane.Normal() * -plane.Dot(v);
    return result;
}

bool Intersect(const Segment& segment, const Sphere& sphere) {
    const Vector3 center = sphere.center;
    const Vector3 along = segment.end - segment.start;
    const Vector3 toCenter = center - segment.start;
    const float square = LengthSquared(along);
    if (square == 0) return false;
    const Vector3 nearest = segment.start + along * Clamp(0, 1, Dot(toCenter, along) / square);
    return DistanceSquared(nearest, center) <= sphere.radius * sphere.radius;
}

// Seen along the axis that the triangle faces most, so that it does not shrink to a line.
static Vector2 Flatten(const Vector3& v, const Vector3& normal) {
    const float x = std::fabs(normal.x), y = std::fabs(normal.y), z = std::fabs(normal.z);
    if (z > x && z > y) return {v.x, v.y};
    return y > x ? Vector2(v.x, v.z) : Vector2(v.y, v.z);
}

bool Intersect(const Segment& segment, const Triangle& triangle, bool cull, float& t) {
    const Vector3& normal = triangle.normal;
    Vector3 toPlane;
    const Vector3 along = segment.end - segment.start;
    const float slope = Dot(normal, along);
    if (slope == 0 || (cull && slope > 0)) return false;

    toPlane = triangle.origin - segment.start;
    t = Dot(toPlane, normal) / slope;
    if (t < 0 || t > 1) return false;

    // The point is origin + u * edge1 + v * edge2.
    Vector3 fromOrigin = along * t;
    fromOrigin -= toPlane;
    const Vector2 p = Flatten(fromOrigin, normal);
    const Vector2 edge1 = Flatten(triangle.edge1, normal), edge2 = Flatten(triangle.edge2, normal);
    const float v = Cross(p, edge1) / Cross(edge2, edge1);
    if (v < 0 || v > 1) return false;
    const float u = edge1.x != 0 ? (p.x - edge2.x * v) / edge1.x : (p.y - edge2.y * v) / edge1.y;
    return u >= 0 && u + v <= 1;
}

// ---- Flat shapes

void Intersect(const Yrn::Ray& a, const Yrn::Ray& b, Vector2& out) {
    const float slope = Cross(b.dir, a.dir);
    if (slope == 0) {
        out = a.base;
        return;
    }
    const Vector2 between = a.base - b.base;
    out = b.base + b.dir * (Cross(between, a.dir) / slope);
}

void Intersect(const Transform& frame, const Plane& plane, Yrn::Ray& out) {
    Vector3 point;
    Multiply(frame, plane.On(), point);
    const Vector3 normal = plane.Normal();
    const float x = Dot(frame.m.x, normal), y = Dot(frame.m.y, normal), z = Dot(frame.m.z, normal);
    out.dir = {x, y};
    // Slides along the plane down to the frame's own, in the direction that is the steeper.
    if (std::fabs(y) > std::fabs(x))
        out.base = {point.x, point.y + point.z * z / y};
    else
        out.base = {point.x + point.z * z / x, point.y};
}

void Clip(const Yrn::Polygon& in, const Yrn::Ray& line, Yrn::Polygon& out) {
    std::vector<Vector2> kept;
    kept.reserve(in.points.size() + 1);
    const auto side = [&line](const Vector2& p) {
        return (p.x - line.base.x) * line.dir.x + (p.y - line.base.y) * line.dir.y;
    };
    for (size_t i = 0; i < in.points.size(); ++i) {
        const Vector2& prev = in.points[i > 0 ? i - 1 : in.points.size() - 1];
        const Vector2& point = in.points[i];
        const float before = side(prev), now = side(point);
        if ((now > 0 && before < 0) || (now < 0 && before > 0))
            Interp(prev, point, before / (before - now), kept.emplace_back());
        if (now >= 0) kept.push_back(point);
    }
    out.points = std::move(kept);
}

// ---- Streams

TextStream& operator<<(TextStream& stream, const Vector2& v) {
    return stream << "(x:" << v.x << " y:" << v.y << ")";
}
TextStream& operator<<(TextStream& stream, const Vector3& v) {
    return stream << "(x:" << v.x << " y:" << v.y << " z:" << v.z << ")";
}
TextStream& operator<<(TextStream& stream, const Yrn::Matrix3& m) {
    return stream << "\n\t" << m.x << "\n\t" << m.y << "\n\t" << m.z;
}
TextStream& operator<<(TextStream& stream, const Transform& t) { return stream << t.m << "\n\t" << t.v; }

BinStream& operator<<(BinStream& stream, const Vector2& v) { return stream << v.x << v.y; }
BinStream& operator<<(BinStream& stream, const Vector3& v) { return stream << v.x << v.y << v.z; }
BinStream& operator<<(BinStream& stream, const Vector4& v) { return stream << v.x << v.y << v.z << v.w; }
BinStream& operator<<(BinStream& stream, const Yrn::Matrix3& m) { return stream << m.x << m.y << m.z; }
BinStream& operator<<(BinStream& stream, const Transform& t) { return stream << t.m << t.v; }
BinStream& operator<<(BinStream& stream, const Plane& plane) {
    return stream << plane.a << plane.b << plane.c << plane.d;
}
BinStream& operator<<(BinStream& stream, const Box& box) { return stream << box.min << box.max; }
BinStream& operator<<(BinStream& stream, const Sphere& sphere) {
    return stream << sphere.center.x << sphere.center.y << sphere.center.z << sphere.radius;
}
BinStream& operator<<(BinStream& stream, const Yrn::Rect& rect) {
    return stream << rect.x << rect.y << rect.w << rect.h;
}

BinStream& operator>>(BinStream& stream, Vector2& v) { return stream >> v.x >> v.y; }
BinStream& operator>>(BinStream& stream, Vector3& v) { return stream >> v.x >> v.y >> v.z; }
BinStream& operator>>(BinStream& stream, Vector4& v) { return stream >> v.x >> v.y >> v.z >> v.w; }
BinStream& operator>>(BinStream& stream, Yrn::Matrix3& m) { return stream >> m.x >> m.y >> m.z; }
BinStream& operator>>(BinStream& stream, Transform& t) { return stream >> t.m >> t.v; }
BinStream& operator>>(BinStream& stream, Plane& plane) {
    return stream >> plane.a >> plane.b >> plane.c >> plane.d;
}
BinStream& operator>>(BinStream& stream, Box& box) { return stream >> box.min >> box.max; }
BinStream& operator>>(BinStream& stream, Sphere& sphere) {
    return stream >> sphere.center.x >> sphere.center.y >> sphere.center.z >> sphere.radius;
}
BinStream& operator>>(BinStream& stream, Yrn::Rect& rect) {
    return stream >> rect.x >> rect.y >> rect.w >> rect.h;
}
