#pragma once
// Drives a material by keys: colour, alpha, the place, turn and size of its texture, and which texture it is.

#include "core/Color.h"
#include "render/KeyedAnim.h"
#include "render/Mat.h"
#include "render/RefKeys.h"

class RndMatAnim : public KeyedAnim<RndMatAnim, RndMat> {
    OBJECT_CLASS(RndMatAnim, "MatAnim", RndAnimatable);

public:
    using TexKeys = RefKeys<RndTex>;

    Keys<Yrn::Color, Yrn::Color>& ColorKeys() { return KeysOwner()->mColorKeys; } // without their alpha
    Keys<float, float>& AlphaKeys() { return KeysOwner()->mAlphaKeys; }
    Keys<Vector3, Vector3>& TransKeys() { return KeysOwner()->mTransKeys; }
    Keys<Vector3, Vector3>& ScaleKeys() { return KeysOwner()->mScaleKeys; }
    Keys<Vector3, Vector3>& RotKeys() { return KeysOwner()->mRotKeys; } // Euler angles in radians
    TexKeys& GetTexKeys() { return KeysOwner()->mTexKeys; }

    void SetFrame(float frame, float blend) override;
    void SetKey(float frame) override;
    float EndFrame() override;

    static constexpr int kRevision = 7, kObjectSince = 6;
    void SyncFields(Record& record, int revision);
    void Print() override;

private:
    void MoveTexture(float frame, float blend);

    void LoadStages(BinStream& stream, int revision);
    void LoadStage(BinStream& stream, int revision);
    void LoadOldColors(Record& record, int revision);

    Keys<Yrn::Color, Yrn::Color> mColorKeys;
    Keys<float, float> mAlphaKeys;
    Keys<Vector3, Vector3> mTransKeys, mScaleKeys, mRotKeys;
    TexKeys mTexKeys{this};
};
