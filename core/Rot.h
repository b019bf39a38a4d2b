#pragma once
// Rotations: quaternions, Euler angles, turns about the axes, and the splines of keyframe animation.
//
// Euler angles turn a point about y first, then about x, then about z; positive angles turn +y to +z about
// x, +z to +x about y and +x to +y about z. Where the table sine is said to be used, see core/Trig.h.

#include "core/Geo.h"
#include "core/Keys.h"

namespace Yrn {

// The vector part, then the scalar part. The identity is (0, 0, 0, 1).
class Quat {
public:
    float x = 0, y = 0, z = 0, w = 0;

    constexpr Quat() = default;
    constexpr Quat(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}
    explicit Quat(const Matrix3& m) { Set(m); }

    constexpr void Set(float newX, float newY, float newZ, float newW) { *this = {newX, newY, newZ, newW}; }
    // By an angle about an axis of length 1, and from Euler angles: both with the table sine.
    void Set(const Vector3& axis, float angle);
    void Set(const Vector3& euler);
    void Set(const Matrix3& m);
    constexpr bool operator==(const Quat&) const = default;
};

} // namespace Yrn

// ---- Quaternions

// The dot product of the four components.
constexpr float operator*(const Yrn::Quat& a, const Yrn::Quat& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}
// Turns by b first, then by a: the other way round than matrices.
void Multiply(const Yrn::Quat& a, const Yrn::Quat& b, Yrn::Quat& out);
void Multiply(const Vector3& v, const Yrn::Quat& q, Vector3& out);
// To length 1; all zero when it is too short to have a direction.
void Normalize(const Yrn::Quat& q, Yrn::Quat& out);
// q and -q are the same rotation: picks the one on the side of `ref`.
void NormalizeTo(const Yrn::Quat& ref, Yrn::Quat& q);

// The shortest rotation that carries one direction onto another, and a unit vector onto +x.
void MakeRotQuat(const Vector3& a, const Vector3& b, Yrn::Quat& q);
void MakeRotQuatUnitX(const Vector3& v, Yrn::Quat& q);

// ---- Matrices, Euler angles and scale

// `fast` takes the table sine.
void MakeRotMatrix(const Vector3& euler, Yrn::Matrix3& m, bool fast);
void MakeRotMatrix(const Yrn::Quat& q, Yrn::Matrix3& m);
// y points along `y`, with `z` as the hint of what is up.
void MakeRotMatrix(const Vector3& y, const Vector3& z, Yrn::Matrix3& m);
void MakeRotMatrixX(float angle, Yrn::Matrix3& m);

void MakeEuler(const Yrn::Matrix3& m, Vector3& euler);
void MakeEuler(const Yrn::Quat& q, Vector3& euler);
// The lengths of the rows; z is negative for a mirrored matrix.
void MakeScale(const Yrn::Matrix3& m, Vector3& scale);
void MakeEulerScale(const Yrn::Matrix3& m, Vector3& euler, Vector3& scale);
// Keeps the heading alone: z stands upright.
void MakeVertical(Yrn::Matrix3& m);

float GetXAngle(const Yrn::Matrix3& m);
float GetYAngle(const Yrn::Matrix3& m);
float GetZAngle(const Yrn::Matrix3& m);

// With the table sine.
void RotateAboutX(const Yrn::Matrix3& m, float angle, Yrn::Matrix3& out);
void RotateAboutZ(const Yrn::Matrix3& m, float angle, Yrn::Matrix3& out);
void RotateAboutZ(const Vector3& v, float angle, Vector3& out);

// ---- Blending

// A normalised linear blend the shorter way round; exactly a at t = 0 and b at t = 1.
void Interp(const Yrn::Quat& a, const Yrn::Quat& b, float t, Yrn::Quat& out);
inline void FastInterp(const Yrn::Quat& a, const Yrn::Quat& b, float t, Yrn::Quat& out) {
    Interp(a, b, t, out);
}
// For rotations close together: as it comes, neither on the shorter way nor normalised.
void FasterInterp(const Yrn::Quat& a, const Yrn::Quat& b, float t, Yrn::Quat& out);
// From q at t = 0 to the identity at t = 1.
void IdentityInterp(const Yrn::Quat& q, float t, Yrn::Quat& out);
// Rotations alone: scale is lost.
void Interp(const Yrn::Matrix3& a, const Yrn::Matrix3& b, float t, Yrn::Matrix3& out);

// ---- Angles

// Into [-pi, pi).
float LimitAng(float angle);
float InterpAng(float a, float b, float t);
// In steps of 0.0006103515625 radians.
int MakeShortAng(float angle);

// ---- Splines through keys

// The curve's direction at a key, for one step from key to key: frames play no part.
void SplineTangent(const Keys<Vector3, Vector3>& keys, int index, Vector3& out);
// The derivative of the Hermite curve from p0 with tangent m0 to p1 with tangent m1.
void InterpTangent(const Vector3& p0, const Vector3& m0, const Vector3& p1, const Vector3& m1, float t,
                   Vector3& out);
// The value at a frame, on straight lines or a Hermite curve, and if wanted the direction of travel there. An
// empty list writes nothing.
void InterpVector(const Keys<Vector3, Vector3>& keys, bool spline, float frame, Vector3& out,
                  Vector3* tangent);
// A Catmull-Rom curve; wants two keys and a frame between the first and the last.
void QuatSpline(const Keys<Yrn::Quat, Yrn::Quat>& keys, float frame, Yrn::Quat& out);

TextStream& operator<<(TextStream& stream, const Yrn::Quat& q);
BinStream& operator<<(BinStream& stream, const Yrn::Quat& q);
BinStream& operator>>(BinStream& stream, Yrn::Quat& q);
