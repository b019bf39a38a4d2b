#include "platform/GX.h"

#include "platform/Clock.h"
#include "platform/GXState.h"
#include "platform/VI.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

namespace {

struct Pixel {
    int r, g, b, a;
};

// Within one step a channel: the driver rounds.
void ExpectPixel(const Pixel& got, const Pixel& wanted, const char* what) {
    const int gotValues[] = {got.r, got.g, got.b, got.a},
              wantedValues[] = {wanted.r, wanted.g, wanted.b, wanted.a};
    for (int i = 0; i < 4; ++i) {
        if (wantedValues[i] < 0) continue;
        EXPECT_NEAR(gotValues[i], wantedValues[i], 1) << what << ", channel " << i;
    }
}

Pixel ReadPixel(int x, int y) {
    uint8_t bytes[4];
    gx::BindFrameBuffer();
    glReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, bytes);
    return {bytes[0], bytes[1], bytes[2], bytes[3]};
}

// One stage that draws the colour of the vertices, into a black 64 x 64 corner seen dot for dot.
class GX : public testing::Test {
protected:
    void SetUp() override {
        setenv("FALWEN_VIDEO", "offscreen", 1);
        ClockSetStepped(true);
        GXInit();
        GXSetViewport(0, 0, 64, 64, 0, 1);
        GXSetScissor(0, 0, 640, 528);
        Mtx44 screen;
        C_MTXOrtho(screen, 0, 64, 0, 64, 0, -100);
        GXSetProjection(screen, GX_ORTHOGRAPHIC);
        Mtx identity;
        PSMTXIdentity(identity);
        GXLoadPosMtxImm(identity, GX_PNMTX0);
        GXLoadNrmMtxImm(identity, GX_PNMTX0);
        GXSetCurrentMtx(GX_PNMTX0);
        GXSetCullMode(GX_CULL_NONE);

        GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_POS, 3, GX_F32, 0);
        GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_NRM, 3, GX_S8, 6);
        GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_CLR0, 4, GX_RGBA8, 0);
        GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_TEX0, 2, GX_S16, 9);
        GXSetVtxAttrFmt(GX_VTXFMT6, GX_VA_POS, 3, GX_F32, 0);
        GXSetVtxAttrFmt(GX_VTXFMT6, GX_VA_CLR0, 4, GX_RGBA8, 0);
        GXSetVtxAttrFmt(GX_VTXFMT6, GX_VA_TEX0, 2, GX_U8, 0);

        GXSetNumChans(1);
        GXSetChanCtrl(GX_COLOR0A0, false, GX_SRC_REG, GX_SRC_VTX, 0, GX_DF_NONE, GX_AF_NONE);
        GXSetNumTexGens(1);
        GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_IDENTITY);
        GXSetNumIndStages(0);
        GXSetNumTevStages(1);
        for (int i = 0; i < 4; ++i) {
            const auto stage = GXTevStageID(i);
            GXSetTevOrder(stage, GX_TEXCOORD0, GX_TEXMAP0, GX_COLOR0A0);
            GXSetTevColorIn(stage, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_CPREV);
            GXSetTevAlphaIn(stage, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_APREV);
            GXSetTevColorOp(stage, GX_TEV_ADD, GX_CS_SCALE_1, true, GX_TEVPREV);
            GXSetTevAlphaOp(stage, GX_TEV_ADD, GX_CS_SCALE_1, true, GX_TEVPREV);
            GXSetTevSwapMode(stage, GX_TEV_SWAP0);
            GXSetTevDirect(stage);
        }
        GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_RASC);
        GXSetTevAlphaIn(GX_TEVSTAGE0, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_RASA);

        GXSetAlphaCompare(GX_ALWAYS, 0);
        GXSetZMode(false, GX_ALWAYS, false);
        GXSetBlendMode(GX_BM_BLEND, GX_BL_ONE, GX_BL_ZERO);
        GXSetFog(GX_FOG_NONE, 0, 0, 0, 0, {});
        GXSetZTexture(GX_ZT_DISABLE);
        GXSetColorUpdate(true);
        Clear({0, 0, 0, 0});
    }

    void Clear(GXColor color) {
        static uint8_t scratch[32];
        GXSetCopyClear(color, 0xFFFFFF);
        GXSetTexCopySrc(0, 0, 640, 528);
        GXSetTexCopyDst(4, 4, GX_TF_RGB565, false);
        GXCopyTex(scratch, true);
    }

    void Quad(GXColor color, float left = 0, float top = 0, float right = 64, float bottom = 64,
              float z = 0) {
        GXClearVtxDesc();
        GXSetVtxDesc(GX_VA_POS, GX_DIRECT);
        GXSetVtxDesc(GX_VA_CLR0, GX_DIRECT);
        GXSetVtxDesc(GX_VA_TEX0, GX_DIRECT);
        GXBegin(GX_QUADS, GX_VTXFMT6, 4);
        const float corners[4][2] = {{left, top}, {left, bottom}, {right, bottom}, {right, top}};
        const uint8_t coords[4][2] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
        for (int i = 0; i < 4; ++i) {
            GXPosition3f32(corners[i][0], corners[i][1], z);
            GXColor4u8(color.r, color.g, color.b, color.a);
            GXTexCoord2u8(coords[i][0], coords[i][1]);
        }
        GXEnd();
    }

    // Texels that stay where they are, since textures are known by their address.
    void LoadTexture(std::vector<uint8_t>& texels, int width, int height, GXTexFmt format,
                     GXTexMapID map = GX_TEXMAP0) {
        DCStoreRange(texels.data(), texels.size());
        GXTexObj texture;
        GXInitTexObj(texture, texels.data(), width, height, format, GX_CLAMP, GX_CLAMP, false);
        GXInitTexObjLOD(texture, GX_NEAR, GX_NEAR, 0);
        GXLoadTexObj(texture, map);
    }

    // Every texel the same, 4 x 4.
    void LoadColor(GXColor color, GXTexMapID map = GX_TEXMAP0) {
        static std::vector<uint8_t> texels[8];
        texels[map].assign(64, 0);
        for (int i = 0; i < 16; ++i) {
            texels[map][2 * i] = color.a;
            texels[map][2 * i + 1] = color.r;
            texels[map][32 + 2 * i] = color.g;
            texels[map][33 + 2 * i] = color.b;
        }
        LoadTexture(texels[map], 4, 4, GX_TF_RGBA8, map);
    }
};

TEST_F(GX, DrawsWhereTheConsoleWould) {
    GXSetScissor(0, 0, 32, 64);
    Quad({255, 0, 0, 255}, 8, 4, 40, 12);
    ExpectPixel(ReadPixel(8, 4), {255, 0, 0, 255}, "top left corner");
    ExpectPixel(ReadPixel(8, 12), {0, 0, 0, 0}, "below");
    ExpectPixel(ReadPixel(33, 5), {0, 0, 0, 0}, "beyond the scissor");

    GXSetScissor(0, 0, 64, 64);
    GXSetCullMode(GX_CULL_FRONT); // the quad is counter-clockwise on the screen
    Quad({0, 255, 0, 255});
    GXSetCullMode(GX_CULL_BACK);
    Quad({0, 0, 255, 255});
    ExpectPixel(ReadPixel(20, 20), {0, 255, 0, 255}, "culling");
}

TEST_F(GX, StagesCombineColors) {
    LoadColor({200, 100, 50, 128});
    GXSetTevColor(GX_TEVREG0, {10, 20, 30, 40});
    GXSetTevColorS10(GX_TEVREG1, {-100, 300, 0, 0});
    GXSetTevKColor(GX_KCOLOR0, {64, 128, 255, 32});
    GXSetTevKColor(GX_KCOLOR5, {1, 2, 3, 4});
    GXSetTevSwapModeTable(GX_TEV_SWAP1, GX_CH_GREEN, GX_CH_GREEN, GX_CH_GREEN, GX_CH_GREEN);

    struct Case {
        const char* mName;
        GXTevColorArg mIn[4];
        Pixel mWanted; // alpha is texture x vertex: 128 x 128
        GXTevKColorSel mConstant = GX_TEV_KCSEL_1;
        GXTevOp mOp = GX_TEV_ADD;
        GXTevScale mScale = GX_CS_SCALE_1;
        GXTevSwapSel mSwap = GX_TEV_SWAP0;
    };
    const GXTevColorArg zero = GX_CC_ZERO;
    const auto one = GX_TEV_KCSEL_1, first = GX_TEV_KCSEL_K0, sixth = GXTevKColorSel(first + 5);
    const auto add = GX_TEV_ADD, greater = GX_TEV_COMP_BGR24_GT;
    const Case cases[] = {
        {"texture x light", {zero, GX_CC_TEXC, GX_CC_RASC, zero}, {100, 50, 25, 64}},
        {"mix", {GX_CC_TEXC, GX_CC_C0, GX_CC_HALF, zero}, {105, 60, 40, 64}},
        {"only a", {GX_CC_TEXC, zero, GX_CC_HALF, zero}, {100, 50, 25, 64}},
        {"register beyond a byte", {zero, GX_CC_C1, GX_CC_HALF, GX_CC_TEXC}, {150, 250, 50, 64}},
        {"constant", {zero, zero, zero, GX_CC_KONST}, {64, 128, 255, 64}, first},
        {"its green", {zero, zero, zero, GX_CC_KONST}, {128, 128, 128, 64}, GXTevKColorChannel(0, 1)},
        {"sixth constant", {zero, zero, zero, GX_CC_KONST}, {1, 2, 3, 64}, sixth},
        {"subtract", {zero, GX_CC_ONE, GX_CC_C0, GX_CC_TEXC}, {190, 80, 20, 64}, one, GX_TEV_SUB},
        {"double", {zero, zero, zero, GX_CC_TEXC}, {255, 200, 100, 64}, one, add, GX_CS_SCALE_2},
        {"fourfold", {zero, zero, zero, GX_CC_C0}, {40, 80, 120, 64}, one, add, GX_CS_SCALE_4},
        {"half", {zero, zero, zero, GX_CC_TEXC}, {100, 50, 25, 64}, one, add, GX_CS_DIVIDE_2},
        {"green of the texture",
         {zero, zero, zero, GX_CC_TEXC},
         {100, 100, 100, 50},
         one,
         add,
         GX_CS_SCALE_1,
         GX_TEV_SWAP1},
        {"blue decides", {GX_CC_KONST, GX_CC_TEXC, GX_CC_ONE, zero}, {255, 255, 255, 64}, first, greater},
        {"not greater", {GX_CC_TEXC, GX_CC_KONST, GX_CC_ONE, GX_CC_C0}, {10, 20, 30, 64}, first, greater},
    };
    GXSetTevAlphaIn(GX_TEVSTAGE0, GX_CA_ZERO, GX_CA_TEXA, GX_CA_RASA, GX_CA_ZERO);
    for (const Case& c : cases) {
        Clear({});
        GXSetTevColorIn(GX_TEVSTAGE0, c.mIn[0], c.mIn[1], c.mIn[2], c.mIn[3]);
        GXSetTevColorOp(GX_TEVSTAGE0, c.mOp, c.mScale, true, GX_TEVPREV);
        GXSetTevKColorSel(GX_TEVSTAGE0, c.mConstant);
        GXSetTevSwapMode(GX_TEVSTAGE0, c.mSwap);
        Quad({128, 128, 128, 128});
        ExpectPixel(ReadPixel(30, 30), c.mWanted, c.mName);
    }
}

TEST_F(GX, LaterStagesSeeUnclampedResults) {
    GXSetTevColor(GX_TEVREG0, {200, 200, 200, 0});
    GXSetNumTevStages(2);
    GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ONE, GX_CC_C0, GX_CC_C0);
    GXSetTevColorOp(GX_TEVSTAGE0, GX_TEV_ADD, GX_CS_SCALE_1, false, GX_TEVPREV);
    GXSetTevColorOp(GX_TEVSTAGE1, GX_TEV_ADD, GX_CS_DIVIDE_2, true, GX_TEVPREV);
    Quad({});
    ExpectPixel(ReadPixel(5, 5), {200, 200, 200, -1}, "(200 + 200) / 2");
}

TEST_F(GX, BlendModes) {
    struct Case {
        const char* mName;
        GXBlendMode mMode;
        GXBlendFactor mSource, mDestination;
        Pixel mWanted;
    };
    // (200, 100, 40) with alpha 128 over (100, 100, 100) with coverage 128.
    const Case cases[] = {
        {"keep", GX_BM_BLEND, GX_BL_ZERO, GX_BL_ONE, {100, 100, 100, 128}},
        {"replace", GX_BM_BLEND, GX_BL_ONE, GX_BL_ZERO, {200, 100, 40, 128}},
        {"add", GX_BM_BLEND, GX_BL_ONE, GX_BL_ONE, {255, 200, 140, 128}},
        {"alpha", GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_INVSRCALPHA, {150, 100, 70, 192}},
        {"add by alpha", GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_ONE, {200, 150, 120, 128}},
        {"subtract", GX_BM_SUBTRACT, GX_BL_ONE, GX_BL_ONE, {0, 0, 60, 128}},
        {"multiply", GX_BM_BLEND, GX_BL_DSTCLR, GX_BL_ZERO, {78, 39, 16, 128}},
        {"premultiplied", GX_BM_BLEND, GX_BL_ONE, GX_BL_INVSRCALPHA, {250, 150, 90, 192}},
        {"screen", GX_BM_BLEND, GX_BL_ONE, GX_BL_INVSRCCLR, {222, 161, 124, 128}},
    };
    for (const Case& c : cases) {
        Clear({100, 100, 100, 128});
        GXSetBlendMode(c.mMode, c.mSource, c.mDestination);
        Quad({200, 100, 40, 128});
        ExpectPixel(ReadPixel(30, 30), c.mWanted, c.mName);
    }
}

TEST_F(GX, AlphaTestPassesWhatIsGreater) {
    GXSetAlphaCompare(GX_GREATER, 128);
    GXSetZMode(true, GX_LEQUAL, true);
    Quad({255, 0, 0, 128}, 0, 0, 32, 64);
    Quad({255, 0, 0, 129}, 32, 0, 64, 64);
    ExpectPixel(ReadPixel(10, 10), {0, 0, 0, 0}, "128");
    ExpectPixel(ReadPixel(40, 10), {255, 0, 0, 129}, "129");
    EXPECT_EQ(GXPeekZ(10, 10), 0xFFFFFFu) << "a dropped pixel leaves the depth";
}

TEST_F(GX, DepthDecidesAndReadsBack) {
    GXSetZMode(true, GX_LESS, true);
    Quad({255, 0, 0, 255}, 0, 0, 64, 64,
         50); // half way to the far plane
    const uint32_t half = GXPeekZ(3, 3);
    EXPECT_NEAR(half / double(1 << 24), 0.5, 1e-5);
    Quad({0, 255, 0, 255}, 0, 0, 64, 64, 75);
    Quad({0, 0, 255, 255}, 0, 0, 32, 64, 25);
    ExpectPixel(ReadPixel(40, 3), {255, 0, 0, 255}, "a farther quad");
    ExpectPixel(ReadPixel(3, 3), {0, 0, 255, 255}, "a nearer quad");
}

TEST_F(GX, LinearFogByDistance) {
    Mtx44 projection = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1.f / 99, -100.f / 99}, {0, 0, -1, 0}};
    GXSetProjection(projection, GX_PERSPECTIVE);
    GXSetFog(GX_FOG_PERSP_LIN, 10, 30, 1, 100, {0, 0, 200, 0});
    const struct {
        float mDistance;
        Pixel mWanted;
    } cases[] = {{5, {200, 0, 0, 255}}, {20, {100, 0, 100, 255}}, {40, {0, 0, 200, 255}}};
    for (const auto& c : cases) {
        Quad({200, 0, 0, 255}, -99, -99, 99, 99, -c.mDistance);
        ExpectPixel(ReadPixel(30, 30), c.mWanted, "fog");
    }
}

// The first texel of each format, and another that shows how the tile runs.
TEST_F(GX, TextureFormats) {
    const auto tile = [](std::initializer_list<std::pair<int, int>> bytes, int size = 32) {
        std::vector<uint8_t> texels(size, 0);
        for (auto [at, value] : bytes) texels[at] = uint8_t(value);
        return texels;
    };
    struct Case {
        const char* mName;
        GXTexFmt mFormat;
        int mWidth, mHeight;
        std::vector<uint8_t> mTexels;
        int mX, mY;
        Pixel mWanted;
    };
    Case cases[] = {
        {"I4", GX_TF_I4, 8, 8, tile({{4, 0x0A}}), 1, 1, {170, 170, 170, 170}},
        {"I8", GX_TF_I8, 8, 4, tile({{9, 77}}), 1, 1, {77, 77, 77, 77}},
        {"I8, second tile", GX_TF_I8, 16, 4, tile({{32, 99}}, 64), 8, 0, {99, 99, 99, 99}},
        {"RGB565", GX_TF_RGB565, 4, 4, tile({{10, 0xF8}, {11, 0x1F}}), 1, 1, {255, 0, 255, 255}},
        {"RGB5A3 opaque", GX_TF_RGB5A3, 4, 4, tile({{0, 0x83}, {1, 0xE0}}), 0, 0, {0, 255, 0, 255}},
        {"RGB5A3 clear", GX_TF_RGB5A3, 4, 4, tile({{0, 0x3F}, {1, 0x0F}}), 0, 0, {255, 0, 255, 109}},
        {"RGBA8", GX_TF_RGBA8, 4, 4, tile({{10, 4}, {11, 1}, {42, 2}, {43, 3}}, 64), 1, 1, {1, 2, 3, 4}},
        {"CMPR first colour", GX_TF_CMPR, 8, 8, tile({{8, 0xF8}, {11, 0x1F}}), 4, 0, {255, 0, 0, 255}},
        {"CMPR between",
         GX_TF_CMPR,
         8,
         8,
         tile({{8, 0xF8}, {11, 0x1F}, {13, 0x20}}),
         5,
         1,
         {170, 0, 85, 255}},
        {"CMPR clear", GX_TF_CMPR, 8, 8, tile({{18, 0xF8}, {20, 0xC0}}), 0, 4, {-1, -1, -1, 0}},
    };
    GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC);
    GXSetTevAlphaIn(GX_TEVSTAGE0, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_TEXA);
    for (Case& c : cases) {
        Clear({});
        LoadTexture(c.mTexels, c.mWidth, c.mHeight, c.mFormat);
        Quad({}, 0, 0, float(c.mWidth), float(c.mHeight));
        ExpectPixel(ReadPixel(c.mX, c.mY), c.mWanted, c.mName);
        GXReleaseMemory(c.mTexels.data(), c.mTexels.size());
    }
}

TEST_F(GX, PaletteTexturesFollowTheirPalette) {
    std::vector<uint8_t> texels(32, 0x11);
    std::vector<uint8_t> colors(32, 0);
    GXTexObj texture;
    GXInitTexObjCI(texture, texels.data(), 8, 8, GX_TF_C4, GX_CLAMP, GX_CLAMP, false, 2);
    GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC);
    for (const Pixel& wanted : {Pixel{255, 0, 0, -1}, Pixel{0, 0, 255, -1}}) {
        const int color = wanted.r ? 0xFC00 : 0x801F;
        colors[2] = uint8_t(color >> 8);
        colors[3] = uint8_t(color);
        GXTlutObj palette;
        GXInitTlutObj(palette, colors.data(), 16);
        GXLoadTlut(palette, 2);
        GXLoadTexObj(texture, GX_TEXMAP0);
        Quad({});
        ExpectPixel(ReadPixel(9, 9), wanted, "palette");
    }
}

TEST_F(GX, CopiesToTextures) {
    Quad({200, 0, 0, 255}, 0, 0, 32, 64);
    for (int x = 1; x < 32; x += 2) Quad({0, 0, 0, 255}, float(x), 0, float(x + 1), 64);
    Quad({0, 0, 100, 255}, 32, 0, 64, 64);
    const struct {
        const char* mName;
        GXTexFmt mFormat;
        bool mHalve;
        Pixel mLeft, mRight;
    } cases[] = {{"whole", GX_TF_RGBA8, false, {200, 0, 0, 255}, {0, 0, 100, 255}},
                 {"halved", GX_TF_RGB565, true, {100, 0, 0, 255}, {0, 0, 100, 255}},
                 {"grey", GX_TF_I8, false, {60, 60, 60, -1}, {11, 11, 11, -1}}};
    static uint8_t texels[64 * 64 * 4];
    for (const auto& c : cases) {
        const int size = c.mHalve ? 32 : 64;
        GXSetCopyClear({9, 9, 9, 0}, 0x800000);
        GXSetTexCopySrc(0, 0, 64, 64);
        GXSetTexCopyDst(size, size, c.mFormat, c.mHalve);
        GXCopyTex(texels, false);

        GXTexObj texture;
        GXInitTexObj(texture, texels, size, size, c.mFormat, GX_CLAMP, GX_CLAMP, false);
        GXInitTexObjLOD(texture, GX_NEAR, GX_NEAR, 0);
        GXLoadTexObj(texture, GX_TEXMAP0);
        GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC);
        GXSetTevAlphaIn(GX_TEVSTAGE0, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_TEXA);
        GXSetViewport(100, 100, 64, 64, 0, 1);
        Quad({});
        GXSetViewport(0, 0, 64, 64, 0, 1);
        ExpectPixel(ReadPixel(108, 110), c.mLeft, c.mName);
        ExpectPixel(ReadPixel(150, 110), c.mRight, c.mName);
    }
    GXCopyTex(texels, true);
    ExpectPixel(ReadPixel(10, 10), {9, 9, 9, 0}, "cleared behind the copy");
    EXPECT_EQ(GXPeekZ(10, 10), 0x800000u);
    ExpectPixel(ReadPixel(108, 110), {60, 60, 60, -1}, "the rest stays");
}

TEST_F(GX, CopiesArriveInMemoryWhenItIsRead) {
    Quad({255, 0, 0, 255});
    Quad({0, 0, 255, 128}, 9, 5, 10, 6);
    const struct {
        GXTexFmt mFormat;
        int mOffset; // of the blue texel
        std::vector<uint8_t> mBytes;
    } cases[] = {{GX_TF_RGBA8, 6 * 64 + 8, {255, 255, 128, 0}},
                 {GX_TF_RGB565, 6 * 32 + 8, {0xF8, 0, 0, 0x1F}},
                 {GX_TF_I8, 3 * 32 + 8, {76, 29, 76, 76}}};
    for (const auto& c : cases) {
        std::vector<uint8_t> texels(GXGetTexBufferSize(16, 8, c.mFormat, false, 0));
        GXSetTexCopySrc(0, 0, 16, 8);
        GXSetTexCopyDst(16, 8, c.mFormat, false);
        GXCopyTex(texels.data(), false);
        DCInvalidateRange(texels.data(), texels.size());
        EXPECT_EQ(std::vector(&texels[c.mOffset], &texels[c.mOffset + 4]), c.mBytes) << c.mFormat;
        GXReleaseMemory(texels.data(), texels.size());
    }
}

// Callers count in dots all the same.
TEST_F(GX, AFinerFrameBufferHasSmoothEdgesAndKeepsThemInCopies) {
    static char display;
    const auto take = [](const gx::Resolution& resolution) {
        gx::SetResolution(resolution);
        GXSetDispCopySrc(0, 0, 64, 64);
        GXCopyDisp(&display, true);
    };
    take({2, 3, 4});
    GXSetZMode(true, GX_ALWAYS, true);
    Quad({200, 0, 0, 255}, 0, 0, 10.75f, 20, 25); // to the middle of pixel 21
    EXPECT_NEAR(GXPeekZ(9, 19) / double(1 << 24), 0.25, 1e-5);
    EXPECT_EQ(GXPeekZ(9, 20), 0xFFFFFFu);

    static uint8_t texels[64 * 64 * 4];
    GXSetTexCopySrc(0, 0, 64, 64);
    GXSetTexCopyDst(64, 64, GX_TF_RGBA8, false);
    GXCopyTex(texels, true);
    GXTexObj texture;
    GXInitTexObj(texture, texels, 64, 64, GX_TF_RGBA8, GX_CLAMP, GX_CLAMP, false);
    GXLoadTexObj(texture, GX_TEXMAP0);
    GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC);
    Quad({});
    take({});

    const gx::Picture& shown = gx::FindExternalFrameBuffer(&display)->mPicture;
    ASSERT_EQ(shown.mWidth, 128);
    ASSERT_EQ(shown.mHeight, 192);
    std::vector<GXColor> pixels(128 * 192);
    gx::BindForChange(shown.mTexture);
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    EXPECT_NEAR(pixels[59 * 128 + 20].r, 200, 2);
    EXPECT_NEAR(pixels[59 * 128 + 21].r, 100, 2);
    EXPECT_NEAR(pixels[59 * 128 + 22].r, 0, 2);
    EXPECT_NEAR(pixels[60 * 128 + 20].r, 0, 2);
}

TEST_F(GX, DepthComesBackFromATexture) {
    static uint8_t texels[64 * 64 * 4];
    GXSetZMode(true, GX_ALWAYS, true);
    Quad({}, 0, 0, 32, 64, 25);
    GXSetTexCopySrc(0, 0, 64, 64);
    GXSetTexCopyDst(64, 64, GX_TF_Z24X8, false);
    GXCopyTex(texels, true);
    GXTexObj texture;
    GXInitTexObj(texture, texels, 64, 64, GX_TF_Z24X8, GX_CLAMP, GX_CLAMP, false);
    GXInitTexObjLOD(texture, GX_NEAR, GX_NEAR, 0);
    GXLoadTexObj(texture, GX_TEXMAP0);
    GXSetZTexture(GX_ZT_REPLACE);
    Quad({}, 0, 0, 64, 64);
    EXPECT_NEAR(GXPeekZ(5, 5) / double(1 << 24), 0.25, 1e-5);
    EXPECT_EQ(GXPeekZ(40, 5), 0xFFFFFFu);
}

// Two triangles as a strip over three positions a row, read from memory three ways.
TEST_F(GX, DisplayLists) {
    struct Record {
        float x, y, z;
        int8_t normal[4];
    };
    struct Look {
        uint8_t color[4];
        int16_t uv[2];
    };
    std::vector<Record> records = {{0, 0, 0, {}}, {0, 32, 0, {}}, {32, 0, 0, {}}, {32, 32, 0, {}}};
    std::vector<Look> looks(4, {{0, 200, 0, 255}, {}});
    std::vector<uint8_t> list = {uint8_t(GX_TRIANGLESTRIP), 0, 4};
    for (uint8_t i = 0; i < 4; ++i) list.insert(list.end(), 4, i);
    list.resize(32);

    const auto draw = [&] {
        Clear({});
        GXClearVtxDesc();
        for (GXAttr attribute : {GX_VA_POS, GX_VA_NRM, GX_VA_CLR0, GX_VA_TEX0})
            GXSetVtxDesc(attribute, GX_INDEX8);
        GXSetArray(GX_VA_POS, records.data(), sizeof(Record));
        GXSetArray(GX_VA_NRM, &records[0].normal, sizeof(Record));
        GXSetArray(GX_VA_CLR0, looks.data(), sizeof(Look));
        GXSetArray(GX_VA_TEX0, &looks[0].uv, sizeof(Look));
        GXCallDisplayList(list.data(), list.size());
    };
    draw();
    ExpectPixel(ReadPixel(30, 30), {0, 200, 0, 255}, "from memory never stored");

    DCStoreRange(records.data(), records.size() * sizeof(Record));
    DCStoreRange(looks.data(), looks.size() * sizeof(Look));
    DCStoreRange(list.data(), list.size());
    draw();
    ExpectPixel(ReadPixel(30, 30), {0, 200, 0, 255}, "from stored memory");

    looks.assign(4, {{0, 0, 50, 255}, {}});
    records[1].y = records[3].y = 16;
    draw();
    ExpectPixel(ReadPixel(30, 30), {0, 200, 0, 255}, "changed, not stored again");
    DCStoreRange(looks.data(), looks.size() * sizeof(Look));
    DCStoreRange(records.data(), records.size() * sizeof(Record));
    draw();
    ExpectPixel(ReadPixel(10, 10), {0, 0, 50, 255}, "stored again");
    ExpectPixel(ReadPixel(30, 30), {0, 0, 0, 0}, "stored again");

    list[3 + 12] = 9; // an index outside the arrays
    DCStoreRange(list.data(), list.size());
    draw();
    ExpectPixel(ReadPixel(10, 10), {0, 0, 0, 0}, "a bad list draws nothing");
    for (const void* memory : {(void*)records.data(), (void*)looks.data(), (void*)list.data()})
        GXReleaseMemory(memory, 1);
}

TEST_F(GX, LightsByAngleAndDistance) {
    // Corners at z 0 with normals towards the viewer; the light stands over the middle.
    GXLightObj light;
    const auto shine = [&](GXDiffuseFn diffuse, GXAttnFn attenuation) {
        GXLoadLightObjImm(light, GX_LIGHT2);
        GXSetChanCtrl(GX_COLOR0, true, GX_SRC_REG, GX_SRC_REG, GX_LIGHT2, diffuse, attenuation);
        Quad({});
        return ReadPixel(0, 0);
    };
    GXSetChanMatColor(GX_COLOR0A0, {255, 255, 255, 255});
    GXSetChanAmbColor(GX_COLOR0A0, {10, 0, 0, 0});
    GXInitLightColor(light, {100, 100, 0, 0});
    GXInitLightPos(light, 32, 32, 45.2548f); // as high as the corners are far: 45 degrees
    ExpectPixel(shine(GX_DF_CLAMP, GX_AF_NONE), {81, 71, 0, -1}, "by the cosine");

    GXInitLightAttn(light, 1, 0, 0, 0, 1 / 64.f, 0); // the corners are 64 away
    ExpectPixel(shine(GX_DF_NONE, GX_AF_SPOT), {110, 100, 0, -1}, "by distance");
    GXInitLightDistAttn(light, 64, 0.3f, GX_DA_STEEP);
    ExpectPixel(shine(GX_DF_NONE, GX_AF_SPOT), {40, 30, 0, -1}, "steep");

    GXInitLightDir(light, 0, 0, -1);
    GXInitLightAttn(light, 1, 0, 0, 1, 0, 0);
    GXInitLightSpot(light, 50, GX_SP_FLAT);
    EXPECT_GT(shine(GX_DF_NONE, GX_AF_SPOT).r, 200);
    GXInitLightSpot(light, 40, GX_SP_FLAT);
    ExpectPixel(shine(GX_DF_NONE, GX_AF_SPOT), {10, 0, 0, -1}, "outside the cone");

    GXInitSpecularDir(light, 0, 0, -1);
    GXInitLightAttn(light, 0, 0, 0.5f, 1, 0, 0);
    ExpectPixel(shine(GX_DF_NONE, GX_AF_SPEC), {60, 50, 0, -1}, "highlight towards the eye");
    GXInitSpecularDir(light, 0, 0, 1);
    ExpectPixel(shine(GX_DF_NONE, GX_AF_SPEC), {10, 0, 0, -1}, "from behind");
}

TEST_F(GX, CoordinatesThroughMatrices) {
    // A texture whose left half is red and right half is green.
    static std::vector<uint8_t> texels(64);
    for (int i = 0; i < 16; ++i) {
        texels[2 * i] = 255;
        texels[2 * i + 1] = i % 4 < 2 ? 200 : 0;
        texels[32 + 2 * i] = i % 4 < 2 ? 0 : 200;
    }
    LoadTexture(texels, 4, 4, GX_TF_RGBA8);
    GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC);
    const Pixel red = {200, 0, 0, -1}, green = {0, 200, 0, -1};
    Mtx shift, halve;
    PSMTXTrans(shift, 0.25f, 0, 0);
    PSMTXScale(halve, 0.5f, 0.5f, 1);

    Quad({});
    ExpectPixel(ReadPixel(24, 5), red, "unchanged");
    GXLoadTexMtxImm(shift, GX_TEXMTX3, GX_MTX2x4);
    GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_TEXMTX3);
    Quad({});
    ExpectPixel(ReadPixel(24, 5), green, "shifted");
    GXLoadTexMtxImm(halve, GX_PTTEXMTX0 + 3, GX_MTX3x4);
    GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_TEXMTX3, false, GX_PTTEXMTX0 + 3);
    Quad({});
    ExpectPixel(ReadPixel(24, 5), red, "then halved");

    const Mtx project = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 0, 64}}; // x / 64
    GXLoadTexMtxImm(project, GX_TEXMTX1, GX_MTX3x4);
    GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX3x4, GX_TG_POS, GX_TEXMTX1);
    Quad({});
    ExpectPixel(ReadPixel(24, 5), red, "projected");
    ExpectPixel(ReadPixel(40, 5), green, "projected");
}

TEST_F(GX, IndirectTextures) {
    // The grey value picks the colour from a ramp of 8 texels: half of 255 is the fourth.
    static std::vector<uint8_t> ramp(32), grey(32, 128);
    for (int i = 0; i < 32; ++i) ramp[i] = uint8_t(10 * (i % 8));
    LoadTexture(ramp, 8, 4, GX_TF_I8, GX_TEXMAP0);
    LoadTexture(grey, 8, 4, GX_TF_I8, GX_TEXMAP1);
    GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC);
    GXSetNumIndStages(1);
    GXSetIndTexOrder(GX_INDTEXSTAGE0, GX_TEXCOORD0, GX_TEXMAP1);
    const float byGrey[2][3] = {{0, 8 / 255.f, 0}, {0, 0, 0}};
    GXSetIndTexMtx(GX_ITM_0, byGrey);
    GXSetTevIndWarp(GX_TEVSTAGE0, GX_INDTEXSTAGE0, false, true, GX_ITM_0);
    Quad({});
    ExpectPixel(ReadPixel(60, 60), {40, 40, 40, -1}, "ramp");

    // A signed value of 0 leaves the coordinate alone.
    GXSetTevIndWarp(GX_TEVSTAGE0, GX_INDTEXSTAGE0, true, false, GX_ITM_0);
    Quad({});
    ExpectPixel(ReadPixel(60, 60), {70, 70, 70, -1}, "displacement");
}

TEST_F(GX, TheDisplayShowsWhatWasFlushed) {
    VIInit();
    const int frameBuffers[2] = {};
    GXSetDispCopySrc(0, 0, 64, 64);
    GXSetDispCopyGamma(1);
    Quad({100, 0, 0, 255});
    GXCopyDisp(&frameBuffers[0], true);
    VISetNextFrameBuffer(&frameBuffers[0]);

    const auto shown = [](int row) {
        const std::string path = testing::TempDir() + "shown.bmp";
        EXPECT_TRUE(VIWritePicture(path.c_str()));
        std::vector<uint8_t> file(3'000'000);
        FILE* in = fopen(path.c_str(), "rb");
        const size_t size = fread(file.data(), 1, file.size(), in);
        fclose(in);
        EXPECT_GT(size, 100000u);
        int32_t start, width;
        std::memcpy(&start, &file[10], 4);
        std::memcpy(&width, &file[18], 4);
        return int(file[start + (row * width + width / 2) * 3 + 2]);
    };
    VIWaitForRetrace();
    EXPECT_EQ(shown(240), 0) << "black until told otherwise";
    VISetBlack(false);
    VIWaitForRetrace();
    EXPECT_EQ(shown(240), 0) << "not flushed yet";
    VIFlush();
    VIWaitForRetrace();
    EXPECT_EQ(shown(240), 100);
    VISetGamma(20);
    VIFlush();
    VIWaitForRetrace();
    EXPECT_NEAR(shown(240), 160, 1) << "brighter by gamma";
}

} // namespace

TEST(MTX, InverseUndoes) {
    const Mtx turn = {{0.8f, 0, 0.6f, 0}, {0, 1, 0, 0}, {-0.6f, 0, 0.8f, 0}};
    Mtx move, matrix, inverse, product;
    PSMTXTrans(move, 1, 2, 3);
    PSMTXConcat(move, turn, matrix);
    matrix[0][0] *= 2;
    ASSERT_TRUE(PSMTXInverse(matrix, inverse));
    PSMTXConcat(matrix, inverse, product);
    for (int i = 0; i < 12; ++i) EXPECT_NEAR(product[i / 4][i % 4], i % 5 == 0, 1e-5);
    PSMTXScale(matrix, 1, 0, 1);
    EXPECT_FALSE(PSMTXInverse(matrix, inverse));
}

TEST(MTX, LookAtAndProjections) {
    Mtx view, light, both;
    C_MTXLookAt(view, {0, 0, 10}, {0, 1, 0}, {0, 0, 0});
    EXPECT_FLOAT_EQ(view[2][3], -10);
    C_MTXLightPerspective(light, 90, 1, 0.5f, 0.5f, 0.5f, 0.5f);
    PSMTXConcat(light, view, both);
    const float q = both[2][3];
    EXPECT_FLOAT_EQ(q, 10);
    EXPECT_FLOAT_EQ(both[0][3] / q, 0.5f) << "the point looked at is the texture's middle";
    Mtx44 flat;
    C_MTXOrtho(flat, 1, -1, -1, 1, 2, 4);
    EXPECT_FLOAT_EQ(flat[2][2] * -2 + flat[2][3], -1) << "near";
    EXPECT_FLOAT_EQ(flat[2][2] * -4 + flat[2][3], 0) << "far";
}
