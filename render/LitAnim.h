#pragma once
// Drives a light's colour by keys.

#include "render/KeyedAnim.h"
#include "render/Lit.h"

class RndLightAnim : public KeyedAnim<RndLightAnim, RndLight> {
    OBJECT_CLASS(RndLightAnim, "LightAnim", RndAnimatable);

public:
    Keys<Yrn::Color, Yrn::Color>& ColorKeys() { return KeysOwner()->mColorKeys; }
    // Keys of its own, as bright as another animation's times the scale.
    void OnCopyKeys(RndLightAnim* from, float scale);

    void SetFrame(float frame, float blend) override;
    void SetKey(float frame) override;
    float EndFrame() override { return ColorKeys().LastFrame(); }

    static constexpr int kRevision = 2, kObjectSince = 2;
    void SyncFields(Record& record, int revision);
    void Print() override;

private:
    Keys<Yrn::Color, Yrn::Color> mColorKeys;
};
