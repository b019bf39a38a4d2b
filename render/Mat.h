#pragma once
// A material: colour, textures and how both meet light, fog and what is already drawn. The back end turns it
// into the graphics processor's state when something is drawn with it (render/console/Mat.h).

#include "core/Color.h"
#include "core/Geo.h"
#include "core/ObjPtr.h"
#include "render/Tex.h"

// Hair on a surface: shells of the mesh, each a little farther out.
class RndFur : public virtual Yrn::Object {
    OBJECT_CLASS(RndFur, "Fur");
    OBJECT_RECORD(RndFur, 1, Yrn::Object);

public:
    int mLayers = 6;
    float mThickness = 1;
};

// How a drawable wants its materials prepared.
struct MatShaderOptions {
    enum : unsigned { kKindMask = 0x1F, kDefaultKind = 0x13, kBillboard = 0x20 };
    unsigned mFlags = kDefaultKind;
    bool mTemporary = false; // set for one draw only
    bool operator==(const MatShaderOptions&) const = default;
};

class RndMat : public virtual Yrn::Object {
    OBJECT_CLASS(RndMat, "Mat");
    OBJECT_RECORD(RndMat, 1, Yrn::Object);

public:
    // How its colour meets the picture.
    enum Blend : int {
        kBlendDest, // not at all
        kBlendSrc,  // replaces it
        kBlendAdd,
        kBlendSrcAlpha, // covers it by alpha
        kBlendSrcAlphaAdd,
        kBlendSubtract,
        kBlendMultiply,
        kBlendPreMultAlpha,
    };
    enum ZMode : int {
        kZModeDisable,
        kZModeNormal,      // nearer than what is drawn
        kZModeTransparent, // tests without writing
        kZModeForce,       // writes without testing
        kZModeDecal,       // nearer or just as near
    };
    // Where texture coordinates come from.
    enum TexGen : int {
        kTexGenNone, // the vertices
        kTexGenXfm,  // through tex_xfm, about the middle
        kTexGenSphere,
        kTexGenProjected,
        kTexGenXfmOrigin, // through tex_xfm, about the corner
        kTexGenEnviron,
    };
    enum TexWrap : int {
        kTexWrapClamp,
        kTexWrapRepeat,
        kTexBorderBlack,
        kTexWrapMirror,
        kTexWrapMirrorOnce,
        kTexBorderWhite
    };
    // What changed since the back end looked.
    enum Dirty { kDirtyColor = 1, kDirtyTexture = 2 };

    // Settings that are changed often. These mark the change; whoever writes a field below calls MarkDirty.
    const Yrn::Color& GetColor() const { return mColor; }
    void SetColor(const Yrn::Color& color); // leaves alpha
    float Alpha() const { return mColor.a; }
    void SetAlpha(float alpha);
    RndTex* DiffuseTex() const { return mDiffuseTex; }
    void SetDiffuseTex(RndTex* tex);
    void SetSpecularMap(RndTex* tex);
    void SetTexXfm(const Transform& xfm);
    void SetBlend(Blend blend);
    void SetZMode(ZMode mode);
    void SetTexWrap(TexWrap wrap);
    void SetTexGen(TexGen gen);
    void MakeWhite(); // white, without textures or light
    void MarkDirty(Dirty what) { mDirty |= what; }
    void MarkColor() { MarkDirty(kDirtyColor); }
    void MarkTexture() { MarkDirty(kDirtyTexture); }

    MatShaderOptions ShaderOptions() const { return mShaderOptions; }
    void SetShaderOptions(const MatShaderOptions& options);

    Yrn::Color mColor{1, 1, 1, 1};
    Blend mBlend = kBlendSrc;
    ZMode mZMode = kZModeNormal;
    bool mCull = true;

    // Light
    bool mPrelit = false; // the vertices' colours are the material's
    bool mUseEnviron = true;
    bool mPointLights = false, mProjLights = false;
    bool mFog = false, mFadeOut = false, mColorAdjust = false;
    bool mIntensify = false; // doubles the result

    // Alpha
    bool mAlphaCut = false;
    int mAlphaThreshold = 0; // of 255; only what is above is drawn
    bool mAlphaWrite = false;

    // Textures
    ObjPtr<RndTex> mDiffuseTex{this};
    TexGen mTexGen = kTexGenNone;
    TexWrap mTexWrap = kTexWrapRepeat;
    Transform mTexXfm;
    ObjPtr<RndTex> mNormalMap{this}, mSpecularMap{this}, mEmissiveMap{this};
    Yrn::Color mSpecularRGB{0, 0, 0, 10}; // its alpha is the power
    float mEmissiveMultiplier = 0;
    Yrn::Color mRimRGB{0, 0, 0, 4}; // its alpha is the power
    bool mRimAlwaysShow = false;

    ObjPtr<RndFur> mFur{this};
    ObjPtr<RndMat> mNextPass{this}; // drawn over it

protected:
    int mDirty = kDirtyColor | kDirtyTexture;

private:
    template <class T> void Set(T& field, const std::type_identity_t<T>& value, Dirty what);
    void CheckSettings();

    MatShaderOptions mShaderOptions;
};

// The material of that name in the directory, made when there is none; its name ends in ".mat".
RndMat* LookupOrCreateMat(const char* name, ObjectDir* dir);
// How the drawable's kind wants the material prepared.
MatShaderOptions GetDefaultMatShaderOpts(const Yrn::Object* user, RndMat* mat);
