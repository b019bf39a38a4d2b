#pragma once
// Stickers on a piece of an outfit: a directory that draws them one over the other, for a patch renderer to
// make a texture of. In files and messages each takes 85 bits, so that its numbers are kept as small as they
// are sent.

#include "char/Stickers.h"

class IntPacker;

class PatchLayer : public Yrn::Object {
    OBJECT_MIXIN(PatchLayer, "PatchLayer");

public:
    void SetPosition(const Vector3& position); // x and z
    void SetRotation(float degrees);
    void SetScaleX(float scale) { mScaleX = PackScale(scale); } // -5 to 5
    void SetScaleY(float scale) { mScaleY = PackScale(scale); }
    void SetDeformFrame(float frame); // 0 to 50
    void SetSticker(Symbol category, int sticker, int color);
    float Rotation() const;
    float ScaleX() const { return UnpackScale(mScaleX); }
    float ScaleY() const { return UnpackScale(mScaleY); }
    float DeformFrame() const;

    Symbol StickerCategory() const { return mStickerCategory; }
    const Sticker* FindSticker() const { return StickerLibrary::Get().Find(mStickerCategory, mStickerIdx); }
    void Reset(); // everything but the sticker
    void ClearSticker();
    void FlipX() { Flip(360); }
    void FlipY() { Flip(540); }

    void Draw() const;
    void SavePacked(IntPacker& packer) const;
    void LoadPacked(IntPacker& packer, int revision);
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    static int PackScale(float scale);
    static float UnpackScale(int scale);
    void Flip(float turn);
    void SetCategory(Symbol category);
    bool SetDefaultColor();

    Symbol mStickerCategory; // empty for none
    int mStickerIdx = 0;
    int mColorIdx = 0;
    float mSelectFxEnd = 0; // of the pulse that shows which one is edited, in the interface's seconds
    int mPosX = 0, mPosY = 0;
    int mRotation = 0;                  // 0 to 511
    int mScaleX = 9829, mScaleY = 9829; // 0 to 16383
    int mDeformFrame = 0;               // 0 to 1023
};

class PatchDir : public RndDir {
    OBJECT_MIXIN(PatchDir, "RndDir", RndDir);

public:
    explicit PatchDir(int numLayers = 0) { SetNumLayers(numLayers); }

    // ((category sticker color x y z rotation scale_x scale_y deform_frame) ...)
    void LoadArray(const DataArray* layers);
    std::list<PatchLayer>& Layers() { return mLayers; }
    bool HasLayers() const; // with a sticker each
    void Clear();

    void DrawShowing() override;
    RndCam* CamOverride() override;

    void Save(BinStream& stream) override;
    void Load(BinStream& stream) override;
    void PreLoad(BinStream& stream) override { Load(stream); }
    void PostLoad(BinStream&) override {}
    void SaveRemote(BinStream& stream) const;
    void LoadRemote(BinStream& stream, int revision);
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void SetNumLayers(int count);
    void LoadOldLayers(BinStream& stream);
    void MoveEmptyLast();

    std::list<PatchLayer> mLayers;
};
