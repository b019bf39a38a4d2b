#include "render/EnvAnim.h"

#include <algorithm>

const Messages<RndEnvAnim> RndEnvAnim::kMessages = {};
const Properties<RndEnvAnim> RndEnvAnim::kProperties = {};

void RndEnvAnim::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    if (!mTarget) return;
    Yrn::Color ambient = mTarget->AmbientColor();
    if (BlendKeys(AmbientColorKeys(), frame, blend, ambient))
        mTarget->AmbientColor().Set(ambient.r, ambient.g, ambient.b); // its alpha is a setting of its own
    BlendKeys(FogColorKeys(), frame, blend, mTarget->FogColor());
    Vector2 range(mTarget->FogStart(), mTarget->FogEnd());
    BlendKeys(FogRangeKeys(), frame, blend, range);
    mTarget->FogStart() = range.x;
    mTarget->FogEnd() = range.y;
}

void RndEnvAnim::SetKey(float frame) {
    if (!mTarget) return;
    FogColorKeys().Add(mTarget->FogColor(), frame, true);
    FogRangeKeys().Add({mTarget->FogStart(), mTarget->FogEnd()}, frame, true);
    AmbientColorKeys().Add(mTarget->AmbientColor(), frame, true);
}

float RndEnvAnim::EndFrame() { return std::max(AmbientColorKeys().LastFrame(), FogColorKeys().LastFrame()); }

void RndEnvAnim::SyncFields(Record& record, int revision) {
    record(mTarget, mAmbientColorKeys);
    SyncKeysOwner(record);
    if (revision > 1) record(mFogColorKeys);
    if (revision > 2) record(mFogRangeKeys);
}

void RndEnvAnim::Print() {
    TheDebug << "   environ: " << SafeName(mTarget) << "\n   keysOwner: " << SafeName(KeysOwner())
             << "\n   ambientColorKeys: " << mAmbientColorKeys << "\n   fogColorKeys: " << mFogColorKeys
             << "\n   fogRangeKeys: " << mFogRangeKeys << "\n";
}
