#include "render/console/Convert.h"

#include "platform/GX.h"

#include <algorithm>

void SetVertexFormats() {
    struct Attribute {
        GXVtxFmt mFormat;
        GXAttr mAttribute;
        int mComponents;
        GXCompType mType;
        int mFractionBits = 0;
    };
    constexpr Attribute kAttributes[] = {
        {kMeshFormat, GX_VA_POS, 3, GX_F32},          {kMeshFormat, GX_VA_NRM, 3, GX_S8, 6},
        {kMeshFormat, GX_VA_CLR0, 4, GX_RGBA8},       {kMeshFormat, GX_VA_TEX0, 2, GX_S16, 9},
        {kDepthOfFieldFormat, GX_VA_POS, 3, GX_F32},  {kDepthOfFieldFormat, GX_VA_TEX0, 2, GX_F32},
        {kDepthOfFieldFormat, GX_VA_TEX1, 2, GX_S16}, {kParticleFormat, GX_VA_POS, 3, GX_F32},
        {kParticleFormat, GX_VA_CLR0, 4, GX_RGBA8},   {kParticleFormat, GX_VA_TEX0, 2, GX_S16},
        {kKaleidoscopeFormat, GX_VA_POS, 3, GX_F32},  {kKaleidoscopeFormat, GX_VA_TEX0, 2, GX_S16, 9},
        {kScreenFormat, GX_VA_POS, 3, GX_F32},        {kScreenFormat, GX_VA_CLR0, 4, GX_RGBA8},
        {kScreenFormat, GX_VA_TEX0, 2, GX_U8},        {kStringFormat, GX_VA_POS, 3, GX_S16},
        {kStringFormat, GX_VA_TEX0, 2, GX_S16},
    };
    for (const Attribute& a : kAttributes)
        GXSetVtxAttrFmt(a.mFormat, a.mAttribute, a.mComponents, a.mType, a.mFractionBits);
}

void SetDirectVertices(std::initializer_list<GXAttr> attributes) {
    GXClearVtxDesc();
    for (const GXAttr attribute : attributes) GXSetVtxDesc(attribute, GX_DIRECT);
}

uint32_t MakeU32Color(const Yrn::Color& color) {
    const GXColor bytes = MakeGXColor(color);
    return uint32_t(bytes.r) << 24 | bytes.g << 16 | bytes.b << 8 | bytes.a;
}

uint8_t ColorByte(float value) { return uint8_t(std::clamp(Truncate(value * 255), 0, 255)); }

void MakeWiiMtx(const Transform& xfm, Mtx out) {
    const Mtx matrix = {{xfm.m.x.x, xfm.m.y.x, xfm.m.z.x, xfm.v.x},
                        {xfm.m.x.y, xfm.m.y.y, xfm.m.z.y, xfm.v.y},
                        {xfm.m.x.z, xfm.m.y.z, xfm.m.z.z, xfm.v.z}};
    PSMTXCopy(matrix, out);
}

void MakeWiiMtxTex(const Transform& xfm, bool centred, Mtx out) {
    const Yrn::Matrix3& m = xfm.m;
    Vector3 offset = xfm.v;
    if (centred) {
        const float s = -xfm.v.x - 0.5f, t = xfm.v.y - 0.5f;
        offset = {0.5f + s * m.x.x - t * m.y.x, 0.5f - s * m.x.y + t * m.y.y, 1};
    }
    const Mtx matrix = {{m.x.x, -m.y.x, offset.x, 0}, {-m.x.y, m.y.y, offset.y, 0}, {0, 0, offset.z, 0}};
    PSMTXCopy(matrix, out);
}

void LoadModelView(const Mtx matrix) {
    Mtx normals;
    if (!PSMTXInvXpose(matrix, normals)) PSMTXCopy(matrix, normals); // flattened: nobody sees its light
    GXLoadPosMtxImm(matrix, GX_PNMTX0);
    GXLoadNrmMtxImm(normals, GX_PNMTX0);
    GXSetCurrentMtx(GX_PNMTX0);
}

void LoadModelView(const Transform& xfm) {
    Mtx matrix;
    MakeWiiMtx(xfm, matrix);
    LoadModelView(matrix);
}

void ClearSwapTables() {
    for (int stage = 0; stage < kGXMaxStages; ++stage) GXSetTevSwapMode(GXTevStageID(stage), GX_TEV_SWAP0);
}
