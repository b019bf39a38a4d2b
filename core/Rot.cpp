#include "core/Rot.h"

#include "core/BinStream.h"
#include "core/TextStream.h"
#include "core/Trig.h"

#include <algorithm>
#include <cmath>
#include <utility>

// ---- Quaternions

void Yrn::Quat::Set(const Vector3& axis, float angle) {
    const float s = Sine(angle / 2);
    Set(axis.x * s, axis.y * s, axis.z * s, Cosine(angle / 2));
}

void Yrn::Quat::Set(const Vector3& euler) {
    const float sx = Sine(euler.x / 2), cx = Cosine(euler.x / 2);
    const float sy = Sine(euler.y / 2), cy = Cosine(euler.y / 2);
    const float sz = Sine(euler.z / 2), cz = Cosine(euler.z / 2);
    const Quat yx(sx * cy, cx * sy, sx * sy, cx * cy); // about y, then about x
    Set(cz * yx.x - sz * yx.y, cz * yx.y + sz * yx.x, cz * yx.z + sz * yx.w, cz * yx.w - sz * yx.z);
}

// The largest of the four components is found first and the others by dividing through it. A positive trace
// says that w is large enough; else it is the one whose diagonal element is the largest.
void Yrn::Quat::Set(const Matrix3& matrix) {
    const float m[3][3] = {{matrix.x.x, matrix.x.y, matrix.x.z},
                           {matrix.y.x, matrix.y.y, matrix.y.z},
                           {matrix.z.x, matrix.z.y, matrix.z.z}};
    const float trace = m[0][0] + m[1][1] + m[2][2];
    if (trace > 0) {
        const float s = std::sqrt(trace + 1);
        const float f = 0.5f / s;
        Set((m[1][2] - m[2][1]) * f, (m[2][0] - m[0][2]) * f, (m[0][1] - m[1][0]) * f, s / 2);
        return;
    }
    int i = m[1][1] > m[0][0] ? 1 : 0;
    if (m[2][2] > m[i][i]) i = 2;
    const int j = (i + 1) % 3, k = (i + 2) % 3;
    const float s = std::sqrt(std::fmax(0.0f, m[i][i] - m[j][j] - m[k][k] + 1));
    const float f = s == 0 ? 0 : 0.5f / s;
    float v[3];
    v[i] = s / 2;
    v[j] = (m[i][j] + m[j][i]) * f;
    v[k] = (m[i][k] + m[k][i]) * f;
    Set(v[0], v[1], v[2], (m[j][k] - m[k][j]) * f);
}

void Multiply(const Yrn::Quat& a, const Yrn::Quat& b, Yrn::Quat& out) {
    out = {a.w * b.x + b.w * a.x + a.y * b.z - a.z * b.y, a.w * b.y + b.w * a.y + a.z * b.x - a.x * b.z,
           a.w * b.z + b.w * a.z + a.x * b.y - a.y * b.x, a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z};
}

void Multiply(const Vector3& v, const Yrn::Quat& q, Vector3& out) {
    Yrn::Matrix3 m;
    MakeRotMatrix(q, m);
    Multiply(v, m, out);
}

void Normalize(const Yrn::Quat& q, Yrn::Quat& out) {
    const float square = q * q;
    const float f = square < 0.00001f ? 0 : 1 / std::sqrt(square);
    out = {q.x * f, q.y * f, q.z * f, q.w * f};
}

void NormalizeTo(const Yrn::Quat& ref, Yrn::Quat& q) {
    if (q * ref < 0) q = {-q.x, -q.y, -q.z, -q.w};
}

// Half the angle between a and b has the cosine w; the sine comes with the cross product.
void MakeRotQuat(const Vector3& a, const Vector3& b, Yrn::Quat& q) {
    const float lengths = std::sqrt(LengthSquared(a) * LengthSquared(b));
    const float w = std::sqrt(0.5f + 0.5f * Dot(a, b) / lengths);
    if (w > 1e-7f) {
        Vector3 axis = Cross(a, b);
        axis *= 0.5f / (lengths * w);
        q = {axis.x, axis.y, axis.z, w};
        return;
    }
    // Opposite directions: half a turn about any axis square to them, z where that will do.
    Vector3 axis(0, 0, 1);
    if (a.z != 0 && lengths > 0) {
        axis = Normalized(Cross(a, std::fabs(a.z) > std::fabs(a.x) ? Vector3(1, 0, 0) : Vector3(0, 1, 0)));
    }
    q = {axis.x, axis.y, axis.z, 0};
}

void MakeRotQuatUnitX(const Vector3& v, Yrn::Quat& q) {
    const float w = std::sqrt(std::fmax(0.0f, 0.5f + 0.5f * v.x));
    if (w > 1e-7f)
        q = {0, v.z * (0.5f / w), -v.y * (0.5f / w), w};
    else
        q = {0, 0, 1, 0};
}

// ---- Matrices, Euler angles and scale

void MakeRotMatrix(const Vector3& euler, Yrn::Matrix3& m, bool fast) {
    const auto sincos = [fast](float angle) {
        return fast ? std::pair(Sine(angle), Cosine(angle)) : std::pair(std::sin(angle), std::cos(angle));
    };
    const auto [sx, cx] = sincos(euler.x);
    const auto [sy, cy] = sincos(euler.y);
    const auto [sz, cz] = sincos(euler.z);
    m.Set(cy * cz - sy * sz * sx, cz * sy * sx + cy * sz, -sy * cx, //
          -cx * sz, cx * cz, sx,                                    //
          cy * sz * sx + cz * sy, sy * sz - cy * cz * sx, cy * cx);
}

void MakeRotMatrix(const Yrn::Quat& q, Yrn::Matrix3& m) {
    const float x = 2 * q.x, y = 2 * q.y, z = 2 * q.z;
    const float xx = x * q.x, yy = y * q.y, zz = z * q.z;
    const float xy = x * q.y, xz = x * q.z, yz = y * q.z;
    const float xw = x * q.w, yw = y * q.w, zw = z * q.w;
    m.Set(1 - yy - zz, xy + zw, xz - yw, //
          xy - zw, 1 - zz - xx, yz + xw, //
          xz + yw, yz - xw, 1 - xx - yy);
}

void MakeRotMatrix(const Vector3& y, const Vector3& z, Yrn::Matrix3& m) {
    const Vector3 up = z;
    m.y = Normalized(y);
    m.x = Normalized(Cross(m.y, up));
    m.z = Cross(m.x, m.y);
}

void MakeRotMatrixX(float angle, Yrn::Matrix3& m) {
    const float s = Sine(angle), c = Cosine(angle);
    m.Set(1, 0, 0, 0, c, s, 0, -s, c);
}

// Arctangents in double precision, so that they do not depend on how the library rounds single ones.
static float ATan2(double y, double x) { return static_cast<float>(std::atan2(y, x)); }

void MakeEuler(const Yrn::Matrix3& m, Vector3& euler) {
    const float sx = m.y.z;
    if (std::fabs(sx) > 1)
        euler = {sx > 0 ? kPi / 2 : -kPi / 2, 0, ATan2(m.x.y, m.x.x)};
    else
        euler = {std::asin(sx), ATan2(-m.x.z, m.z.z), ATan2(-m.y.x, m.y.y)};
}

void MakeEuler(const Yrn::Quat& q, Vector3& euler) {
    Yrn::Matrix3 m;
    MakeRotMatrix(q, m);
    MakeEuler(m, euler);
}

void MakeScale(const Yrn::Matrix3& m, Vector3& scale) {
    const Vector3 z = Cross(m.x, m.y);
    const bool mirrored = Dot(z, m.z) <= 0;
    scale = {Length(m.x), Length(m.y), mirrored ? -Length(m.z) : Length(m.z)};
}

void MakeEulerScale(const Yrn::Matrix3& m, Vector3& euler, Vector3& scale) {
    Yrn::Matrix3 rotation = m;
    MakeScale(m, scale);
    if (scale.x != 0) rotation.x *= 1 / scale.x;
    if (scale.y != 0) rotation.y *= 1 / scale.y;
    if (scale.z != 0) rotation.z *= 1 / scale.z;
    MakeEuler(rotation, euler);
}

void MakeVertical(Yrn::Matrix3& m) {
    m.z = {0, 0, 1};
    m.y.z = 0;
    m.y = Normalized(m.y);
    m.x = Cross(m.y, m.z);
}

float GetXAngle(const Yrn::Matrix3& m) { return ATan2(m.y.z, m.y.y); }
float GetYAngle(const Yrn::Matrix3& m) { return ATan2(-m.x.z, m.z.z); }
float GetZAngle(const Yrn::Matrix3& m) { return -ATan2(m.y.x, m.y.y); }

void RotateAboutX(const Yrn::Matrix3& m, float angle, Yrn::Matrix3& out) {
    const float s = Sine(angle), c = Cosine(angle);
    const auto turn = [s, c](const Vector3& v) { return Vector3(v.x, v.y * c - v.z * s, v.y * s + v.z * c); };
    out = {turn(m.x), turn(m.y), turn(m.z)};
}

static Vector3 TurnAboutZ(const Vector3& v, float s, float c) {
    return {v.x * c - v.y * s, v.x * s + v.y * c, v.z};
}

void RotateAboutZ(const Yrn::Matrix3& m, float angle, Yrn::Matrix3& out) {
    const float s = Sine(angle), c = Cosine(angle);
    out = {TurnAboutZ(m.x, s, c), TurnAboutZ(m.y, s, c), TurnAboutZ(m.z, s, c)};
}

void RotateAboutZ(const Vector3& v, float angle, Vector3& out) {
    out = TurnAboutZ(v, Sine(angle), Cosine(angle));
}

// ---- Blending

void Interp(const Yrn::Quat& a, const Yrn::Quat& b, float t, Yrn::Quat& out) {
    if (t == 0 || t == 1) {
        out = t == 0 ? a : b;
        return;
    }
    Yrn::Quat end = b;
    NormalizeTo(a, end);
    FasterInterp(a, end, t, out);
    Normalize(out, out);
}

void FasterInterp(const Yrn::Quat& a, const Yrn::Quat& b, float t, Yrn::Quat& out) {
    out = {Interp(a.x, b.x, t), Interp(a.y, b.y, t), Interp(a.z, b.z, t), Interp(a.w, b.w, t)};
}

void IdentityInterp(const Yrn::Quat& q, float t, Yrn::Quat& out) { Interp(q, {0, 0, 0, 1}, t, out); }

void Interp(const Yrn::Matrix3& a, const Yrn::Matrix3& b, float t, Yrn::Matrix3& out) {
    Yrn::Quat q;
    Interp(Yrn::Quat(a), Yrn::Quat(b), t, q);
    MakeRotMatrix(q, out);
}

// ---- Angles

float LimitAng(float angle) {
    const float rest = std::fmod(angle + kPi, 2 * kPi);
    return rest < 0 ? rest + kPi : rest - kPi;
}

float InterpAng(float a, float b, float t) { return a + t * LimitAng(b - a); }

int MakeShortAng(float angle) { return Truncate(std::floor(angle / 0.0006103515625f + 0.5f)); }

// ---- Splines through keys

void SplineTangent(const Keys<Vector3, Vector3>& keys, int index, Vector3& out) {
    const int last = static_cast<int>(keys.size()) - 1;
    const auto step = [&](int from, int to) {
        const Vector3 difference = keys[to].value - keys[from].value;
        return difference;
    };
    if (last == 1) {
        out = step(0, 1);
    } else if (index == 0 || index == last) {
        // The end's own step, bent away from where the next key turns to.
        const Vector3 near = index == 0 ? step(0, 1) : step(last - 1, last);
        const Vector3 far = index == 0 ? step(0, 2) : step(last - 2, last);
        out = near * 1.5f + far * -0.25f;
    } else {
        out = step(index - 1, index + 1) * 0.5f;
    }
}

// The four weights of a Hermite segment, or of its derivative.
struct HermiteWeights {
    float p0, m0, p1, m1;

    Vector3 Sum(const Vector3& start, const Vector3& startTangent, const Vector3& end,
                const Vector3& endTangent) const {
        Vector3 sum = start * p0 + startTangent * m0 + end * p1 + endTangent * m1;
        return sum;
    }
};

void InterpTangent(const Vector3& p0, const Vector3& m0, const Vector3& p1, const Vector3& m1, float t,
                   Vector3& out) {
    const float t2 = t * t;
    const HermiteWeights weights = {6 * t2 - 6 * t, 3 * t2 - 4 * t + 1, 6 * t - 6 * t2, 3 * t2 - 2 * t};
    out = weights.Sum(p0, m0, p1, m1);
}

// The direction of travel on a key or beyond the ends.
static void TangentAtKey(const Keys<Vector3, Vector3>& keys, bool spline, int index, Vector3& out) {
    const int last = static_cast<int>(keys.size()) - 1;
    index = std::min(index, last);
    if (spline) return SplineTangent(keys, index, out);
    index = std::max(index, 1);
    out = keys[index].value - keys[index - 1].value;
}

void InterpVector(const Keys<Vector3, Vector3>& keys, bool spline, float frame, Vector3& out,
                  Vector3* tangent) {
    const Vector3 *start, *end;
    float t;
    const int index = keys.AtFrame(frame, start, end, t);
    if (!start) return;

    if (start == end) {
        out = *start;
        if (!tangent) return;
        if (keys.size() < 2)
            *tangent = {0, 1, 0};
        else
            TangentAtKey(keys, spline, index, *tangent);
        return;
    }
    if (!spline) {
        Interp(*start, *end, t, out);
        if (tangent) *tangent = *end - *start;
        return;
    }
    Vector3 m0, m1;
    SplineTangent(keys, index - 1, m0);
    SplineTangent(keys, index, m1);
    const float t2 = t * t, t3 = t2 * t;
    const HermiteWeights weights = {2 * t3 - 3 * t2 + 1, t3 - 2 * t2 + t, 3 * t2 - 2 * t3, t3 - t2};
    out = weights.Sum(*start, m0, *end, m1);
    if (tangent) InterpTangent(*start, m0, *end, m1, t, *tangent);
}

void QuatSpline(const Keys<Yrn::Quat, Yrn::Quat>& keys, float frame, Yrn::Quat& out) {
    const int last = static_cast<int>(keys.size()) - 1;
    if (last < 1) {
        if (last == 0) out = keys[0].value;
        return;
    }
    const Yrn::Quat *start, *end;
    float t;
    const int hi = std::clamp(keys.AtFrame(frame, start, end, t), 1, last);
    const int lo = hi - 1;
    if (frame == keys[lo].frame || frame == keys[hi].frame) {
        out = keys[frame == keys[lo].frame ? lo : hi].value;
        return;
    }
    const float span = keys[hi].frame - keys[lo].frame;
    t = span == 0 ? 0 : (frame - keys[lo].frame) / span;

    // The two keys around the frame and their outer neighbours, all on the side of the first.
    const Yrn::Quat q1 = keys[lo].value;
    Yrn::Quat q0 = keys[std::max(lo - 1, 0)].value, q2 = keys[hi].value;
    Yrn::Quat q3 = keys[std::min(hi + 1, last)].value;
    for (Yrn::Quat* q : {&q0, &q2, &q3}) NormalizeTo(q1, *q);

    const auto curve = [t](float v0, float v1, float v2, float v3) {
        return 0.5f * (2 * v1 + (v2 - v0) * t + (2 * v0 - 5 * v1 + 4 * v2 - v3) * t * t +
                       (3 * v1 - v0 - 3 * v2 + v3) * t * t * t);
    };
    Normalize({curve(q0.x, q1.x, q2.x, q3.x), curve(q0.y, q1.y, q2.y, q3.y), curve(q0.z, q1.z, q2.z, q3.z),
               curve(q0.w, q1.w, q2.w, q3.w)},
              out);
}

// ---- Streams

TextStream& operator<<(TextStream& stream, const Yrn::Quat& q) {
    return stream << "(x:" << q.x << " y:" << q.y << " z:" << q.z << " w:" << q.w << ")";
}

BinStream& operator<<(BinStream& stream, const Yrn::Quat& q) { return stream << q.x << q.y << q.z << q.w; }
BinStream& operator>>(BinStream& stream, Yrn::Quat& q) { return stream >> q.x >> q.y >> q.z >> q.w; }
