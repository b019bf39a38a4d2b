#pragma once
// Bends vertices by the bones that they hang on.

#include "core/Geo.h"

#include <cstdint>

// A vertex as the graphics processor reads it.
struct VPosNrm {
    float mPosition[3];
    int8_t mNormal[4]; // in steps of 1/64; the last is unused
};

// `weights` holds `boneCount` of them for each vertex, in steps of 1/65536; there are two to four bones.
void SkinVertices(const VPosNrm* vertices, int count, const uint16_t* weights, const Transform* bones,
                  int boneCount, VPosNrm* out);
