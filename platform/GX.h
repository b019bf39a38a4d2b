#pragma once

// The console's graphics processor, on OpenGL. Callers set state, then draw: at a draw the
// texture-environment stages, lights and coordinate generators in force become a shader, made once for each
// combination. Pictures are drawn into the embedded frame buffer, 640 x 528 with its origin at the top left,
// and copied from there into textures and into the external frame buffers that the video interface (VI.h)
// shows.
//
// Callers always count in those dots. On a graphics card the video interface makes the frame buffer as fine
// as the window, with smooth edges, and copies keep that.
//
// Main thread only. Commands run in the order they are given, so there is no command memory to hand over, no
// break point and nothing to flush.

#include "platform/GXTypes.h"
#include "platform/MTX.h"

#include <cstddef>

constexpr int kGXFrameBufferWidth = 640;
constexpr int kGXFrameBufferHeight = 528;

void GXInit();

// Waits until everything asked for so far is drawn.
void GXDrawDone();

// Calls back with the token as soon as everything before it is drawn.
void GXSetDrawSync(uint16_t token);
void GXSetDrawSyncCallback(void (*callback)(uint16_t token));

// ---- Memory that the graphics processor reads: texels, palettes, vertex arrays and display lists

// The program has written these bytes. Of memory stored this way the graphics processor keeps copies and
// looks at it again only after the next store; arrays and lists never stored are read at every draw.
void DCStoreRange(const void* address, size_t bytes);

// The program is about to read these bytes: what GXCopyTex has copied to them arrives only now.
void DCInvalidateRange(void* address, size_t bytes);

// The memory is about to be freed or put to other use: drops the copies made of it.
void GXReleaseMemory(const void* address, size_t bytes);

// ---- Vertices

// A format says how each attribute is written; positions have 2 or 3 components and the others a fixed
// number.
void GXSetVtxAttrFmt(GXVtxFmt format, GXAttr attribute, int components, GXCompType type, int fractionBits);

// The attributes that the next draws send, directly after GXBegin or as indices into arrays.
void GXClearVtxDesc();
void GXSetVtxDesc(GXAttr attribute, GXAttrType type);
void GXSetArray(GXAttr attribute, const void* first, int stride);

// Draws a recorded list: for each primitive a byte (GXPrimitive + GXVtxFmt), a 16-bit vertex count, and for
// each vertex one index an attribute, all the same; big-endian, padded with zeros.
void GXCallDisplayList(const void* list, size_t bytes);

// Draws primitives whose values follow: for each vertex every direct attribute in the order of GXAttr, by the
// functions below. GXEnd draws them.
void GXBegin(GXPrimitive primitive, GXVtxFmt format, int vertices);
void GXEnd();

extern uint8_t* gGXVertexPipe;

template <class T, int N> inline void GXSendValues(const T (&values)[N]) {
    for (int i = 0; i < N; ++i) reinterpret_cast<T*>(gGXVertexPipe)[i] = values[i];
    gGXVertexPipe += (sizeof values + 3) & ~size_t(3); // every attribute begins at a whole word
}
inline void GXPosition3f32(float x, float y, float z) { GXSendValues({x, y, z}); }
inline void GXPosition3s16(int16_t x, int16_t y, int16_t z) { GXSendValues({x, y, z}); }
inline void GXColor4u8(uint8_t r, uint8_t g, uint8_t b, uint8_t a) { GXSendValues({r, g, b, a}); }
inline void GXColor1u32(uint32_t rgba) { GXColor4u8(rgba >> 24, rgba >> 16, rgba >> 8, rgba); }
inline void GXTexCoord2f32(float s, float t) { GXSendValues({s, t}); }
inline void GXTexCoord2s16(int16_t s, int16_t t) { GXSendValues({s, t}); }
inline void GXTexCoord2u8(uint8_t s, uint8_t t) { GXSendValues({s, t}); }

// ---- Transforms

// View space is x right, y up, looking along -z; clip depth runs from -1 (near) to 0 (far).
void GXSetProjection(const Mtx44 projection, GXProjectionType type);
void GXGetProjectionv(float values[7]);
void GXSetProjectionv(const float values[7]);

void GXSetViewport(float left, float top, float width, float height, float nearZ, float farZ);
void GXGetViewportv(float values[6]);
void GXSetScissor(uint32_t left, uint32_t top, uint32_t width, uint32_t height);
void GXGetScissor(uint32_t values[4]);

void GXLoadPosMtxImm(const Mtx matrix, unsigned id);
void GXLoadNrmMtxImm(const Mtx matrix, unsigned id); // the inverse transposed; its translation is ignored
void GXSetCurrentMtx(unsigned id);

// Front faces are clockwise on the screen.
void GXSetCullMode(GXCullMode mode);

// ---- Texture coordinates

void GXSetNumTexGens(int count);

// A coordinate is the source, (s, t, 1, 1) or (x, y, z, 1), through the matrix, made a unit vector when
// asked, then through the post matrix. With three rows it is divided by the third.
void GXSetTexCoordGen2(GXTexCoordID coord, GXTexGenType type, GXTexGenSrc source, unsigned matrix,
                       bool normalize = false, unsigned postMatrix = GX_PTIDENTITY);
void GXLoadTexMtxImm(const float matrix[][4], unsigned id, GXTexMtxType type); // post matrices too

// ---- Light channels. Each gives material x clamp(ambient + sum of lights), or the material when disabled.

void GXSetNumChans(int count);
void GXSetChanCtrl(GXChannelID channel, bool enabled, GXColorSrc ambient, GXColorSrc material,
                   unsigned lightMask, GXDiffuseFn diffuse, GXAttnFn attenuation);
void GXSetChanAmbColor(GXChannelID channel, GXColor color);
void GXSetChanMatColor(GXChannelID channel, GXColor color);

void GXInitLightColor(GXLightObj& light, GXColor color);
void GXInitLightPos(GXLightObj& light, float x, float y, float z);
void GXInitLightDir(GXLightObj& light, float x, float y, float z);
void GXInitSpecularDir(GXLightObj& light, float x, float y, float z);
void GXInitLightAttn(GXLightObj& light, float a0, float a1, float a2, float k0, float k1, float k2);
void GXInitLightDistAttn(GXLightObj& light, float distance, float brightness, GXDistAttnFn function);
void GXInitLightSpot(GXLightObj& light, float angle, GXSpotFn function);
void GXLoadLightObjImm(const GXLightObj& light, GXLightID slot);

// ---- Textures

// Texels lie in tiles of 32 bytes, rows of tiles from the top; levels follow each other.
size_t GXGetTexBufferSize(int width, int height, GXTexFmt format, bool mipmap, int levels);

void GXInitTexObj(GXTexObj& texture, const void* pixels, int width, int height, GXTexFmt format,
                  GXTexWrapMode wrapS, GXTexWrapMode wrapT, bool mipmap);
void GXInitTexObjCI(GXTexObj& texture, const void* pixels, int width, int height, GXTexFmt format,
                    GXTexWrapMode wrapS, GXTexWrapMode wrapT, bool mipmap, int palette);
void GXInitTexObjData(GXTexObj& texture, const void* pixels);
void GXInitTexObjWrapMode(GXTexObj& texture, GXTexWrapMode wrapS, GXTexWrapMode wrapT);
void GXInitTexObjLOD(GXTexObj& texture, GXTexFilter minify, GXTexFilter magnify, int lastLevel);
void GXInitTexObjTlut(GXTexObj& texture, int palette);
void GXLoadTexObj(GXTexObj& texture, GXTexMapID map);

void GXInitTlutObj(GXTlutObj& palette, const void* colors, int count);
void GXLoadTlut(const GXTlutObj& palette, int slot); // before the texture that uses it

// ---- Texture-environment stages: d + (1 - c) a + c b, or d minus that, scaled, then clamped when asked

void GXSetNumTevStages(int count);
void GXSetTevOrder(GXTevStageID stage, GXTexCoordID coord, GXTexMapID map, GXChannelID channel);
void GXSetTevColorIn(GXTevStageID stage, GXTevColorArg a, GXTevColorArg b, GXTevColorArg c, GXTevColorArg d);
void GXSetTevAlphaIn(GXTevStageID stage, GXTevAlphaArg a, GXTevAlphaArg b, GXTevAlphaArg c, GXTevAlphaArg d);
void GXSetTevColorOp(GXTevStageID stage, GXTevOp op, GXTevScale scale, bool clamp, GXTevRegID result);
void GXSetTevAlphaOp(GXTevStageID stage, GXTevOp op, GXTevScale scale, bool clamp, GXTevRegID result);

void GXSetTevColor(GXTevRegID target, GXColor color);
void GXSetTevColorS10(GXTevRegID target, GXColorS10 color);
void GXSetTevKColor(GXTevKColorID target, GXColor color);
void GXSetTevKColorSel(GXTevStageID stage, GXTevKColorSel selection);
void GXSetTevKAlphaSel(GXTevStageID stage, GXTevKAlphaSel selection);

// The channels of the texture colour change places as the table says; table 0 leaves them.
void GXSetTevSwapMode(GXTevStageID stage, GXTevSwapSel texture);
void GXSetTevSwapModeTable(GXTevSwapSel table, GXTevColorChan red, GXTevColorChan green, GXTevColorChan blue,
                           GXTevColorChan alpha);

// ---- Indirect texture: one texture displaces the coordinate with which a stage reads its own

// The displacement in texels is the matrix times the indirect texel's (alpha, blue, green), 0 to 255 or,
// signed, -128 to 127. A depth texture gives (0, depth x 256, 0).
void GXSetNumIndStages(int count);
void GXSetIndTexOrder(GXIndTexStageID indirect, GXTexCoordID coord, GXTexMapID map);
void GXSetIndTexMtx(GXIndTexMtxID id, const float matrix[2][3]);
void GXSetTevIndWarp(GXTevStageID stage, GXIndTexStageID indirect, bool isSigned, bool replace,
                     GXIndTexMtxID matrix);
void GXSetTevDirect(GXTevStageID stage);

// ---- Pixels

// A pixel is drawn when its alpha (0 to 255) compares so with the reference: GX_GREATER or GX_ALWAYS.
void GXSetAlphaCompare(GXCompare compare, uint8_t reference);

// With the test off depth is not written either.
void GXSetZMode(bool test, GXCompare compare, bool write);

// The frame buffer's alpha holds coverage: what replaces the picture replaces it, what covers the picture
// adds to it, and what only adds light or darkens leaves it.
void GXSetBlendMode(GXBlendMode mode, GXBlendFactor source, GXBlendFactor destination);
void GXSetColorUpdate(bool update);
void GXSetFog(GXFogType type, float start, float end, float nearPlane, float farPlane, GXColor color);

// The depth written is read from the last stage's texture.
void GXSetZTexture(GXZTexOp op);

// ---- The embedded frame buffer

uint32_t GXPeekZ(int x, int y); // 24 bits

// A copy with clear leaves this colour and depth behind it.
void GXSetCopyClear(GXColor color, uint32_t depth);
void GXClearDepth(); // of the whole frame buffer, without a copy

// To a texture at these texels; halve averages 2 x 2 pixels. Formats: RGBA8, RGB565, I8 (grey), Z16, Z24X8.
void GXSetTexCopySrc(int left, int top, int width, int height);
void GXSetTexCopyDst(int width, int height, GXTexFmt format, bool halve);
void GXCopyTex(void* pixels, bool clear);

// To an external frame buffer, known by its address. The video interface scales it to the screen. This clears
// all of the frame buffer.
void GXSetDispCopySrc(int left, int top, int width, int height);
void GXSetDispCopyGamma(float gamma);
void GXCopyDisp(const void* frameBuffer, bool clear);
