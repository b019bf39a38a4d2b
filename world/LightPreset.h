#pragma once
// A look of a venue's lights: a timeline of keyframes, each with an entry for every object that the preset
// controls (world/LightPresetEntry.h). It holds a keyframe for its duration and fades into the next, or waits
// to be stepped by hand, four beats ahead.
//
// Several presets may play in one frame (world/LightPresetManager.h). The first that reaches an object
// decides those of its properties that are in the preset's mask.

#include "render/Anim.h"
#include "render/EventTrigger.h"
#include "render/TriggerGroup.h"
#include "world/LightHue.h"
#include "world/LightPresetEntry.h"

#include <array>
#include <tuple>
#include <unordered_map>

class LightPreset : public RndAnimatable {
    OBJECT_CLASS(LightPreset, "LightPreset", RndAnimatable);

public:
    static constexpr float kFramesPerBeat = 480; // of presets that are stepped by hand

    // The bits of "property_flags": what it may write.
    enum Property {
        kSpotColor = 0x1,
        kSpotIntensity = 0x2,
        kSpotFlare = 0x4,
        kSpotTarget = 0x8,
        kSpotAim = 0x10,
        kLightPlace = 0x20,
        kLightColor = 0x40,
        kLightRange = 0x80,
        kAmbientColor = 0x100,
        kFog = 0x200,
        kDrawerTotal = 0x400,
        kDrawerBase = 0x800,
        kDrawerSmoke = 0x1000,
        kSpotBottomRadius = 0x2000,
    };

    static constexpr int kNumKinds = 4;
    // Calls f.operator()<Entry>() for every kind, in the order of the records.
    template <class F> static void ForKinds(F&& f) {
        f.template operator()<SpotlightEntry>();
        f.template operator()<EnvironmentEntry>();
        f.template operator()<EnvLightEntry>();
        f.template operator()<SpotlightDrawerEntry>();
    }

    // One entry for each object of the preset, in the order of its lists.
    struct Look {
        explicit Look(Yrn::Object* preset) : mEntries(preset, preset, preset, preset) {}
        template <class Entry> ObjVector<Entry>& Entries() { return std::get<ObjVector<Entry>>(mEntries); }
        template <class Entry> const ObjVector<Entry>& Entries() const {
            return std::get<ObjVector<Entry>>(mEntries);
        }

    private:
        std::tuple<ObjVector<SpotlightEntry>, ObjVector<EnvironmentEntry>, ObjVector<EnvLightEntry>,
                   ObjVector<SpotlightDrawerEntry>>
            mEntries;
    };
    struct Keyframe : Look {
        using Look::Look;
        float End() const { return mStart + mDuration; } // of its hold

        String mDescription;
        float mDuration = 0, mFadeOut = 0; // frames
        float mStart = -1;
        std::array<std::vector<bool>, kNumKinds>
            mChanged; // which entries differ from those of the one before
    };

    // ---- Playing

    void StartAnim() override;
    void SetFrame(float frame, float blend) override;
    // The same without forgetting who else wrote in this frame. With `skipUnchanged` a look that is the same
    // as before is not written again.
    void SetFrameEx(float frame, float blend, bool skipUnchanged);
    float EndFrame() override { return mTotalLength; }
    static void ClearSetPropertiesThisFrame() { sPropertiesSetThisFrame.clear(); }

    // ---- Stepping presets by hand: in four beats, in whichever is playing then

    enum Step { kPrev = -1, kFirst = 0, kNext = 1 };
    static void QueueStep(Step step);
    static void OnNext() { QueueStep(kNext); }
    static void OnPrev() { QueueStep(kPrev); }
    static void OnFirst() { QueueStep(kFirst); }
    static void ResetEvents() { sManualEvents.clear(); }

    // ---- For whoever chooses one

    Symbol Category() const { return mCategory; }
    const std::vector<Symbol>& Adjectives() const { return mAdjectives; }
    bool SuitsExcitement(int level) const { return mMinExcitement <= level && level <= mMaxExcitement; }
    bool PlatformOk() const { return IsForThisConsole(mPlatformOnly); }
    float FadeIn() const { return mFadeIn; } // frames
    void SetHue(LightHue* hue) { mHue = hue; }

    // ---- What it is made of

    ObjVector<Keyframe>& Keyframes() { return mKeyframes; }
    Keyframe& AddKeyframe(); // with everything as it is now
    // Where a keyframe has the object's entry; -1 for one that the preset does not control.
    template <class Entry> int IndexOf(const typename Entry::Target* object) const {
        const auto& objects = ObjectsOf<Entry>();
        for (int i = 0; object && i < std::ssize(objects); ++i)
            if (objects[i].Ptr() == object) return i;
        return -1;
    }
    void SetKeyframe(Keyframe& keyframe);
    void CacheFrames();                            // after a change of the keyframes
    void SyncKeyframeTargets();                    // takes in every object that it does not control yet
    void SetSpotlight(Spotlight* spot, int parts); // as it is now, in every keyframe
    void Clear();

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    template <class Entry> using Objects = std::vector<ObjOwnerPtr<typename Entry::Target>>;
    struct ManualEvent {
        Step step;
        float beat;
    };
    // On the way from one keyframe to another, or at one alone (`previous` -1); the weight is the second's.
    struct Moment {
        int previous, current;
        float weight;
        bool operator==(const Moment&) const = default;
    };
    struct Writer;

    template <class Entry> Objects<Entry>& ObjectsOf() { return std::get<Entry::kKind>(mObjects); }
    template <class Entry> const Objects<Entry>& ObjectsOf() const {
        return std::get<Entry::kKind>(mObjects);
    }
    template <class Entry> int Add(typename Entry::Target& object, bool dark = false);
    template <class Entry> void Remove(int index);
    template <class Entry> bool ReplaceObject(Yrn::Object* from, Yrn::Object* to);
    template <class Entry> void DropUncontrolled();
    template <class Entry> static bool Fits(const Look& look, const LightPreset& preset);
    void SyncNewSpotlights();

    Moment GetKey(float frame) const;
    Moment ManualMoment(float frame);
    void AdvanceManual(Step step);
    void ApplyState(const Look& look);
    void AnimateState(const Moment& now);
    void Animate(float blend);
    void ViewKeyframe(int index);
    Keyframe* KeyframeAt(int index);

    const char* GetName(int index, int kind) const;
    template <class Entry>
    static bool SyncEntries(Keyframe& keyframe, DataNode& value, DataArray* path, int index, PropOp op);
    static bool SyncKeyframes(LightPreset& preset, DataNode& value, DataArray* path, int index, PropOp op);
    friend bool PropSync(Keyframe& keyframe, DataNode& value, DataArray* path, int index, PropOp op);

    template <class Entry> static void SyncEntryList(Record& record, Look& look, int revision);
    template <class Entry> void SyncObjectList(Record& record);
    static void SyncKeyframe(Record& record, Keyframe& keyframe, int revision);
    void SyncKeyframeList(Record& record, int revision);
    void SyncChoice(Record& record, int revision);
    void FinishLoad(Record& record, int revision);

    static std::vector<ManualEvent> sManualEvents; // the oldest first
    static std::unordered_map<const Yrn::Object*, int> sPropertiesSetThisFrame;

    ObjVector<Keyframe> mKeyframes{this};
    std::tuple<Objects<SpotlightEntry>, Objects<SpotlightDrawerEntry>, Objects<EnvironmentEntry>,
               Objects<EnvLightEntry>>
        mObjects;
    ObjPtr<RndTriggerGroup> mGroupOfLights{this}; // when set, nothing else is touched
    int mPropertyFlags = 0xFFFF;
    bool mLooping = false;
    ObjPtr<LightHue> mHue{this};
    ObjPtr<EventTrigger> mTrigger{this}; // fired when it starts
    float mFadeIn = 0;
    bool mLocked = false; // for the editor

    Symbol mCategory;
    std::vector<Symbol> mAdjectives;
    int mMinExcitement = 0, mMaxExcitement = 4;
    Platform mPlatformOnly = kPlatformNone; // none: for all

    float mTotalLength = 0;
    Look mState{this}; // what is written
    Moment mLastApplied{-1, -1, -1};

    bool mManual = false;
    float mManualStartBeat = 0;
    float mManualFadeStart = 0, mManualFadeLength = 0; // frames
    int mManualCurrent = 0, mManualPrevious = -1;
};
