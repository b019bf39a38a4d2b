#include "platform/MTX.h"

#include <cmath>
#include <cstring>

namespace {

constexpr float kPi = 3.14159265f;

MTXVec Cross(const MTXVec& a, const MTXVec& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

float Dot(const MTXVec& a, const MTXVec& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

MTXVec Normalized(const MTXVec& v) {
    const float length = std::sqrt(Dot(v, v));
    return length > 0 ? MTXVec{v.x / length, v.y / length, v.z / length} : v;
}

MTXVec Row(const Mtx m, int row) { return {m[row][0], m[row][1], m[row][2]}; }

void SetRow(Mtx m, int row, const MTXVec& v, float translation) {
    const float values[4] = {v.x, v.y, v.z, translation};
    std::memcpy(m[row], values, sizeof values);
}

} // namespace

void PSMTXIdentity(Mtx result) { PSMTXScale(result, 1, 1, 1); }
void PSMTXCopy(const Mtx source, Mtx result) { std::memmove(result, source, sizeof(Mtx)); }

void PSMTXConcat(const Mtx a, const Mtx b, Mtx result) {
    Mtx product;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 4; ++column)
            product[row][column] = a[row][0] * b[0][column] + a[row][1] * b[1][column] +
                                   a[row][2] * b[2][column] + (column == 3 ? a[row][3] : 0);
    PSMTXCopy(product, result);
}

// The rows of the inverse transposed are the cross products of the rows, over the determinant.
bool PSMTXInvXpose(const Mtx source, Mtx result) {
    const MTXVec x = Row(source, 0), y = Row(source, 1), z = Row(source, 2);
    const MTXVec rows[3] = {Cross(y, z), Cross(z, x), Cross(x, y)};
    const float determinant = Dot(x, rows[0]);
    if (determinant == 0) return false;
    for (int i = 0; i < 3; ++i)
        SetRow(result, i, {rows[i].x / determinant, rows[i].y / determinant, rows[i].z / determinant}, 0);
    return true;
}

bool PSMTXInverse(const Mtx source, Mtx result) {
    Mtx transposed;
    if (!PSMTXInvXpose(source, transposed)) return false;
    const MTXVec moved = {source[0][3], source[1][3], source[2][3]};
    for (int i = 0; i < 3; ++i) {
        const MTXVec row = {transposed[0][i], transposed[1][i], transposed[2][i]};
        SetRow(result, i, row, -Dot(row, moved));
    }
    return true;
}

void PSMTXTrans(Mtx result, float x, float y, float z) {
    const Mtx m = {{1, 0, 0, x}, {0, 1, 0, y}, {0, 0, 1, z}};
    PSMTXCopy(m, result);
}

void PSMTXScale(Mtx result, float x, float y, float z) {
    const Mtx m = {{x, 0, 0, 0}, {0, y, 0, 0}, {0, 0, z, 0}};
    PSMTXCopy(m, result);
}

void C_MTXLookAt(Mtx result, const MTXVec& eye, const MTXVec& up, const MTXVec& target) {
    const MTXVec back = Normalized({eye.x - target.x, eye.y - target.y, eye.z - target.z});
    const MTXVec right = Normalized(Cross(up, back));
    const MTXVec above = Cross(back, right);
    SetRow(result, 0, right, -Dot(eye, right));
    SetRow(result, 1, above, -Dot(eye, above));
    SetRow(result, 2, back, -Dot(eye, back));
}

void C_MTXOrtho(Mtx44 result, float top, float bottom, float left, float right, float nearPlane,
                float farPlane) {
    const float depth = farPlane - nearPlane;
    const Mtx44 m = {{2 / (right - left), 0, 0, -(right + left) / (right - left)},
                     {0, 2 / (top - bottom), 0, -(top + bottom) / (top - bottom)},
                     {0, 0, -1 / depth, -farPlane / depth},
                     {0, 0, 0, 1}};
    std::memcpy(result, m, sizeof m);
}

void C_MTXLightPerspective(Mtx result, float fovY, float aspect, float scaleS, float scaleT, float transS,
                           float transT) {
    const float cotangent = 1 / std::tan(fovY * kPi / 360);
    const Mtx m = {
        {cotangent / aspect * scaleS, 0, -transS, 0}, {0, cotangent * scaleT, -transT, 0}, {0, 0, -1, 0}};
    PSMTXCopy(m, result);
}
