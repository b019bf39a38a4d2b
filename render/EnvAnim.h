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

    static constexpr int kRevision = 4, kObjectSince = 4;
    void SyncFields(Record& record, int revision);
    void Print() override;

private:
    bool PartialCopyFollows() const override { return false; }

    Keys<Yrn::Color, Yrn::Color> mFogColorKeys;
    Keys<Vector2, Vector2> mFogRangeKeys;
    Keys<Yrn::Color, Yrn::Color> mAmbientColorKeys;
};
