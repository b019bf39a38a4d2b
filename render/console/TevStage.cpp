#include "render/console/TevStage.h"

#include "platform/GX.h"

void TevStage::Send(int number) const {
    const GXTevStageID id = GXTevStageID(number);
    GXSetTevDirect(id);
    GXSetTevOrder(id, mCoord, mMap, mChannel);
    GXSetTevColorIn(id, mColor[0], mColor[1], mColor[2], mColor[3]);
    GXSetTevAlphaIn(id, mAlpha[0], mAlpha[1], mAlpha[2], mAlpha[3]);
    GXSetTevColorOp(id, mOp, mScale, mClamp, mResult);
    GXSetTevAlphaOp(id, mAlphaOp, GX_CS_SCALE_1, true, mResult);
    GXSetTevKColorSel(id, mColorConstant);
    GXSetTevKAlphaSel(id, mAlphaConstant);
    GXSetTevSwapMode(id, mSwap);
}

void SetStages(std::initializer_list<TevStage> stages) {
    int number = 0;
    for (const TevStage& stage : stages) stage.Send(number++);
    GXSetNumTevStages(number);
    GXSetNumIndStages(0);
}
