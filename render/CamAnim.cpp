#include "render/CamAnim.h"

namespace {

constexpr float kOldRatio = 0.75f; // the first files kept horizontal angles

} // namespace

const Messages<RndCamAnim> RndCamAnim::kMessages = {};
const Properties<RndCamAnim> RndCamAnim::kProperties = {};

void RndCamAnim::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    if (!mTarget) return;
    float fov = mTarget->YFov();
    if (BlendKeys(FovKeys(), frame, blend, fov))
        mTarget->SetFrustum(mTarget->NearPlane(), mTarget->FarPlane(), fov);
}

void RndCamAnim::SetKey(float frame) {
    if (mTarget) FovKeys().Add(mTarget->YFov(), frame, true);
}

void RndCamAnim::SyncFields(Record& record, int revision) {
    record(mTarget, mFovKeys);
    SyncKeysOwner(record);
    if (revision < 2)
        for (Key<float>& key : mFovKeys) key.value = ConvertFov(key.value, kOldRatio);
}

void RndCamAnim::Print() {
    TheDebug << "   cam: " << SafeName(mTarget) << "\n   keysOwner: " << SafeName(KeysOwner())
             << "\n   fovKeys: " << mFovKeys << "\n";
}
