#include "render/MatAnim.h"

#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Rot.h"

#include <algorithm>

const Messages<RndMatAnim> RndMatAnim::kMessages = {};
const Properties<RndMatAnim> RndMatAnim::kProperties = {};

// ---- Playing

void RndMatAnim::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    if (!mTarget) return;
    MoveTexture(frame, blend);
    RndTex* tex = nullptr;
    GetTexKeys().AtFrame(frame, tex);
    if (!GetTexKeys().empty()) mTarget->SetDiffuseTex(tex);
    Yrn::Color color = mTarget->GetColor();
    if (BlendKeys(ColorKeys(), frame, blend, color)) mTarget->SetColor(color);
    float alpha = mTarget->Alpha();
    if (BlendKeys(AlphaKeys(), frame, blend, alpha)) mTarget->SetAlpha(alpha);
}

void RndMatAnim::MoveTexture(float frame, float blend) {
    const bool turns = !RotKeys().empty(), scales = !ScaleKeys().empty();
    if (TransKeys().empty() && !turns && !scales) return;
    Transform xfm = mTarget->mTexXfm;
    BlendKeys(TransKeys(), frame, blend, xfm.v);
    if (turns || scales) {
        // Keys replace what is there, so it is taken apart first.
        Vector3 euler, scale;
        MakeEulerScale(xfm.m, euler, scale);
        BlendKeys(RotKeys(), frame, blend, euler);
        if (!BlendKeys(ScaleKeys(), frame, blend, scale)) scale = {1, 1, 1};
        MakeRotMatrix(euler, xfm.m, true);
        Scale(scale, xfm.m, xfm.m);
    }
    mTarget->SetTexXfm(xfm);
}

void RndMatAnim::SetKey(float frame) {
    if (!mTarget) return;
    Vector3 euler, scale;
    MakeEulerScale(mTarget->mTexXfm.m, euler, scale);
    TransKeys().Add(mTarget->mTexXfm.v, frame, true);
    RotKeys().Add(euler, frame, true);
    ScaleKeys().Add(scale, frame, true);
    GetTexKeys().Add(mTarget->DiffuseTex(), frame, true);
    ColorKeys().Add(mTarget->GetColor(), frame, true);
    AlphaKeys().Add(mTarget->Alpha(), frame, true);
}

float RndMatAnim::EndFrame() {
    return std::max({ScaleKeys().LastFrame(), TransKeys().LastFrame(), GetTexKeys().LastFrame(),
                     RotKeys().LastFrame(), AlphaKeys().LastFrame(), ColorKeys().LastFrame()});
}

// ---- Records and copies

void RndMatAnim::SyncFields(Record& record, int revision) {
    record(mTarget);
    if (revision < 7) LoadStages(record.Stream(), revision);
    SyncKeysOwner(record);
    if (revision > 4)
        record(mColorKeys, mAlphaKeys);
    else if (revision > 1)
        LoadOldColors(record, revision);
    if (revision > 6) record(mTransKeys, mScaleKeys, mRotKeys, mTexKeys);
}

// Colours have moved within the record: the newest list that has any counts.
void RndMatAnim::LoadOldColors(Record& record, int revision) {
    Keys<Yrn::Color, Yrn::Color> old, older;
    record(old);
    if (revision == 2) record(older);
    record(mColorKeys);
    if (revision < 4) record.Skip<Keys<Yrn::Color, Yrn::Color>>();
    record(mAlphaKeys);
    if (mColorKeys.empty()) mColorKeys = old.empty() ? older : old;
}

// A material had stages, each with a texture. They are materials of their own now, each with an animation.
void RndMatAnim::LoadStages(BinStream& stream, int revision) {
    const String name = FileGetBase(Name()), material = FileGetBase(SafeName(mTarget));
    RndMatAnim* stage = this;
    const int count = stream.ReadCount();
    for (int i = 0; i < count && !stream.Fail(); ++i) {
        if (i > 0 && EndFrame() != 0 && Dir()) {
            stage = New<RndMatAnim>();
            stage->SetName(MakeString("%s_%d.mnm", name, i), Dir());
            if (mTarget) stage->SetTarget(LookupOrCreateMat(MakeString("%s_%d", material, i), Dir()));
        }
        stage->LoadStage(stream, revision);
    }
}

void RndMatAnim::LoadStage(BinStream& stream, int revision) {
    if (revision > 0) stream >> mTransKeys >> mScaleKeys >> mRotKeys;
    if (revision > 1) stream >> mTexKeys;
}

void RndMatAnim::Print() {
    TheDebug << "   mat: " << SafeName(mTarget) << "\n   transKeys: " << mTransKeys
             << "\n   scaleKeys: " << mScaleKeys << "\n   rotKeys: " << mRotKeys
             << "\n   texKeys: " << mTexKeys << "\n   keysOwner: " << SafeName(KeysOwner())
             << "\n   baseKeys: " << mColorKeys << "\n   alphaKeys: " << mAlphaKeys << "\n";
}
