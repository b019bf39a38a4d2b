#include "render/console/ScreenPass.h"

#include "platform/GX.h"
#include "render/console/Mat.h"

ScreenPass::ScreenPass() {
    GXSetZMode(false, GX_ALWAYS, false);
    GXSetCullMode(GX_CULL_NONE);
    GXSetAlphaCompare(GX_ALWAYS, 0);
    GXSetFog(GX_FOG_NONE, 0, 0, 0, 0, {});
    GXSetNumChans(0);
    GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_IDENTITY);
    SetCoords(1);
    WiiMat::Forget();
}

void ScreenPass::SetCoord(int coord, const Mtx matrix) {
    const unsigned id = GX_TEXMTX0 + 3 * unsigned(coord);
    GXLoadTexMtxImm(matrix, id, GX_MTX2x4);
    GXSetTexCoordGen2(GXTexCoordID(coord), GX_TG_MTX2x4, GX_TG_TEX0, id);
}

void ScreenPass::SetCoords(int count) { GXSetNumTexGens(count); }

void ScreenPass::Draw(std::initializer_list<TevStage> stages, GXBlendFactor source, GXBlendFactor destination,
                      int width, int height) {
    SetStages(stages);
    GXSetBlendMode(GX_BM_BLEND, source, destination);
    TheWiiRnd->DrawQuad(width, height);
}
