#include "render/console/Skin.h"

#include <algorithm>

namespace {

using Float4 = float __attribute__((vector_size(16)));

// Rows as the processor adds them: four floats at once.
struct Matrix {
    Float4 x, y, z, v;

    Matrix& operator+=(const Matrix& b) { return x += b.x, y += b.y, z += b.z, v += b.v, *this; }
    friend Matrix operator*(const Matrix& a, float s) { return {a.x * s, a.y * s, a.z * s, a.v * s}; }
    friend Matrix operator-(const Matrix& a, const Matrix& b) {
        return {a.x - b.x, a.y - b.y, a.z - b.z, a.v - b.v};
    }
};

Matrix Load(const Transform& xfm) {
    const auto row = [](const Vector3& v) { return Float4{v.x, v.y, v.z, 0}; };
    return {row(xfm.m.x), row(xfm.m.y), row(xfm.m.z), row(xfm.v)};
}

constexpr float Weight(uint16_t weight) { return weight * (1 / 65536.f); }

// Two bones share whatever the second leaves.
Matrix Blend(const Matrix* bones, const uint16_t* weights, int count) {
    if (count == 2) {
        Matrix sum = bones[0];
        return sum += (bones[1] - bones[0]) * Weight(weights[1]);
    }
    Matrix sum = bones[0] * Weight(weights[0]);
    for (int i = 1; i < count; ++i)
        if (weights[i]) sum += bones[i] * Weight(weights[i]);
    return sum;
}

int8_t Pack(float value) { return int8_t(value > -128 ? std::min(value, 127.f) : -128); }

} // namespace

void SkinVertices(const VPosNrm* vertices, int count, const uint16_t* weights, const Transform* bones,
                  int boneCount, VPosNrm* out) {
    Matrix matrices[4];
    for (int i = 0; i < boneCount; ++i) matrices[i] = Load(bones[i]);
    for (int i = 0; i < count; ++i, weights += boneCount) {
        const Matrix m = Blend(matrices, weights, boneCount);
        const VPosNrm& in = vertices[i];
        const Float4 p = m.x * in.mPosition[0] + m.y * in.mPosition[1] + m.z * in.mPosition[2] + m.v;
        const Float4 n = m.x * float(in.mNormal[0]) + m.y * float(in.mNormal[1]) + m.z * float(in.mNormal[2]);
        out[i] = {{p[0], p[1], p[2]}, {Pack(n[0]), Pack(n[1]), Pack(n[2]), 0}};
    }
}
