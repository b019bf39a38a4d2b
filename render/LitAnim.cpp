#include "render/LitAnim.h"

const Messages<RndLightAnim> RndLightAnim::kMessages = {
    {"copy_keys", &RndLightAnim::OnCopyKeys},
};
const Properties<RndLightAnim> RndLightAnim::kProperties = {};

void RndLightAnim::OnCopyKeys(RndLightAnim* from, float scale) {
    if (!from) return;
    SetKeysOwner(nullptr);
    mColorKeys = from->ColorKeys();
    for (Key<Yrn::Color>& key : mColorKeys) Multiply(key.value, scale, key.value);
}

void RndLightAnim::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    if (!mTarget) return;
    Yrn::Color color = mTarget->GetColor();
    if (BlendKeys(ColorKeys(), frame, blend, color)) mTarget->SetColor(color);
}

void RndLightAnim::SetKey(float frame) {
    if (mTarget) ColorKeys().Add(mTarget->GetColor(), frame, true);
}

void RndLightAnim::SyncFields(Record& record, int revision) {
    record(mTarget);
    if (revision < 1) record.Skip<Keys<Yrn::Color, Yrn::Color>>();
    record(mColorKeys);
    if (revision < 1) record.Skip<Keys<Yrn::Color, Yrn::Color>>();
    SyncKeysOwner(record);
}

void RndLightAnim::Print() {
    TheDebug << "   light: " << SafeName(mTarget) << "\n   keysOwner: " << SafeName(KeysOwner())
             << "\n   colorKeys: " << mColorKeys << "\n";
}
