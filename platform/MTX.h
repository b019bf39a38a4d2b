#pragma once

// The console's matrix library: 3 x 4 matrices for column vectors, and the projections of the graphics
// processor. A result may be one of the inputs.

using Mtx = float[3][4];
using Mtx44 = float[4][4];

struct MTXVec {
    float x, y, z;
};

void PSMTXIdentity(Mtx result);
void PSMTXCopy(const Mtx source, Mtx result);
void PSMTXConcat(const Mtx a, const Mtx b, Mtx result); // b acts first
bool PSMTXInverse(const Mtx source, Mtx result);        // false: there is none
bool PSMTXInvXpose(const Mtx source, Mtx result);       // inverse transposed, for normals
void PSMTXTrans(Mtx result, float x, float y, float z);
void PSMTXScale(Mtx result, float x, float y, float z);

void C_MTXLookAt(Mtx result, const MTXVec& eye, const MTXVec& up, const MTXVec& target);
void C_MTXOrtho(Mtx44 result, float top, float bottom, float left, float right, float nearPlane,
                float farPlane);

// From view space to the coordinates of a projected texture; the angle is in degrees.
void C_MTXLightPerspective(Mtx result, float fovY, float aspect, float scaleS, float scaleT, float transS,
                           float transT);
