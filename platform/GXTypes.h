#pragma once

// The graphics processor's constants and records. Only what somebody passes is here.

#include <cstdint>

struct GXColor {
    uint8_t r, g, b, a;
    bool operator==(const GXColor&) const = default;
};

// 255 is full; the range is -1024 to 1023.
struct GXColorS10 {
    int16_t r, g, b, a;
};

// ---- Vertices

enum GXPrimitive { GX_QUADS = 0x80, GX_TRIANGLES = 0x90, GX_TRIANGLESTRIP = 0x98, GX_LINES = 0xA8 };
enum GXVtxFmt {
    GX_VTXFMT0,
    GX_VTXFMT1,
    GX_VTXFMT2,
    GX_VTXFMT3,
    GX_VTXFMT4,
    GX_VTXFMT5,
    GX_VTXFMT6,
    GX_VTXFMT7
};
enum GXAttr { GX_VA_POS, GX_VA_NRM, GX_VA_CLR0, GX_VA_TEX0, GX_VA_TEX1, kGXAttributes };
enum GXAttrType { GX_NONE, GX_DIRECT, GX_INDEX8, GX_INDEX16 };
enum GXCompType { GX_U8, GX_S8, GX_U16, GX_S16, GX_F32, GX_RGBA8 };

// ---- Transforms and texture coordinates. Matrix ids are three apart: GX_PNMTX0 + 3 is the next one.

enum GXProjectionType { GX_PERSPECTIVE, GX_ORTHOGRAPHIC };
enum GXCullMode { GX_CULL_NONE, GX_CULL_FRONT, GX_CULL_BACK };

constexpr unsigned GX_PNMTX0 = 0; // to GX_PNMTX0 + 27
constexpr unsigned GX_TEXMTX0 = 30, GX_TEXMTX1 = 33, GX_TEXMTX2 = 36, GX_TEXMTX3 = 39, GX_TEXMTX4 = 42,
                   GX_TEXMTX5 = 45, GX_TEXMTX6 = 48, GX_TEXMTX7 = 51, GX_TEXMTX8 = 54, GX_TEXMTX9 = 57,
                   GX_IDENTITY = 60;
constexpr unsigned GX_PTTEXMTX0 = 64, GX_PTIDENTITY = 125; // to GX_PTTEXMTX0 + 57

enum GXTexMtxType { GX_MTX3x4, GX_MTX2x4 };
enum GXTexGenType { GX_TG_MTX3x4, GX_TG_MTX2x4 };
enum GXTexGenSrc { GX_TG_POS, GX_TG_NRM, GX_TG_BINRM, GX_TG_TEX0, GX_TG_TEX1 };
enum GXTexCoordID {
    GX_TEXCOORD0,
    GX_TEXCOORD1,
    GX_TEXCOORD2,
    GX_TEXCOORD3,
    GX_TEXCOORD4,
    GX_TEXCOORD5,
    GX_TEXCOORD6,
    GX_TEXCOORD7,
    GX_TEXCOORD_NULL = 0xFF
};

// ---- Light

enum GXChannelID {
    GX_COLOR0,
    GX_COLOR1,
    GX_ALPHA0,
    GX_ALPHA1,
    GX_COLOR0A0,
    GX_COLOR1A1,
    GX_COLOR_NULL = 0xFF
};
enum GXColorSrc { GX_SRC_REG, GX_SRC_VTX };
enum GXDiffuseFn { GX_DF_NONE, GX_DF_CLAMP };
enum GXAttnFn { GX_AF_NONE, GX_AF_SPOT, GX_AF_SPEC };
enum GXDistAttnFn { GX_DA_STEEP };
enum GXSpotFn { GX_SP_FLAT };
enum GXLightID { // one bit each; a mask is their sum
    GX_LIGHT_NULL = 0,
    GX_LIGHT0 = 1,
    GX_LIGHT1 = 2,
    GX_LIGHT2 = 4,
    GX_LIGHT3 = 8,
    GX_LIGHT4 = 16,
    GX_LIGHT5 = 32,
    GX_LIGHT6 = 64,
    GX_LIGHT7 = 128
};

// All in view space.
struct GXLightObj {
    GXColor mColor = {};
    float mPosition[3] = {};
    float mDirection[3] = {}; // of a spot, where it shines; of a specular light, the half-way vector
    float mAngle[3] = {1, 0, 0};
    float mDistance[3] = {1, 0, 0};
};

// ---- Textures

enum GXTexFmt {
    GX_TF_I4 = 0,
    GX_TF_I8 = 1,
    GX_TF_RGB565 = 4,
    GX_TF_RGB5A3 = 5,
    GX_TF_RGBA8 = 6,
    GX_TF_C4 = 8,
    GX_TF_C8 = 9,
    GX_TF_CMPR = 0xE,
    GX_TF_Z16 = 0x13,
    GX_TF_Z24X8 = 0x16
};
enum GXTexWrapMode { GX_CLAMP, GX_REPEAT, GX_MIRROR };
enum GXTexFilter { GX_NEAR, GX_LINEAR, GX_LIN_MIP_NEAR };
enum GXTexMapID {
    GX_TEXMAP0,
    GX_TEXMAP1,
    GX_TEXMAP2,
    GX_TEXMAP3,
    GX_TEXMAP4,
    GX_TEXMAP5,
    GX_TEXMAP6,
    GX_TEXMAP7,
    GX_TEXMAP_NULL = 0xFF
};

// A palette of big-endian RGB5A3 colours.
struct GXTlutObj {
    const void* mColors = nullptr;
    int mCount = 0;
};

struct GXTexObj {
    const void* mPixels = nullptr;
    uint16_t mWidth = 0, mHeight = 0;
    GXTexFmt mFormat = GX_TF_I4;
    GXTexWrapMode mWrapS = GX_CLAMP, mWrapT = GX_CLAMP;
    GXTexFilter mMinFilter = GX_LINEAR, mMagFilter = GX_LINEAR;
    uint8_t mLevels = 1; // the texture itself and its mip levels
    uint8_t mPalette = 0;
    int mImage = -1; // where the decoded picture was found last
};

// ---- Texture-environment stages

constexpr int kGXMaxStages = 16;
enum GXTevStageID { GX_TEVSTAGE0, GX_TEVSTAGE1, GX_TEVSTAGE2, GX_TEVSTAGE3, GX_TEVSTAGE4 }; // to 15
enum GXTevRegID { GX_TEVPREV, GX_TEVREG0, GX_TEVREG1, GX_TEVREG2 };
enum GXTevOp { GX_TEV_ADD, GX_TEV_SUB, GX_TEV_COMP_BGR24_GT };
enum GXTevScale { GX_CS_SCALE_1, GX_CS_SCALE_2, GX_CS_SCALE_4, GX_CS_DIVIDE_2 };
enum GXTevColorArg {
    GX_CC_CPREV,
    GX_CC_APREV,
    GX_CC_C0,
    GX_CC_A0,
    GX_CC_C1,
    GX_CC_A1,
    GX_CC_C2,
    GX_CC_A2,
    GX_CC_TEXC,
    GX_CC_TEXA,
    GX_CC_RASC,
    GX_CC_RASA,
    GX_CC_ONE,
    GX_CC_HALF,
    GX_CC_KONST,
    GX_CC_ZERO
};
enum GXTevAlphaArg {
    GX_CA_APREV,
    GX_CA_A0,
    GX_CA_A1,
    GX_CA_A2,
    GX_CA_TEXA,
    GX_CA_RASA,
    GX_CA_KONST,
    GX_CA_ZERO
};

// Twice as many constant colours as the console had, so that no effect has to take another's.
enum GXTevKColorID {
    GX_KCOLOR0,
    GX_KCOLOR1,
    GX_KCOLOR2,
    GX_KCOLOR3,
    GX_KCOLOR4,
    GX_KCOLOR5,
    GX_KCOLOR6,
    GX_KCOLOR7,
    kGXConstantColors
};

// What a stage takes as its constant: a fixed value, all of a constant colour, or one channel of it.
enum GXTevKColorSel {
    GX_TEV_KCSEL_1,
    GX_TEV_KCSEL_1_2,
    GX_TEV_KCSEL_K0 = 8, // + n for constant colour n
    GX_TEV_KCSEL_K1,
    GX_TEV_KCSEL_K2,
    GX_TEV_KCSEL_K3,
    GX_TEV_KCSEL_CHANNELS = 16
};
enum GXTevKAlphaSel {
    GX_TEV_KASEL_1,
    GX_TEV_KASEL_1_2,
    GX_TEV_KASEL_K0_A = 19, // + 4n for constant colour n
    GX_TEV_KASEL_K1_A = 23
};
// Channels 0 to 3 are red, green, blue and alpha.
constexpr GXTevKColorSel GXTevKColorChannel(int color, int channel) {
    return GXTevKColorSel(GX_TEV_KCSEL_CHANNELS + 4 * color + channel);
}
constexpr GXTevKAlphaSel GXTevKAlphaOf(int color) { return GXTevKAlphaSel(GX_TEV_KASEL_K0_A + 4 * color); }

enum GXTevSwapSel { GX_TEV_SWAP0, GX_TEV_SWAP1, GX_TEV_SWAP2, GX_TEV_SWAP3 };
enum GXTevColorChan { GX_CH_RED, GX_CH_GREEN, GX_CH_BLUE, GX_CH_ALPHA };
enum GXIndTexStageID { GX_INDTEXSTAGE0 };
enum GXIndTexMtxID { GX_ITM_0 };

// ---- Pixels

enum GXCompare { GX_NEVER, GX_LESS, GX_EQUAL, GX_LEQUAL, GX_GREATER, GX_ALWAYS };
enum GXBlendMode { GX_BM_BLEND, GX_BM_SUBTRACT };
enum GXBlendFactor {
    GX_BL_ZERO,
    GX_BL_ONE,
    GX_BL_SRCALPHA,
    GX_BL_INVSRCALPHA,
    GX_BL_DSTCLR,
    GX_BL_INVSRCCLR
};
enum GXFogType { GX_FOG_NONE, GX_FOG_PERSP_LIN, GX_FOG_ORTHO_LIN };
enum GXZTexOp { GX_ZT_DISABLE, GX_ZT_REPLACE };
