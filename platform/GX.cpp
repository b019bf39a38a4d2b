#include "platform/GXState.h"

#include "platform/Window.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace gx {

State gState;

namespace {

// What OpenGL was told last.
Pixels sPixels;
Region sRegion;
Map sMap[8];
Program* sProgram;
bool sSendAll = true;

Vec4 ToFloat(GXColor color) { return {color.r / 255.f, color.g / 255.f, color.b / 255.f, color.a / 255.f}; }

void SetColor(Vec4& target, const Vec4& value) { SetUniform(kColors, target, value); }

// ---- Pixels

constexpr GLenum kCompare[] = {GL_NEVER, GL_LESS, GL_EQUAL, GL_LEQUAL, GL_GREATER, GL_ALWAYS};
constexpr GLenum kFactor[] = {
    GL_ZERO, GL_ONE, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_DST_COLOR, GL_ONE_MINUS_SRC_COLOR};

void Enable(GLenum capability, bool enable) { (enable ? glEnable : glDisable)(capability); }

void SendBlend(const Pixels& pixels) {
    const bool subtract = pixels.mBlend == GX_BM_SUBTRACT;
    const bool replaces = !subtract && pixels.mSource == GX_BL_ONE && pixels.mDestination == GX_BL_ZERO;
    Enable(GL_BLEND, !replaces);
    if (replaces) return;
    const bool covers = !subtract && pixels.mDestination == GX_BL_INVSRCALPHA;
    glBlendEquationSeparate(subtract ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD, GL_FUNC_ADD);
    glBlendFuncSeparate(kFactor[pixels.mSource], kFactor[pixels.mDestination], covers ? GL_ONE : GL_ZERO,
                        covers ? GL_ONE_MINUS_SRC_ALPHA : GL_ONE);
}

void SendPixels(const Pixels& pixels) {
    if (sSendAll || pixels.mBlend != sPixels.mBlend || pixels.mSource != sPixels.mSource ||
        pixels.mDestination != sPixels.mDestination)
        SendBlend(pixels);
    if (sSendAll || pixels.mColorUpdate != sPixels.mColorUpdate) {
        const GLboolean on = pixels.mColorUpdate;
        glColorMask(on, on, on, on);
    }
    if (sSendAll || pixels.mDepthTest != sPixels.mDepthTest) Enable(GL_DEPTH_TEST, pixels.mDepthTest);
    if (sSendAll || pixels.mDepthCompare != sPixels.mDepthCompare)
        glDepthFunc(kCompare[pixels.mDepthCompare]);
    if (sSendAll || pixels.mDepthWrite != sPixels.mDepthWrite) glDepthMask(pixels.mDepthWrite);
    if (sSendAll || pixels.mCull != sPixels.mCull) {
        Enable(GL_CULL_FACE, pixels.mCull != GX_CULL_NONE);
        glCullFace(pixels.mCull == GX_CULL_BACK ? GL_BACK : GL_FRONT);
    }
    sPixels = pixels;
}

void SendRegion(const Region& region) {
    const float* const view = region.mViewport;
    const Rect viewport = ToPixels(view[0], view[1], view[2], view[3]);
    glViewport(viewport.mLeft, viewport.mTop, viewport.mWidth, viewport.mHeight);
    glDepthRange(view[4], view[5]);

    const uint32_t* const cut = region.mScissor;
    const Rect scissor = ToPixels(float(cut[0]), float(cut[1]), float(cut[2]), float(cut[3]));
    glScissor(scissor.mLeft, scissor.mTop, scissor.mWidth, scissor.mHeight);
    sRegion = region;
}

void SendMaps(unsigned used) {
    for (; used; used &= used - 1) {
        const int unit = std::countr_zero(used);
        const Map& map = gState.mMap[unit];
        if (map == sMap[unit] && !sSendAll) continue;
        glActiveTexture(GL_TEXTURE0 + unit);
        if (map.mTexture != sMap[unit].mTexture || sSendAll) glBindTexture(GL_TEXTURE_2D, map.mTexture);
        if (map.mSampler != sMap[unit].mSampler || sSendAll) glBindSampler(unit, map.mSampler);
        sMap[unit] = map;
    }
}

// ---- Uniforms

void GatherTransform() {
    const auto copy = [](Vec4* rows, const float source[][4], int count) {
        if (!std::memcmp(rows, source, count * sizeof *rows)) return false;
        std::memcpy(rows, source, count * sizeof *rows);
        return true;
    };
    bool changed = copy(gState.mTransform.mPosition, gState.mPosition[gState.mCurrentMatrix], 3);
    changed |= copy(gState.mTransform.mNormal, gState.mNormal[gState.mCurrentMatrix], 3);
    if (changed) ++gState.mStamp[kTransform];
}

void GatherCoordinates() {
    gState.mCoordinatesChanged = false;
    for (int i = 0; i < gState.mShape.mTexGens; ++i) {
        const TexGen& generator = gState.mShape.mTexGen[i];
        Vec4* rows = gState.mCoordinates.mMatrix[i];
        if (generator.mMatrix) std::memcpy(rows, gState.mTexMatrix[gState.mTexGenMatrix[i]], sizeof(Mtx));
        if (generator.mPostMatrix)
            std::memcpy(rows + 3, gState.mPostMatrix[gState.mTexGenPostMatrix[i]], sizeof(Mtx));
    }
    ++gState.mStamp[kCoordinates];
}

void GatherLights() {
    gState.mLightsChanged = false;
    for (int channel = 0; channel < 2; ++channel) {
        int count = 0;
        for (unsigned mask = gState.mLightMask[channel]; mask; mask &= mask - 1)
            gState.mLights.mLight[channel][count++] = gState.mLight[std::countr_zero(mask)];
    }
    ++gState.mStamp[kLights];
}

void SendUniforms(Program& program) {
    const struct {
        const void* mValues;
        size_t mBytes;
    } groups[kGroups] = {
        {&gState.mTransform, sizeof(Transform)},
        {&gState.mColors, sizeof(Colors)},
        {&gState.mCoordinates, gState.mShape.mTexGens * sizeof(Vec4) * 6},
        {&gState.mLights, sizeof(Lights)},
        {&gState.mTexels, sizeof(Texels)},
    };
    for (int group = 0; group < kGroups; ++group) {
        if (program.mUniform[group] < 0 || program.mSeen[group] == gState.mStamp[group]) continue;
        program.mSeen[group] = gState.mStamp[group];
        glUniform4fv(program.mUniform[group], GLsizei(groups[group].mBytes / sizeof(Vec4)),
                     static_cast<const float*>(groups[group].mValues));
    }
}

// The shape with everything left out that this combination of stages does not use.
Program& ProgramForShape() {
    ShaderKey key = gState.mShape;
    for (int i = 0; i < key.mStages; ++i) {
        const uint8_t* table = gState.mSwapTable[key.mStage[i].mSwap];
        key.mStage[i].mSwap = table[0] | table[1] << 2 | table[2] << 4 | table[3] << 6;
        if (!gState.mIndirectStages) key.mStage[i].mWarp = 0;
    }
    std::fill(key.mTexGen + key.mTexGens, key.mTexGen + 8, TexGen());
    for (int i = key.mChannels; i < 2; ++i) key.mChannel[i] = key.mChannel[i + 2] = Channel();
    if (!gState.mIndirectStages) {
        key.mIndirectCoord = GX_TEXCOORD_NULL;
        key.mIndirectMap = GX_TEXMAP_NULL;
    }
    key.mIndirectDepth = key.mIndirectMap < 8 && gState.mMap[key.mIndirectMap].mDepth;
    return FindProgram(key);
}

// The software renderer's threads fill pixels only once they are given what has been drawn. Given it in
// portions, they work while the main thread prepares the next triangles; smaller ones cost more than that
// saves.
void HandOverInPortions() {
    constexpr int kPortion = 120; // draws
    static const bool sSoftware = WindowDrawsInSoftware();
    static int sDraws = 0;
    sDraws = sSendAll ? 0 : sDraws + 1;
    if (sSoftware && sDraws > 0 && sDraws % kPortion == 0) glFlush();
}

} // namespace

void SendState() {
    HandOverInPortions();
    if (sSendAll) BindFrameBuffer();
    if (gState.mShapeChanged || !sProgram) {
        gState.mShapeChanged = false;
        Program& program = ProgramForShape();
        if (&program != sProgram || sSendAll) glUseProgram(program.mName);
        sProgram = &program;
    } else if (sSendAll) {
        glUseProgram(sProgram->mName);
    }
    if (gState.mCoordinatesChanged) GatherCoordinates();
    if (gState.mLightsChanged) GatherLights();
    GatherTransform();
    SendUniforms(*sProgram);
    if (sSendAll || !(gState.mPixels == sPixels)) SendPixels(gState.mPixels);
    if (sSendAll || !(gState.mRegion == sRegion)) SendRegion(gState.mRegion);
    SendMaps(sProgram->mMaps);
    sSendAll = false;
}

void ForgetSentState() {
    sSendAll = true;
    std::fill(std::begin(sMap), std::end(sMap), Map{~0u, ~0u, false});
}

void BindForChange(GLuint texture) {
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, texture);
    sMap[0].mTexture = texture;
}

void DeleteTexture(GLuint texture) {
    if (!texture) return;
    glDeleteTextures(1, &texture);
    for (Map& map : gState.mMap)
        if (map.mTexture == texture) map.mTexture = 0;
    for (Map& map : sMap)
        if (map.mTexture == texture) map.mTexture = ~0u; // a new texture may get the same name
}

} // namespace gx

using namespace gx;

void GXInit() {
    static bool initialized = false;
    if (initialized) return;
    initialized = true;
    WindowOpen();
    glDisable(GL_DITHER);
    glEnable(GL_SCISSOR_TEST);
    glEnable(GL_DEPTH_CLAMP); // quads at depth 0 and 1 lie exactly on the planes
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    InitFrameBuffer();
    InitVertices();
    ForgetSentState();
}

void GXDrawDone() { glFinish(); }

// ---- Transforms

void GXSetProjection(const Mtx44 projection, GXProjectionType type) {
    // The processor has seven numbers for a projection: perspective knows no columns of translation.
    const int column = type == GX_PERSPECTIVE ? 2 : 3;
    const float values[7] = {float(type),           projection[0][0], projection[0][column], projection[1][1],
                             projection[1][column], projection[2][2], projection[2][3]};
    GXSetProjectionv(values);
}

void GXGetProjectionv(float values[7]) {
    const auto& m = gState.mProjection;
    const int column = gState.mProjectionType == GX_PERSPECTIVE ? 2 : 3;
    const float result[7] = {
        float(gState.mProjectionType), m[0][0], m[0][column], m[1][1], m[1][column], m[2][2], m[2][3]};
    std::copy(result, result + 7, values);
}

void GXSetProjectionv(const float values[7]) {
    const bool perspective = int(values[0]) == GX_PERSPECTIVE;
    const int column = perspective ? 2 : 3;
    Mtx44 m = {};
    m[0][0] = values[1];
    m[0][column] = values[2];
    m[1][1] = values[3];
    m[1][column] = values[4];
    m[2][2] = values[5];
    m[2][3] = values[6];
    m[3][column] = perspective ? -1 : 1;
    if (!std::memcmp(m, gState.mProjection, sizeof m)) return;
    gState.mProjectionType = perspective ? GX_PERSPECTIVE : GX_ORTHOGRAPHIC;
    std::memcpy(gState.mProjection, m, sizeof m);
    std::memcpy(gState.mTransform.mProjection, m, sizeof m);
    ++gState.mStamp[kTransform];
}

void GXSetViewport(float left, float top, float width, float height, float nearZ, float farZ) {
    const float values[6] = {left, top, width, height, nearZ, farZ};
    std::copy(values, values + 6, gState.mRegion.mViewport);
}

void GXGetViewportv(float values[6]) { std::copy_n(gState.mRegion.mViewport, 6, values); }

void GXSetScissor(uint32_t left, uint32_t top, uint32_t width, uint32_t height) {
    const uint32_t values[4] = {left, top, width, height};
    std::copy(values, values + 4, gState.mRegion.mScissor);
}

void GXGetScissor(uint32_t values[4]) { std::copy_n(gState.mRegion.mScissor, 4, values); }

void GXLoadPosMtxImm(const Mtx matrix, unsigned id) {
    std::memcpy(gState.mPosition[id / 3], matrix, sizeof(Mtx));
}
void GXLoadNrmMtxImm(const Mtx matrix, unsigned id) {
    std::memcpy(gState.mNormal[id / 3], matrix, sizeof(Mtx));
}
void GXSetCurrentMtx(unsigned id) { gState.mCurrentMatrix = id / 3; }
void GXSetCullMode(GXCullMode mode) { gState.mPixels.mCull = mode; }

// ---- Texture coordinates

void GXSetNumTexGens(int count) {
    SetShape(gState.mShape.mTexGens, count);
    gState.mCoordinatesChanged = true;
}

void GXSetTexCoordGen2(GXTexCoordID coord, GXTexGenType type, GXTexGenSrc source, unsigned matrix,
                       bool normalize, unsigned postMatrix) {
    TexGen& generator = gState.mShape.mTexGen[coord];
    SetShape(generator.mRows, type == GX_TG_MTX3x4 ? 3 : 2);
    // No vertex format carries binormals: the normal stands in for them.
    SetShape(generator.mSource, source == GX_TG_BINRM ? GX_TG_NRM : source);
    SetShape(generator.mNormalize, normalize);
    SetShape(generator.mMatrix, matrix != GX_IDENTITY);
    SetShape(generator.mPostMatrix, postMatrix != GX_PTIDENTITY);
    gState.mTexGenMatrix[coord] = matrix == GX_IDENTITY ? 0 : (matrix - GX_TEXMTX0) / 3;
    gState.mTexGenPostMatrix[coord] = postMatrix == GX_PTIDENTITY ? 0 : (postMatrix - GX_PTTEXMTX0) / 3;
    gState.mCoordinatesChanged = true;
}

void GXLoadTexMtxImm(const float matrix[][4], unsigned id, GXTexMtxType type) {
    const size_t rows = type == GX_MTX2x4 ? 2 : 3;
    Mtx& target = id < GX_PTTEXMTX0 ? gState.mTexMatrix[(id - GX_TEXMTX0) / 3]
                                    : gState.mPostMatrix[(id - GX_PTTEXMTX0) / 3];
    if (!std::memcmp(target, matrix, rows * sizeof target[0])) return;
    std::memcpy(target, matrix, rows * sizeof target[0]);
    gState.mCoordinatesChanged = true;
}

// ---- Light channels

namespace {

// Calls back with the index of each channel that the name stands for.
template <class F> void ForChannels(GXChannelID channel, F function) {
    switch (channel) {
    case GX_COLOR0A0:
        function(0);
        function(2);
        break;
    case GX_COLOR1A1:
        function(1);
        function(3);
        break;
    case GX_COLOR_NULL:
        break;
    default:
        function(channel);
    }
}

// A colour channel takes red, green and blue, an alpha channel alpha.
void SetChannelColor(Vec4* colors, GXChannelID channel, GXColor color) {
    ForChannels(channel, [&](int index) {
        const Vec4 value = ToFloat(color);
        Vec4 changed = colors[index & 1];
        if (index < 2)
            changed = {value.x, value.y, value.z, changed.w};
        else
            changed.w = value.w;
        SetColor(colors[index & 1], changed);
    });
}

} // namespace

void GXSetNumChans(int count) { SetShape(gState.mShape.mChannels, count); }

void GXSetChanCtrl(GXChannelID channel, bool enabled, GXColorSrc ambient, GXColorSrc material,
                   unsigned lightMask, GXDiffuseFn diffuse, GXAttnFn attenuation) {
    ForChannels(channel, [&](int index) {
        Channel& target = gState.mShape.mChannel[index];
        const bool lit = enabled && lightMask && index < 2;
        SetShape(target.mEnabled, enabled);
        SetShape(target.mAmbient, enabled ? ambient : GX_SRC_REG);
        SetShape(target.mMaterial, material);
        SetShape(target.mLights, lit ? std::popcount(lightMask & 0xFF) : 0);
        SetShape(target.mDiffuse, lit ? diffuse : GX_DF_NONE);
        SetShape(target.mAttenuation, lit ? attenuation : GX_AF_NONE);
        if (index >= 2 || gState.mLightMask[index] == lightMask) return;
        gState.mLightMask[index] = lightMask;
        gState.mLightsChanged = true;
    });
}

void GXSetChanAmbColor(GXChannelID channel, GXColor color) {
    SetChannelColor(gState.mColors.mAmbient, channel, color);
}
void GXSetChanMatColor(GXChannelID channel, GXColor color) {
    SetChannelColor(gState.mColors.mMaterial, channel, color);
}

void GXInitLightColor(GXLightObj& light, GXColor color) { light.mColor = color; }

void GXInitLightPos(GXLightObj& light, float x, float y, float z) {
    const float position[3] = {x, y, z};
    std::copy(position, position + 3, light.mPosition);
}

void GXInitLightDir(GXLightObj& light, float x, float y, float z) {
    const float direction[3] = {x, y, z};
    std::copy(direction, direction + 3, light.mDirection);
}

void GXInitSpecularDir(GXLightObj& light, float x, float y, float z) {
    constexpr float kFar = 1e18f;
    GXInitLightPos(light, -x * kFar, -y * kFar, -z * kFar);
    // Half way between the light and the eye, which looks along -z.
    const float length = std::sqrt(x * x + y * y + (1 - z) * (1 - z));
    const float scale = length > 0 ? 1 / length : 0;
    GXInitLightDir(light, -x * scale, -y * scale, (1 - z) * scale);
}

void GXInitLightAttn(GXLightObj& light, float a0, float a1, float a2, float k0, float k1, float k2) {
    const float angle[3] = {a0, a1, a2}, distance[3] = {k0, k1, k2};
    std::copy(angle, angle + 3, light.mAngle);
    std::copy(distance, distance + 3, light.mDistance);
}

void GXInitLightDistAttn(GXLightObj& light, float distance, float brightness, GXDistAttnFn) {
    // Steep: 1 / (1 + k r^2) is the brightness at the distance. Without a distance the light never fades.
    const bool fades = distance > 0 && brightness > 0 && brightness < 1;
    light.mDistance[0] = 1;
    light.mDistance[1] = 0;
    light.mDistance[2] = fades ? (1 - brightness) / (brightness * distance * distance) : 0;
}

void GXInitLightSpot(GXLightObj& light, float angle, GXSpotFn) {
    // Flat: full light inside the angle, none outside. Only angles up to a right angle make a spot.
    const bool spot = angle > 0 && angle <= 90;
    light.mAngle[0] = spot ? -1000 * std::cos(angle * 3.14159265f / 180) : 1;
    light.mAngle[1] = spot ? 1000 : 0;
    light.mAngle[2] = 0;
}

void GXLoadLightObjImm(const GXLightObj& light, GXLightID slot) {
    if (!slot) return;
    const auto vector = [](const float* v) { return Vec4{v[0], v[1], v[2], 0}; };
    const Light value = {ToFloat(light.mColor), vector(light.mPosition), vector(light.mDirection),
                         vector(light.mAngle), vector(light.mDistance)};
    Light& target = gState.mLight[std::countr_zero(unsigned(slot))];
    if (!std::memcmp(&target, &value, sizeof value)) return;
    target = value;
    gState.mLightsChanged = true;
}

// ---- Stages

void GXSetNumTevStages(int count) { SetShape(gState.mShape.mStages, std::clamp(count, 1, kGXMaxStages)); }

void GXSetTevOrder(GXTevStageID stage, GXTexCoordID coord, GXTexMapID map, GXChannelID channel) {
    Stage& target = gState.mShape.mStage[stage];
    SetShape(target.mCoord, coord);
    SetShape(target.mMap, map);
    SetShape(target.mChannel, channel);
}

namespace {

void SetInputs(uint8_t (&inputs)[4], int a, int b, int c, int d) {
    const uint8_t values[4] = {uint8_t(a), uint8_t(b), uint8_t(c), uint8_t(d)};
    if (!std::memcmp(inputs, values, sizeof values)) return;
    std::memcpy(inputs, values, sizeof values);
    gState.mShapeChanged = true;
}

void SetOperation(Stage::Operation& target, GXTevOp op, GXTevScale scale, bool clamp, GXTevRegID result) {
    SetShape(target.mOp, op);
    SetShape(target.mScale, scale);
    SetShape(target.mClamp, clamp);
    SetShape(target.mResult, result);
}

} // namespace

void GXSetTevColorIn(GXTevStageID stage, GXTevColorArg a, GXTevColorArg b, GXTevColorArg c, GXTevColorArg d) {
    SetInputs(gState.mShape.mStage[stage].mColorIn, a, b, c, d);
}
void GXSetTevAlphaIn(GXTevStageID stage, GXTevAlphaArg a, GXTevAlphaArg b, GXTevAlphaArg c, GXTevAlphaArg d) {
    SetInputs(gState.mShape.mStage[stage].mAlphaIn, a, b, c, d);
}
void GXSetTevColorOp(GXTevStageID stage, GXTevOp op, GXTevScale scale, bool clamp, GXTevRegID result) {
    SetOperation(gState.mShape.mStage[stage].mColor, op, scale, clamp, result);
}
void GXSetTevAlphaOp(GXTevStageID stage, GXTevOp op, GXTevScale scale, bool clamp, GXTevRegID result) {
    SetOperation(gState.mShape.mStage[stage].mAlpha, op, scale, clamp, result);
}

void GXSetTevColor(GXTevRegID target, GXColor color) {
    SetColor(gState.mColors.mRegister[target], ToFloat(color));
}
void GXSetTevColorS10(GXTevRegID target, GXColorS10 color) {
    SetColor(gState.mColors.mRegister[target],
             {color.r / 255.f, color.g / 255.f, color.b / 255.f, color.a / 255.f});
}
void GXSetTevKColor(GXTevKColorID target, GXColor color) {
    SetColor(gState.mColors.mConstant[target], ToFloat(color));
}
void GXSetTevKColorSel(GXTevStageID stage, GXTevKColorSel selection) {
    SetShape(gState.mShape.mStage[stage].mColorConstant, selection);
}
void GXSetTevKAlphaSel(GXTevStageID stage, GXTevKAlphaSel selection) {
    SetShape(gState.mShape.mStage[stage].mAlphaConstant, selection);
}
void GXSetTevSwapMode(GXTevStageID stage, GXTevSwapSel texture) {
    SetShape(gState.mShape.mStage[stage].mSwap, texture);
}
void GXSetTevSwapModeTable(GXTevSwapSel table, GXTevColorChan red, GXTevColorChan green, GXTevColorChan blue,
                           GXTevColorChan alpha) {
    SetInputs(gState.mSwapTable[table], red, green, blue, alpha);
}

// ---- Indirect texture

void GXSetNumIndStages(int count) { SetShape(gState.mIndirectStages, count); }

void GXSetIndTexOrder(GXIndTexStageID, GXTexCoordID coord, GXTexMapID map) {
    SetShape(gState.mShape.mIndirectCoord, coord);
    SetShape(gState.mShape.mIndirectMap, map);
}

void GXSetIndTexMtx(GXIndTexMtxID, const float matrix[2][3]) {
    for (int row = 0; row < 2; ++row)
        SetColor(gState.mColors.mIndirect[row], {matrix[row][0], matrix[row][1], matrix[row][2], 0});
}

void GXSetTevIndWarp(GXTevStageID stage, GXIndTexStageID, bool isSigned, bool replace, GXIndTexMtxID) {
    SetShape(gState.mShape.mStage[stage].mWarp,
             kWarp | (isSigned ? kWarpSigned : 0) | (replace ? kWarpReplace : 0));
}
void GXSetTevDirect(GXTevStageID stage) { SetShape(gState.mShape.mStage[stage].mWarp, 0); }

// ---- Pixels

void GXSetAlphaCompare(GXCompare compare, uint8_t reference) {
    SetShape(gState.mShape.mAlphaTest, compare == GX_GREATER);
    SetColor(gState.mColors.mAlphaReference, {float(reference), 0, 0, 0});
}

void GXSetZMode(bool test, GXCompare compare, bool write) {
    gState.mPixels.mDepthTest = test;
    gState.mPixels.mDepthCompare = compare;
    gState.mPixels.mDepthWrite = write;
}

void GXSetBlendMode(GXBlendMode mode, GXBlendFactor source, GXBlendFactor destination) {
    gState.mPixels.mBlend = mode;
    gState.mPixels.mSource = source;
    gState.mPixels.mDestination = destination;
}

void GXSetColorUpdate(bool update) { gState.mPixels.mColorUpdate = update; }

void GXSetFog(GXFogType type, float start, float end, float nearPlane, float farPlane, GXColor color) {
    SetShape(gState.mShape.mFog, type);
    if (type == GX_FOG_NONE) return;
    const float range = end == start ? 1e-6f : end - start;
    SetColor(gState.mColors.mFogColor, ToFloat(color));
    SetColor(gState.mColors.mFogRange, {start, 1 / range, nearPlane, farPlane - nearPlane});
}

void GXSetZTexture(GXZTexOp op) { SetShape(gState.mShape.mDepthTexture, op == GX_ZT_REPLACE); }
