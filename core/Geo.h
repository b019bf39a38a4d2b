#pragma once
// Vectors, matrices, transforms and the shapes and queries built on them.
//
// Space is right-handed with z up and y forward. Points are row vectors: p goes through a transform as
// p * m + v, the rows of a matrix are the images of the axes, and Multiply(a, b) applies a, then b. Angles
// are radians, the front of a plane is its positive side. Results go to the last argument, which may be one
// of the inputs.

#include "core/Interp.h"

#include <cmath>
#include <vector>

class BinStream;
class TextStream;

// ---- Vectors

struct Vector2 {
    float x = 0, y = 0;

    constexpr Vector2() = default;
    constexpr Vector2(float x, float y) : x(x), y(y) {}
    constexpr void Set(float newX, float newY) { x = newX, y = newY; }
    constexpr void Zero() { Set(0, 0); }
    constexpr Vector2& operator+=(const Vector2& b) { return x += b.x, y += b.y, *this; }
    constexpr Vector2& operator-=(const Vector2& b) { return x -= b.x, y -= b.y, *this; }
    constexpr Vector2& operator*=(float s) { return x *= s, y *= s, *this; }
    constexpr bool operator==(const Vector2&) const = default;
};

struct alignas(16) Vector3 {
    float x = 0, y = 0, z = 0;

    constexpr Vector3() = default;
    constexpr Vector3(float x, float y, float z) : x(x), y(y), z(z) {}
    constexpr void Set(float newX, float newY, float newZ) { x = newX, y = newY, z = newZ; }
    constexpr void Zero() { Set(0, 0, 0); }
    constexpr Vector3& operator+=(const Vector3& b) { return x += b.x, y += b.y, z += b.z, *this; }
    constexpr Vector3& operator-=(const Vector3& b) { return x -= b.x, y -= b.y, z -= b.z, *this; }
    constexpr Vector3& operator*=(float s) { return x *= s, y *= s, z *= s, *this; }
    constexpr bool operator==(const Vector3&) const = default;
};

// The same three floats without the alignment, for where many are stored.
struct Vector3Unaligned {
    float x = 0, y = 0, z = 0;

    constexpr Vector3Unaligned() = default;
    constexpr Vector3Unaligned(const Vector3& v) : x(v.x), y(v.y), z(v.z) {}
    constexpr operator Vector3() const { return {x, y, z}; }
};

struct Vector4 {
    float x = 0, y = 0, z = 0, w = 0;

    constexpr Vector4() = default;
    constexpr Vector4(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}
    constexpr void Set(float newX, float newY, float newZ, float newW) {
        x = newX, y = newY, z = newZ, w = newW;
    }
    constexpr bool operator==(const Vector4&) const = default;
};

constexpr Vector2 operator+(const Vector2& a, const Vector2& b) { return {a.x + b.x, a.y + b.y}; }
constexpr Vector3 operator+(const Vector3& a, const Vector3& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr Vector2 operator-(const Vector2& a, const Vector2& b) { return {a.x - b.x, a.y - b.y}; }
constexpr Vector3 operator-(const Vector3& a, const Vector3& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr Vector2 operator-(const Vector2& a) { return {-a.x, -a.y}; }
constexpr Vector3 operator-(const Vector3& a) { return {-a.x, -a.y, -a.z}; }
constexpr Vector2 operator*(const Vector2& a, float s) { return {a.x * s, a.y * s}; }
constexpr Vector3 operator*(const Vector3& a, float s) { return {a.x * s, a.y * s, a.z * s}; }
// A flat offset lies in the x-z plane, the screen's.
constexpr Vector3 operator+(const Vector3& a, const Vector2& b) { return {a.x + b.x, a.y, a.z + b.y}; }
constexpr Vector3 operator-(const Vector3& a, const Vector2& b) { return {a.x - b.x, a.y, a.z - b.y}; }
// Each axis by its own factor.
constexpr Vector2 Scaled(const Vector2& a, const Vector2& b) { return {a.x * b.x, a.y * b.y}; }
constexpr Vector3 Scaled(const Vector3& a, const Vector3& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }

constexpr float Dot(const Vector2& a, const Vector2& b) { return a.x * b.x + a.y * b.y; }
constexpr float Dot(const Vector3& a, const Vector3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr float operator*(const Vector2& a, const Vector2& b) { return Dot(a, b); }
constexpr float operator*(const Vector3& a, const Vector3& b) { return Dot(a, b); }
constexpr float Cross(const Vector2& a, const Vector2& b) { return a.x * b.y - a.y * b.x; }
constexpr Vector3 Cross(const Vector3& a, const Vector3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

constexpr float LengthSquared(const Vector2& a) { return Dot(a, a); }
constexpr float LengthSquared(const Vector3& a) { return Dot(a, a); }
inline float Length(const Vector2& a) { return std::sqrt(Dot(a, a)); }
inline float Length(const Vector3& a) { return std::sqrt(Dot(a, a)); }
constexpr float DistanceSquared(const Vector3& a, const Vector3& b) { return LengthSquared(a - b); }
inline float Distance(const Vector2& a, const Vector2& b) { return Length(a - b); }
inline float Distance(const Vector3& a, const Vector3& b) { return std::sqrt(DistanceSquared(a, b)); }

// With the given length, or with length 1. A zero vector stays zero.
inline Vector2 WithLength(const Vector2& a, float length) {
    const float old = Length(a);
    return a * (old > 0 ? length / old : 0);
}
inline Vector3 WithLength(const Vector3& a, float length) {
    const float old = Length(a);
    return a * (old > 0 ? length / old : 0);
}
inline Vector2 Normalized(const Vector2& a) { return WithLength(a, 1); }
inline Vector3 Normalized(const Vector3& a) { return WithLength(a, 1); }

// Exactly a at t = 0 and exactly b at t = 1.
constexpr void Interp(const Vector2& a, const Vector2& b, float t, Vector2& out) {
    out = t == 1 ? b : Vector2(Interp(a.x, b.x, t), Interp(a.y, b.y, t));
}
constexpr void Interp(const Vector3& a, const Vector3& b, float t, Vector3& out) {
    out = t == 1 ? b : Vector3(Interp(a.x, b.x, t), Interp(a.y, b.y, t), Interp(a.z, b.z, t));
}

// ---- Matrices and transforms

namespace Yrn {

struct Matrix3 {
    Vector3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}; // rows

    constexpr Matrix3() = default;
    constexpr Matrix3(const Vector3& x, const Vector3& y, const Vector3& z) : x(x), y(y), z(z) {}
    constexpr Matrix3(float xx, float xy, float xz, float yx, float yy, float yz, float zx, float zy,
                      float zz)
        : x(xx, xy, xz), y(yx, yy, yz), z(zx, zy, zz) {}
    constexpr void Set(float xx, float xy, float xz, float yx, float yy, float yz, float zx, float zy,
                       float zz) {
        *this = Matrix3(xx, xy, xz, yx, yy, yz, zx, zy, zz);
    }
    constexpr void Identity() { *this = Matrix3(); }
    constexpr bool operator==(const Matrix3&) const = default;
};

} // namespace Yrn

struct Transform {
    Yrn::Matrix3 m; // rotation and scale, applied first
    Vector3 v;      // translation

    constexpr Transform() = default;
    constexpr Transform(const Yrn::Matrix3& m, const Vector3& v) : m(m), v(v) {}
    constexpr void Reset() { *this = Transform(); }
    // Turns y towards the target from where the transform stands, with x level against `up`.
    void LookAt(const Vector3& target, const Vector3& up);
    constexpr bool operator==(const Transform&) const = default;
};

constexpr void Multiply(const Vector3& p, const Yrn::Matrix3& m, Vector3& out) {
    out = {p.x * m.x.x + p.y * m.y.x + p.z * m.z.x, p.x * m.x.y + p.y * m.y.y + p.z * m.z.y,
           p.x * m.x.z + p.y * m.y.z + p.z * m.z.z};
}
constexpr void Multiply(const Vector3& p, const Transform& t, Vector3& out) {
    const Vector3 offset = t.v;
    Multiply(p, t.m, out);
    out += offset;
}
constexpr void Multiply(const Vector3& p, const Transform& t, Vector3Unaligned& out) {
    Vector3 result;
    Multiply(p, t, result);
    out = result;
}
// Back through an orthonormal transform.
constexpr void Multiply(const Transform& t, const Vector3& p, Vector3& out) {
    const Vector3 q = p - t.v;
    out = {Dot(t.m.x, q), Dot(t.m.y, q), Dot(t.m.z, q)};
}
constexpr void Multiply(const Yrn::Matrix3& a, const Yrn::Matrix3& b, Yrn::Matrix3& out) {
    Yrn::Matrix3 result;
    Multiply(a.x, b, result.x);
    Multiply(a.y, b, result.y);
    Multiply(a.z, b, result.z);
    out = result;
}
constexpr void Multiply(const Transform& a, const Transform& b, Transform& out) {
    Transform result;
    Multiply(a.m, b.m, result.m);
    Multiply(a.v, b, result.v);
    out = result;
}
constexpr void Scale(const Vector3& s, const Yrn::Matrix3& m, Yrn::Matrix3& out) {
    const Vector3 factors = s;
    out = {m.x * factors.x, m.y * factors.y, m.z * factors.z};
}
constexpr void Transpose(const Yrn::Matrix3& m, Yrn::Matrix3& out) {
    out = {m.x.x, m.y.x, m.z.x, m.x.y, m.y.y, m.z.y, m.x.z, m.y.z, m.z.z};
}

// The inverse where the rows are square to each other (a rotation with a scale for each axis), and the
// general one: all zero for a matrix that has none.
void FastInvert(const Yrn::Matrix3& m, Yrn::Matrix3& out);
void Invert(const Yrn::Matrix3& m, Yrn::Matrix3& out);
void FastInvert(const Transform& t, Transform& out);
void Invert(const Transform& t, Transform& out);
// The inverse of an orthonormal transform.
void Transpose(const Transform& t, Transform& out);

// Takes out scale and skew: y keeps its direction, x turns square to y and z.
void Normalize(const Yrn::Matrix3& m, Yrn::Matrix3& out);

// ---- Planes and solids

// The points p with a * p.x + b * p.y + c * p.z + d = 0. The normal (a, b, c) may have any length.
struct Plane {
    float a = 0, b = 0, c = 0, d = 0;

    constexpr Plane() = default;
    constexpr Plane(float a, float b, float c, float d) : a(a), b(b), c(c), d(d) {}
    constexpr Plane(const Vector3& point, const Vector3& normal) { Set(point, normal); }
    constexpr void Set(float newA, float newB, float newC, float newD) { *this = {newA, newB, newC, newD}; }
    constexpr void Set(const Vector3& point, const Vector3& normal) {
        *this = {normal.x, normal.y, normal.z, -::Dot(normal, point)};
    }
    constexpr Vector3 Normal() const { return {a, b, c}; }
    // Above 0 in front; the distance where the normal has length 1.
    constexpr float Dot(const Vector3& p) const { return a * p.x + b * p.y + c * p.z + d; }
    // The plane's point nearest the origin.
    Vector3 On() const;
    constexpr bool operator==(const Plane&) const = default;
};

struct Box {
    Vector3 min, max;

    constexpr Box() = default;
    constexpr Box(const Vector3& min, const Vector3& max) : min(min), max(max) {}
    // The first point makes the box, the others widen it.
    void GrowToContain(const Vector3& p, bool first);
    // Moves the point inside; answers whether it moved.
    bool Clamp(Vector3& p) const;
};

struct Sphere {
    Vector3Unaligned center;
    float radius = 0; // 0 is an empty sphere

    constexpr Sphere() = default;
    constexpr Sphere(const Vector3& center, float radius) : center(center), radius(radius) {}
    constexpr void Zero() { *this = Sphere(); }
    // To the smallest sphere that holds both.
    void GrowToContain(const Sphere& other);
};

struct Segment {
    Vector3 start, end; // t = 0 and t = 1
};

// Kept ready for segment tests.
struct Triangle {
    Vector3 origin, edge1, edge2;
    Vector3 normal; // edge1 x edge2, not of length 1

    void Set(const Vector3& a, const Vector3& b, const Vector3& c);
};

// What a camera sees, along its y axis. All planes face inwards.
struct Frustum {
    Plane near, far, left, right, top, bottom;

    // `fov` is the angle between top and bottom; 0 gives parallel sides: |x| <= 1 and |z| <= aspect.
    void Set(float nearDistance, float farDistance, float fov, float aspect);
};

void Multiply(const Plane& plane, const Transform& t, Plane& out);
// Grows the box about its centre.
void Multiply(const Box& box, float s, Box& out);
// Moves the centre; the radius stays whatever the scale.
void Multiply(const Sphere& sphere, const Transform& t, Sphere& out);
Vector3 ProjectOnto(const Vector3& v, const Plane& plane);

// On the front side or on the plane.
constexpr bool operator<=(const Vector3& p, const Plane& plane) { return plane.Dot(p) >= 0; }
// Wholly behind the plane, and wholly outside the frustum.
constexpr bool operator>(const Sphere& sphere, const Plane& plane) {
    return plane.Dot(sphere.center) < -sphere.radius;
}
constexpr bool operator>(const Sphere& sphere, const Frustum& f) {
    return sphere > f.near || sphere > f.far || sphere > f.left || sphere > f.right || sphere > f.top ||
           sphere > f.bottom;
}

bool Intersect(const Segment& segment, const Sphere& sphere);
// `t` is where the segment meets the triangle's plane, written even on a miss beside the triangle. With
// `cull` only segments that run against the normal hit.
bool Intersect(const Segment& segment, const Triangle& triangle, bool cull, float& t);

// ---- Flat shapes

namespace Yrn {

// The last point joins the first.
struct Polygon {
    std::vector<Vector2> points;
};

// A line: `dir` runs along it where two lines meet, and is the normal that points to the front where a line
// divides the plane.
struct Ray {
    Vector2 base, dir;
};

struct Rect {
    float x = 0, y = 0, w = 0, h = 0;

    constexpr Rect() = default;
    constexpr Rect(float x, float y, float w, float h) : x(x), y(y), w(w), h(h) {}
    constexpr void Set(float newX, float newY, float newW, float newH) { *this = {newX, newY, newW, newH}; }
    constexpr bool operator==(const Rect&) const = default;
};

} // namespace Yrn

// Where two lines cross; the base of `a` when they are parallel.
void Intersect(const Yrn::Ray& a, const Yrn::Ray& b, Vector2& out);
// The dividing line that a plane draws on the x-y plane of a frame.
void Intersect(const Transform& frame, const Plane& plane, Yrn::Ray& out);
// What lies in front of a dividing line or on it.
void Clip(const Yrn::Polygon& in, const Yrn::Ray& line, Yrn::Polygon& out);

// ---- Streams

TextStream& operator<<(TextStream& stream, const Vector2& v);
TextStream& operator<<(TextStream& stream, const Vector3& v);
TextStream& operator<<(TextStream& stream, const Yrn::Matrix3& m);
TextStream& operator<<(TextStream& stream, const Transform& t);

// Floats in the order of the fields.
BinStream& operator<<(BinStream& stream, const Vector2& v);
BinStream& operator<<(BinStream& stream, const Vector3& v);
BinStream& operator<<(BinStream& stream, const Vector4& v);
BinStream& operator<<(BinStream& stream, const Yrn::Matrix3& m);
BinStream& operator<<(BinStream& stream, const Transform& t);
BinStream& operator<<(BinStream& stream, const Plane& plane);
BinStream& operator<<(BinStream& stream, const Box& box);
BinStream& operator<<(BinStream& stream, const Sphere& sphere);
BinStream& operator<<(BinStream& stream, const Yrn::Rect& rect);
BinStream& operator>>(BinStream& stream, Vector2& v);
BinStream& operator>>(BinStream& stream, Vector3& v);
BinStream& operator>>(BinStream& stream, Vector4& v);
BinStream& operator>>(BinStream& stream, Yrn::Matrix3& m);
BinStream& operator>>(BinStream& stream, Transform& t);
BinStream& operator>>(BinStream& stream, Plane& plane);
BinStream& operator>>(BinStream& stream, Box& box);
BinStream& operator>>(BinStream& stream, Sphere& sphere);
BinStream& operator>>(BinStream& stream, Yrn::Rect& rect);
