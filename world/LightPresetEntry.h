#pragma once
// What a keyframe of a light preset says about one object: a spotlight, an environment, a light or a
// spotlight drawer. All four kinds work alike: an entry is taken from its object, read and written, compared,
// and blended towards another one. The preset writes it back into the object (world/LightPreset.h).

#include "char/CharBones.h"
#include "render/Env.h"
#include "world/SpotlightDrawer.h"

struct SpotlightEntry {
    using Target = Spotlight;
    static constexpr int kKind = 0; // as scripts number them
    static constexpr const char *kObject = "spotlight", *kEntries = "spotlight_entries";
    enum Parts { kColoring = 1, kTargeting = 2, kEverything = ~0 };

    explicit SpotlightEntry(Yrn::Object* preset) : mTarget(preset) {}
    void Capture(Spotlight& spot, int parts = kEverything);
    void Animate(const SpotlightEntry& to, float part, Spotlight& spot);
    bool operator==(const SpotlightEntry& other) const;
    void SyncRecord(Record& record, int revision);

    void SetColor(const Yrn::Color& color);
    float Intensity() const { return mIntensity / 255.0f; }
    void SetIntensity(float intensity) { mIntensity = Truncate(255 * intensity); }
    // Towards its target, or as the spotlight was turned. All zero when it says nothing.
    Yrn::Quat CalculateDirection(Spotlight& spot) const;

    int mColor = 0;     // packed
    int mIntensity = 0; // of 255, and more
    bool mFlareEnabled = true;
    bool mTargetValid = true;
    ObjPtr<RndTransformable> mTarget;
    Symbol mSubpart;
    ByteQuat mRotation; // zero when the direction comes from the target
    float mBottomRadius = 0;
};

struct EnvironmentEntry {
    using Target = RndEnviron;
    static constexpr int kKind = 2;
    static constexpr const char *kObject = "environment", *kEntries = "environment_entries";

    explicit EnvironmentEntry(Yrn::Object*) {}
    void Capture(RndEnviron& environ);
    void Animate(const EnvironmentEntry& to, float part, RndEnviron& environ);
    bool operator==(const EnvironmentEntry& other) const;
    void SyncRecord(Record& record, int revision);
    // Towards the other's fog, or out of sight where it has none.
    void AnimateFog(const EnvironmentEntry& to, float part);

    Yrn::Color mAmbientColor;
    bool mFogEnable = false;
    float mFogStart = 0, mFogEnd = 0;
    Yrn::Color mFogColor;
};

struct EnvLightEntry {
    using Target = RndLight;
    static constexpr int kKind = 3;
    static constexpr const char *kObject = "light", *kEntries = "light_entries";

    explicit EnvLightEntry(Yrn::Object*) {}
    void Capture(RndLight& light);
    void Animate(const EnvLightEntry& to, float part, RndLight& light);
    bool operator==(const EnvLightEntry& other) const;
    void SyncRecord(Record& record, int revision);

    Yrn::Quat mRotation{0, 0, 0, 1}; // in the world, as the position
    Vector3 mPosition;
    Yrn::Color mColor;
    float mRange = 0;
    RndLight::Type mType = RndLight::kPoint; // only to be seen: nothing changes a light's type
};

struct SpotlightDrawerEntry {
    using Target = SpotlightDrawer;
    static constexpr int kKind = 1;
    static constexpr const char *kObject = "spotlight_drawer", *kEntries = "spotlight_drawer_entries";

    explicit SpotlightDrawerEntry(Yrn::Object*) {}
    void Capture(SpotlightDrawer& drawer);
    void Animate(const SpotlightDrawerEntry& to, float part, SpotlightDrawer& drawer);
    bool operator==(const SpotlightDrawerEntry& other) const = default;
    void SyncRecord(Record& record, int revision);

    float mTotal = 0, mBaseIntensity = 0, mSmokeIntensity = 0;
};

// Whether presets may change the object at all.
inline bool TakesPresets(const Spotlight& spot) { return spot.AnimatesColor() || spot.AnimatesPosition(); }
inline bool TakesPresets(const RndEnviron& environ) { return environ.mAnimateFromPreset; }
inline bool TakesPresets(const RndLight& light) {
    return light.mAnimateColorFromPreset || light.mAnimatePositionFromPreset;
}
inline bool TakesPresets(const SpotlightDrawer&) { return true; }

bool PropSync(SpotlightEntry& entry, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(EnvironmentEntry& entry, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(EnvLightEntry& entry, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(SpotlightDrawerEntry& entry, DataNode& value, DataArray* path, int index, PropOp op);
