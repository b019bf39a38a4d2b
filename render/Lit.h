#pragma once
// A light: a point, a direction, or a cone that may project a texture. It shines along its y axis.

#include "core/Color.h"
#include "core/ObjPtrList.h"
#include "render/Draw.h"
#include "render/Tex.h"
#include "render/Trans.h"

class RndLight : public virtual RndHighlightable, public RndTransformable {
    OBJECT_CLASS(RndLight, "Light", RndTransformable);

public:
    enum Type : int { kPoint = 0, kDirectional = 1, kFakeSpot = 2, kProjected = 3 };

    RndLight();

    Type GetType() const { return mType; }
    virtual void SetLightType(Type type) { mType = type; }
    static const char* TypeToStr(Type type);

    // The colour is that of its colour owner; its strength is the largest channel where that exceeds 1.
    const Yrn::Color& GetColor() const { return mColorOwner->mColor; }
    virtual void SetColor(const Yrn::Color& color) { mColorOwner->mColor = color; }
    float Intensity() const;
    RndLight* ColorOwner() const { return mColorOwner; }
    void SetColorOwner(RndLight* owner) { mColorOwner = owner ? owner : this; }

    float Range() const { return mRange; }
    virtual void SetRange(float range) { mRange = range; }
    // The cone's discs: at the light and at its range.
    float TopRadius() const { return mTopRadius; }
    float BotRadius() const { return mBotRadius; }
    void SetTopRadius(float radius) { mTopRadius = radius; }
    void SetBotRadius(float radius) { mBotRadius = radius; }

    RndTex* Texture() const { return mTexture; }
    void SetTexture(RndTex* tex) { mTexture = tex; }
    const Transform& TextureXfm() const { return mTextureXfm; }
    bool OnlyProjection() const { return mOnlyProjection; } // lights nothing but its texture's picture

    bool Showing() const { return mShowing && mOn; }
    void SetShowing(bool showing) { mShowing = showing; }
    bool IsOn() const { return mOn; }
    void SetOn(bool on) { mOn = on; } // for the run of the game: nothing stores it
    void SetShadowCasters(const ObjPtrList<RndDrawable>* casters);
    const ObjPtrList<RndDrawable>& ShadowCasters() const { return mShadowCasters; }

    // What lighting presets may change.
    bool mAnimateColorFromPreset = true, mAnimatePositionFromPreset = true;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    void SyncFields(Record& record); // files and copies

    Type mType = kPoint;
    Yrn::Color mColor{1, 1, 1};
    ObjOwnerPtr<RndLight> mColorOwner{this}; // itself unless set
    float mRange = 1000;
    float mTopRadius = 0, mBotRadius = 30;
    ObjPtr<RndTex> mTexture{this};
    Transform mTextureXfm;
    bool mOnlyProjection = false;
    bool mShowing = true, mOn = true;
    ObjPtrList<RndDrawable> mShadowCasters{this};
};
