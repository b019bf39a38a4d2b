#pragma once
// From the engine's transforms and colours to the graphics processor's, and the vertex formats of the console
// renderer.

#include "core/Color.h"
#include "core/Geo.h"
#include "platform/GXTypes.h"
#include "platform/MTX.h"

#include <initializer_list>

constexpr uint32_t kFarthestDepth = 0xFFFFFF;

// Formats of vertices, each with one kind of drawing.
constexpr GXVtxFmt kMeshFormat = GX_VTXFMT0;
constexpr GXVtxFmt kDepthOfFieldFormat = GX_VTXFMT2;
constexpr GXVtxFmt kParticleFormat = GX_VTXFMT4;
constexpr GXVtxFmt kKaleidoscopeFormat = GX_VTXFMT5;
constexpr GXVtxFmt kScreenFormat = GX_VTXFMT6; // rectangles and lines; texture coordinates are 0 or 1
constexpr GXVtxFmt kStringFormat = GX_VTXFMT7;
void SetVertexFormats();
// What follows GXBegin for each vertex.
void SetDirectVertices(std::initializer_list<GXAttr> attributes);
// Of a rectangle, counter-clockwise on the screen: 1 at the right, 1 at the bottom.
constexpr int kQuadCorners[4][2] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};

uint32_t MakeU32Color(const Yrn::Color& color); // red in the top byte
uint8_t ColorByte(float value);                 // 1 is 255

void MakeWiiMtx(const Transform& xfm, Mtx out);
// Of texture coordinates; centred turns and scales about the texture's middle.
void MakeWiiMtxTex(const Transform& xfm, bool centred, Mtx out);

// Loads the matrix that places what is drawn, and with it the one for its normals.
void LoadModelView(const Mtx matrix);
void LoadModelView(const Transform& xfm);

// Every stage takes its texture's colours as they are.
void ClearSwapTables();
