// The records of light presets.
#include "world/LightPreset.h"
#include "world/RecordLists.h"

namespace {

constexpr int kLightPresetRevision = 18;
constexpr int kOneKeyframe = 14; // a revision in which a preset was a single look

void SkipNumbers(Record& record, int count) {
    while (count-- > 0) record.Skip<int>();
}

} // namespace

template <class Entry> void LightPreset::SyncEntryList(Record& record, Look& look, int revision) {
    SyncElements(record, look.Entries<Entry>(), revision);
}

void LightPreset::SyncKeyframe(Record& record, Keyframe& keyframe, int revision) {
    if (revision == kOneKeyframe)
        record(keyframe.mDescription);
    else
        record(keyframe.mDuration, keyframe.mFadeOut);
    SyncEntryList<SpotlightEntry>(record, keyframe, revision);
    SyncEntryList<EnvironmentEntry>(record, keyframe, revision);
    SyncEntryList<EnvLightEntry>(record, keyframe, revision);
    if (revision > 5 && revision != kOneKeyframe) record(keyframe.mDescription);
    if (revision > 9) SyncEntryList<SpotlightDrawerEntry>(record, keyframe, revision);
    if (revision > 11) SkipNumbers(record, 9);
}

template <class Entry> void LightPreset::SyncObjectList(Record& record) {
    auto& objects = ObjectsOf<Entry>();
    BinStream& stream = record.Stream();
    if (record.Saving()) {
        stream << static_cast<int>(objects.size());
        for (const auto& object : objects) stream << object;
        return;
    }
    objects.clear();
    for (int count = stream.ReadCount(4); count > 0 && !stream.Fail(); --count)
        stream >> objects.emplace_back(this);
}

void LightPreset::SyncKeyframeList(Record& record, int revision) {
    if (revision == kOneKeyframe) {
        mKeyframes.resize(1);
        return SyncKeyframe(record, mKeyframes[0], revision);
    }
    RndAnimatable::SyncRecord(record);
    SyncEach(record, mKeyframes, [&](Keyframe& keyframe) { SyncKeyframe(record, keyframe, revision); });
}

void LightPreset::SyncRecord(Record& record) {
    if (record.Loading()) Clear();
    const int revision = record.Revision(kLightPresetRevision);
    Yrn::Object::SyncRecord(record);
    SyncKeyframeList(record, revision);
    SyncObjectList<SpotlightEntry>(record);
    SyncObjectList<EnvironmentEntry>(record);
    SyncObjectList<EnvLightEntry>(record);
    if (revision < 5) {
        bool another = false;
        record(another);
        Keyframe dropped(this);
        if (another) SyncKeyframe(record, dropped, revision);
    }
    SyncChoice(record, revision);
    if (revision > 9) SyncObjectList<SpotlightDrawerEntry>(record);
    if (revision == 11) SkipNumbers(record, 8);
    if (revision > 15) record(mGroupOfLights);
    if (revision > 16) record(mPropertyFlags);
    if (record.Loading()) FinishLoad(record, revision);
}

// How it plays, and what it is chosen by.
void LightPreset::SyncChoice(Record& record, int revision) {
    const bool whole = revision != kOneKeyframe;
    if (whole) record(mLooping);
    record(mCategory);
    if (whole) record(mAdjectives);
    if (revision > 6)
        record(mTrigger);
    else
        record.Skip<String>();
    if (revision < 5) record.Skip<String>();
    if (whole) {
        record(mFadeIn);
        if (revision > 0) record(mMinExcitement);
        if (revision > 2)
            record(mMaxExcitement);
        else
            mMaxExcitement = mMinExcitement;
        if (revision > 3) record(mManual);
    }
    if (revision > 3) record(mLocked);
    if (revision > 12) record(mPlatformOnly);
}

// A look that has not an entry for each object says nothing that can be trusted.
template <class Entry> bool LightPreset::Fits(const Look& look, const LightPreset& preset) {
    return look.Entries<Entry>().size() == preset.ObjectsOf<Entry>().size();
}

// What is not there, or wants nothing from presets.
template <class Entry> void LightPreset::DropUncontrolled() {
    const auto& objects = ObjectsOf<Entry>();
    for (int i = static_cast<int>(objects.size()) - 1; i >= 0; --i)
        if (!objects[i] || !TakesPresets(*objects[i].Ptr())) Remove<Entry>(i);
}

void LightPreset::FinishLoad(Record& record, int revision) {
    bool fits = !record.Stream().Fail();
    ForKinds([&]<class Entry>() {
        for (const Keyframe& keyframe : mKeyframes) fits = fits && Fits<Entry>(keyframe, *this);
    });
    if (!fits) {
        record.Stream().SetFail();
        return Clear();
    }
    ForKinds([&]<class Entry>() {
        mState.Entries<Entry>().resize(ObjectsOf<Entry>().size());
        DropUncontrolled<Entry>();
    });
    if (revision < 18) {
        const auto& spots = ObjectsOf<SpotlightEntry>();
        for (Keyframe& keyframe : mKeyframes)
            for (size_t i = 0; i < spots.size(); ++i)
                keyframe.Entries<SpotlightEntry>()[i].mBottomRadius = spots[i]->BottomRadius();
        mPropertyFlags |= kSpotBottomRadius;
    }
    SyncNewSpotlights();
    CacheFrames();
}

void LightPreset::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndAnimatable::Copy(from, type);
    const auto* const other = dynamic_cast<const LightPreset*>(from);
    if (!other || other == this) return;
    Clear();
    mKeyframes = other->mKeyframes;
    ForKinds([&]<class Entry>() {
        for (const auto& object : other->ObjectsOf<Entry>())
            ObjectsOf<Entry>().emplace_back(this, object.Ptr());
        mState.Entries<Entry>().resize(ObjectsOf<Entry>().size());
    });
    mGroupOfLights = other->mGroupOfLights;
    mPropertyFlags = other->mPropertyFlags;
    Record::CopyFields(*other, *this, [](LightPreset& each, Record& record) {
        each.SyncChoice(record, kLightPresetRevision);
    });
    CacheFrames();
}
