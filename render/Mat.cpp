#include "render/Mat.h"

#include "core/Dir.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "render/Draw.h"
#include "render/Trans.h"

#include <algorithm>

namespace {

// A colour whose alpha is a setting of its own.
template <auto Field> bool ColorOf(RndMat& mat, DataNode& value, DataArray* path, int index, PropOp op) {
    const float alpha = (mat.*Field).a;
    const bool found = PropSync(mat.*Field, value, path, index, op);
    (mat.*Field).a = alpha;
    if (op == kPropSet) mat.MarkColor();
    return found;
}

template <auto Field> bool AlphaOf(RndMat& mat, DataNode& value, DataArray* path, int index, PropOp op) {
    const bool found = PropSync((mat.*Field).a, value, path, index, op);
    if (op == kPropSet) mat.MarkColor();
    return found;
}

} // namespace

const Messages<RndMat> RndMat::kMessages = {};

const Properties<RndMat> RndMat::kProperties = {
    {"color", ColorOf<&RndMat::mColor>},
    {"alpha", AlphaOf<&RndMat::mColor>},
    {"blend", &RndMat::mBlend, &RndMat::CheckSettings},
    {"z_mode", &RndMat::mZMode, &RndMat::CheckSettings},
    {"cull", &RndMat::mCull, &RndMat::MarkColor},
    {"prelit", &RndMat::mPrelit, &RndMat::MarkColor},
    {"use_environ", &RndMat::mUseEnviron, &RndMat::MarkColor},
    {"point_lights", &RndMat::mPointLights, &RndMat::MarkColor},
    {"proj_lights", &RndMat::mProjLights, &RndMat::MarkColor},
    {"fog", &RndMat::mFog, &RndMat::MarkColor},
    {"fade_out", &RndMat::mFadeOut, &RndMat::MarkColor},
    {"color_adjust", &RndMat::mColorAdjust, &RndMat::MarkColor},
    {"intensify", &RndMat::mIntensify, &RndMat::MarkColor},
    {"alpha_cut", &RndMat::mAlphaCut, &RndMat::MarkColor},
    {"alpha_threshold", &RndMat::mAlphaThreshold, &RndMat::CheckSettings},
    {"alpha_write", &RndMat::mAlphaWrite, &RndMat::MarkColor},
    {"tex_gen", &RndMat::mTexGen, &RndMat::CheckSettings},
    {"tex_wrap", &RndMat::mTexWrap, &RndMat::CheckSettings},
    {"tex_xfm", &RndMat::mTexXfm, &RndMat::MarkTexture},
    {"diffuse_tex", &RndMat::mDiffuseTex, &RndMat::MarkTexture},
    {"normal_map", &RndMat::mNormalMap, &RndMat::MarkTexture},
    {"specular_map", &RndMat::mSpecularMap, &RndMat::MarkTexture},
    {"specular_rgb", ColorOf<&RndMat::mSpecularRGB>},
    {"specular_power", AlphaOf<&RndMat::mSpecularRGB>},
    {"emissive_map", &RndMat::mEmissiveMap, &RndMat::MarkTexture},
    {"emissive_multiplier", &RndMat::mEmissiveMultiplier, &RndMat::MarkColor},
    {"rim_rgb", ColorOf<&RndMat::mRimRGB>},
    {"rim_power", AlphaOf<&RndMat::mRimRGB>},
    {"rim_always_show", &RndMat::mRimAlwaysShow, &RndMat::MarkColor},
    {"fur", &RndMat::mFur, &RndMat::MarkColor},
    {"next_pass", &RndMat::mNextPass, &RndMat::MarkColor},
};

const Messages<RndFur> RndFur::kMessages = {};
const Properties<RndFur> RndFur::kProperties = {{"layers", &RndFur::mLayers},
                                                {"thickness", &RndFur::mThickness}};

// ---- Settings

template <class T> void RndMat::Set(T& field, const std::type_identity_t<T>& value, Dirty what) {
    if (field == value) return;
    field = value;
    MarkDirty(what);
}

void RndMat::SetColor(const Yrn::Color& color) {
    Set(mColor, {color.r, color.g, color.b, mColor.a}, kDirtyColor);
}
void RndMat::SetAlpha(float alpha) { Set(mColor.a, alpha, kDirtyColor); }
void RndMat::SetBlend(Blend blend) { Set(mBlend, blend, kDirtyColor); }
void RndMat::SetZMode(ZMode mode) { Set(mZMode, mode, kDirtyColor); }
void RndMat::SetTexWrap(TexWrap wrap) { Set(mTexWrap, wrap, kDirtyTexture); }
void RndMat::SetTexGen(TexGen gen) { Set(mTexGen, gen, kDirtyTexture); }
void RndMat::SetTexXfm(const Transform& xfm) { Set(mTexXfm, xfm, kDirtyTexture); }
void RndMat::SetShaderOptions(const MatShaderOptions& options) { Set(mShaderOptions, options, kDirtyColor); }

void RndMat::SetDiffuseTex(RndTex* tex) {
    if (mDiffuseTex == tex) return;
    mDiffuseTex = tex;
    MarkTexture();
}

void RndMat::SetSpecularMap(RndTex* tex) {
    if (mSpecularMap == tex) return;
    mSpecularMap = tex;
    MarkTexture();
}

void RndMat::MakeWhite() {
    SetDiffuseTex(nullptr);
    SetColor({1, 1, 1});
    Set(mPrelit, false, kDirtyColor);
    Set(mUseEnviron, false, kDirtyColor);
}

// Files and scripts may say anything.
void RndMat::CheckSettings() {
    mBlend = std::clamp(mBlend, kBlendDest, kBlendPreMultAlpha);
    mZMode = std::clamp(mZMode, kZModeDisable, kZModeDecal);
    mTexGen = std::clamp(mTexGen, kTexGenNone, TexGen(7));
    mTexWrap = std::clamp(mTexWrap, kTexWrapClamp, kTexBorderWhite);
    mAlphaThreshold = std::clamp(mAlphaThreshold, 0, 255);
    mDirty = kDirtyColor | kDirtyTexture;
}

// ---- Records and copies

void RndMat::SyncFields(Record& record, int) {
    record(mColor, mBlend, mZMode, mCull);
    record(mPrelit, mUseEnviron, mPointLights, mProjLights, mFog, mFadeOut, mColorAdjust, mIntensify);
    record(mAlphaCut, mAlphaThreshold, mAlphaWrite);
    record(mTexGen, mTexWrap, mTexXfm, mDiffuseTex, mNormalMap, mSpecularMap, mSpecularRGB);
    record(mEmissiveMap, mEmissiveMultiplier, mRimRGB, mRimAlwaysShow, mFur, mNextPass);
    if (record.Copying()) record(mShaderOptions.mFlags, mShaderOptions.mTemporary);
    if (record.Loading()) CheckSettings();
}

void RndFur::SyncFields(Record& record, int) { record(mLayers, mThickness); }

// ---- Finding and preparing materials

RndMat* LookupOrCreateMat(const char* name, ObjectDir* dir) {
    const String base = FileGetBase(name);
    const String full = MakeString("%s.mat", base);
    for (const String& candidate : {full, base})
        if (auto* mat = dir->TryFind<RndMat>(candidate.c_str())) return mat;
    RndMat* const mat = Yrn::Object::New<RndMat>();
    if (mat) mat->SetName(full.c_str(), dir);
    return mat;
}

MatShaderOptions GetDefaultMatShaderOpts(const Yrn::Object* user, RndMat*) {
    MatShaderOptions options;
    const auto* placed = dynamic_cast<const RndTransformable*>(user);
    if (placed && placed->TransConstraint() >= RndTransformable::kConstraintBillboardXYZ)
        options.mFlags |= MatShaderOptions::kBillboard;
    return options;
}
