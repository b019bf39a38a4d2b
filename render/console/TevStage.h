#pragma once
// A texture-environment stage in one piece: what it reads, and how that adds up with the stages before.
// Unless said otherwise it keeps colour and alpha as they are.

#include "platform/GXTypes.h"

#include <initializer_list>

struct TevStage {
    GXTexCoordID mCoord = GX_TEXCOORD_NULL;
    GXTexMapID mMap = GX_TEXMAP_NULL;
    GXChannelID mChannel = GX_COLOR_NULL;
    // a, b, c and d: d + (1 - c) a + c b
    GXTevColorArg mColor[4] = {GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_CPREV};
    GXTevAlphaArg mAlpha[4] = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_APREV};
    GXTevKColorSel mColorConstant = GX_TEV_KCSEL_1;
    GXTevKAlphaSel mAlphaConstant = GX_TEV_KASEL_1;
    GXTevSwapSel mSwap = GX_TEV_SWAP0;
    GXTevOp mOp = GX_TEV_ADD, mAlphaOp = GX_TEV_ADD;
    GXTevScale mScale = GX_CS_SCALE_1; // of the colour
    bool mClamp = true;                // the colour
    GXTevRegID mResult = GX_TEVPREV;

    void Send(int number) const;
};

// Shows the texture in map 0 as it is, without its alpha.
constexpr TevStage kOpaquePicture = {.mCoord = GX_TEXCOORD0,
                                     .mMap = GX_TEXMAP0,
                                     .mColor = {GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC},
                                     .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_KONST}};
// And with it.
constexpr TevStage kWholePicture = {.mCoord = GX_TEXCOORD0,
                                    .mMap = GX_TEXMAP0,
                                    .mColor = {GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC},
                                    .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_TEXA}};

// These and no others.
void SetStages(std::initializer_list<TevStage> stages);

// All of a constant colour.
constexpr GXTevKColorSel ConstantColor(int number) { return GXTevKColorSel(GX_TEV_KCSEL_K0 + number); }
