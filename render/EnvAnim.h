#pragma once
// Drives an environment's ambient colour, fog colour and fog range by keys.

#include "render/Env.h"
#include "render/KeyedAnim.h"

class RndEnvAnim : public KeyedAnim<RndEnvAnim, RndEnviron> {
    OBJECT_CLASS(RndEnvAnim, "EnvAnim", RndAnimatable);

public:
    Keys<Yrn::Color, Yrn::Color>& AmbientColorKeys() { return KeysOwner()->mAmbientColorKeys; }
    Keys<Yrn::Color, Yrn::Color>& FogColorKeys() { return KeysOwner()->mFogColorKeys; }
    Keys<Vector2, Vector2>& FogRangeKeys() { return KeysOwner()->mFogRangeKeys; } // start and end

    void SetFrame(float frame, float blend) override;
    void SetKey(float frame) override;
    float EndFrame() override; // of the colours

    void SyncRecord(Record& record) override;
    void Print() override;

private:
    void CopyKeys(const RndEnvAnim& from) override;
    bool PartialCopyFollows() const override { return false; }

    Keys<Yrn::Color, Yrn::Color> mFogColorKeys;
    Keys<Vector2, Vector2> mFogRangeKeys;
    Keys<Yrn::Color, Yrn::Color> mAmbientColorKeys;
};
