#pragma once
// Drives what a particle system gives its next particles by keys: colours, how many, speed, life and size.

#include "render/KeyedAnim.h"
#include "render/Part.h"

class RndParticleSysAnim : public KeyedAnim<RndParticleSysAnim, RndParticleSys> {
    OBJECT_CLASS(RndParticleSysAnim, "ParticleSysAnim", RndAnimatable);

public:
    // The low ends of the colours' ranges; the high ends move along.
    Keys<Yrn::Color, Yrn::Color>& StartColorKeys() { return KeysOwner()->mStartColorKeys; }
    Keys<Yrn::Color, Yrn::Color>& EndColorKeys() { return KeysOwner()->mEndColorKeys; }
    // Whole ranges
    Keys<Vector2, Vector2>& EmitRateKeys() { return KeysOwner()->mEmitRateKeys; }
    Keys<Vector2, Vector2>& SpeedKeys() { return KeysOwner()->mSpeedKeys; }
    Keys<Vector2, Vector2>& LifeKeys() { return KeysOwner()->mLifeKeys; }
    Keys<Vector2, Vector2>& StartSizeKeys() { return KeysOwner()->mStartSizeKeys; }

    void SetFrame(float frame, float blend) override;
    void SetKey(float frame) override;
    float EndFrame() override;

    static constexpr int kRevision = 3, kObjectSince = 3;
    void SyncFields(Record& record, int revision);
    void Print() override;

private:
    void SetEmitRates(const std::vector<Key<float>>& rates, float ratio);

    Keys<Yrn::Color, Yrn::Color> mStartColorKeys, mEndColorKeys;
    Keys<Vector2, Vector2> mEmitRateKeys, mSpeedKeys, mLifeKeys, mStartSizeKeys;
};
