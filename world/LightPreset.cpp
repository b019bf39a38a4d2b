#include "world/LightPreset.h"

#include "core/Msg.h"
#include "core/Task.h"

#include <algorithm>
#include <cmath>

std::vector<LightPreset::ManualEvent> LightPreset::sManualEvents;
std::unordered_map<const Yrn::Object*, int> LightPreset::sPropertiesSetThisFrame;

// ---- Script face

const Messages<LightPreset> LightPreset::kMessages = {
    {"set_keyframe",
     [](LightPreset& preset, Args args) {
         Keyframe* const keyframe = preset.KeyframeAt(args.Int(0));
         if (preset.mHue || !keyframe) return; // the colours on show are not its own
         preset.SyncKeyframeTargets();
         preset.SetKeyframe(*keyframe);
         preset.ViewKeyframe(args.Int(0));
     }},
    {"view_keyframe", &LightPreset::ViewKeyframe},
    {"next", [](LightPreset&) { OnNext(); }},
    {"prev", [](LightPreset&) { OnPrev(); }},
    {"first", [](LightPreset&) { OnFirst(); }},
    {"reset_events", [](LightPreset&) { ResetEvents(); }},
};

const Properties<LightPreset> LightPreset::kProperties = {
    {"keyframes", SyncKeyframes},
    {"group_of_lights", &LightPreset::mGroupOfLights},
    {"property_flags", &LightPreset::mPropertyFlags},
    {"looping", &LightPreset::mLooping, &LightPreset::CacheFrames},
    {"category", &LightPreset::mCategory},
    {"adjectives", &LightPreset::mAdjectives},
    {"trigger", &LightPreset::mTrigger},
    {"fade_in", &LightPreset::mFadeIn},
    {"min_excitement", &LightPreset::mMinExcitement},
    {"max_excitement", &LightPreset::mMaxExcitement},
    {"manual", &LightPreset::mManual},
    {"locked", &LightPreset::mLocked},
    {"platform_only", &LightPreset::mPlatformOnly},
    {"hue", &LightPreset::mHue},
};

bool LightPreset::SyncKeyframes(LightPreset& preset, DataNode& value, DataArray* path, int index, PropOp op) {
    const auto make = [&] {
        Keyframe keyframe(&preset);
        preset.SetKeyframe(keyframe);
        return keyframe;
    };
    const bool found = SyncSequence(preset.mKeyframes, value, path, index, op, make);
    if (op & kPropWrites) preset.CacheFrames();
    return found;
}

// An entry also knows its object's name. There are as many entries as objects, whatever a script inserts.
template <class Entry>
bool LightPreset::SyncEntries(Keyframe& keyframe, DataNode& value, DataArray* path, int index, PropOp op) {
    ObjVector<Entry>& entries = keyframe.Entries<Entry>();
    auto& preset = dynamic_cast<LightPreset&>(*entries.Owner());
    if (path->Size() == index + 2 && path->Sym(index + 1) == Entry::kObject) {
        if (op == kPropGet) value = preset.GetName(path->Int(index), Entry::kKind);
        return true;
    }
    const bool found = PropSync(entries, value, path, index, op);
    entries.resize(preset.ObjectsOf<Entry>().size());
    return found;
}

bool PropSync(LightPreset::Keyframe& keyframe, DataNode& value, DataArray* path, int index, PropOp op) {
    using Keyframe = LightPreset::Keyframe;
    static const Properties<Keyframe> sProperties = {
        {"description", &Keyframe::mDescription},
        {"duration", &Keyframe::mDuration},
        {"fade_out", &Keyframe::mFadeOut},
        {SpotlightEntry::kEntries, LightPreset::SyncEntries<SpotlightEntry>},
        {EnvironmentEntry::kEntries, LightPreset::SyncEntries<EnvironmentEntry>},
        {EnvLightEntry::kEntries, LightPreset::SyncEntries<EnvLightEntry>},
        {SpotlightDrawerEntry::kEntries, LightPreset::SyncEntries<SpotlightDrawerEntry>},
    };
    return sProperties.Sync(keyframe, value, path, index, op);
}

const char* LightPreset::GetName(int index, int kind) const {
    const char* name = "<invalid preset object>";
    ForKinds([&]<class Entry>() {
        if (Entry::kKind != kind) return;
        const auto& objects = ObjectsOf<Entry>();
        name = index < 0 || index >= std::ssize(objects) ? "<obj index out of bounds>"
               : !objects[index]                         ? "<obj not found>"
                                                         : objects[index]->Name();
    });
    return name;
}

// ---- Its timeline

LightPreset::Keyframe* LightPreset::KeyframeAt(int index) {
    return index >= 0 && index < std::ssize(mKeyframes) ? &mKeyframes[index] : nullptr;
}

void LightPreset::CacheFrames() {
    mTotalLength = 0;
    for (Keyframe& keyframe : mKeyframes) {
        keyframe.mStart = mTotalLength;
        mTotalLength += keyframe.mDuration + keyframe.mFadeOut;
    }
    for (size_t k = 0; k < mKeyframes.size(); ++k) {
        Keyframe& keyframe = mKeyframes[k];
        const Keyframe* const before = k > 0 ? &mKeyframes[k - 1] : mLooping ? &mKeyframes.back() : nullptr;
        ForKinds([&]<class Entry>() {
            const auto& entries = keyframe.Entries<Entry>();
            std::vector<bool>& changed = keyframe.mChanged[Entry::kKind];
            changed.assign(entries.size(), false);
            for (size_t i = 0; before && i < entries.size(); ++i)
                changed[i] = !(entries[i] == before->Entries<Entry>()[i]);
        });
    }
    mLastApplied = {-1, -1, -1};
}

LightPreset::Moment LightPreset::GetKey(float frame) const {
    const int last = static_cast<int>(mKeyframes.size()) - 1;
    const auto alone = [](int only) { return Moment{-1, only, 1}; };
    const auto leave = [&](int from, int to) {
        const Keyframe& key = mKeyframes[from];
        return frame > key.End() ? Moment{from, to, (frame - key.End()) / key.mFadeOut} : alone(from);
    };
    if (!(frame > 0) || !(mTotalLength > 0)) return alone(0); // also for what is no number
    if (mLooping) frame = std::fmod(frame, mTotalLength);
    if (frame >= mKeyframes[last].mStart)
        return mLooping && mKeyframes[last].mFadeOut > 0 ? leave(last, 0) : alone(last);

    const auto next = std::upper_bound(mKeyframes.begin(), mKeyframes.end(), frame,
                                       [](float at, const Keyframe& key) { return at < key.mStart; });
    const int after = std::max<int>(static_cast<int>(next - mKeyframes.begin()), 1);
    return leave(after - 1, std::min(after, last));
}

// ---- Stepping by hand

void LightPreset::QueueStep(Step step) {
    constexpr float kBeatsAhead = 4;
    sManualEvents.push_back({step, TheTaskMgr.Beat() + kBeatsAhead});
}

void LightPreset::AdvanceManual(Step step) {
    if (step == kFirst && mManualCurrent == 0) return;
    const int count = static_cast<int>(mKeyframes.size()), to = step == kFirst ? 0 : mManualCurrent + step;
    mManualFadeStart = GetFrame();
    mManualPrevious = mManualCurrent;
    mManualCurrent = mLooping ? (to + count) % count : Clamp(0, count - 1, to);
}

// A step begins so early that the keyframe has faded out on its beat.
LightPreset::Moment LightPreset::ManualMoment(float frame) {
    const int last = static_cast<int>(mKeyframes.size()) - 1;
    mManualCurrent = std::min(mManualCurrent, last);
    mManualPrevious = std::min(mManualPrevious, last);
    std::erase_if(sManualEvents, [&](const ManualEvent& event) { return event.beat <= mManualStartBeat; });
    const float beat = TheTaskMgr.Beat();
    if (!sManualEvents.empty() &&
        sManualEvents.front().beat - mKeyframes[mManualCurrent].mFadeOut / kFramesPerBeat <= beat) {
        const ManualEvent event = sManualEvents.front();
        sManualEvents.erase(sManualEvents.begin());
        AdvanceManual(event.step);
        mManualFadeLength = std::max((event.beat - beat) * kFramesPerBeat, 0.0f);
    }
    if (mManualPrevious == -1) return {-1, mManualCurrent, 1};
    const float part = (frame - mManualFadeStart) / mManualFadeLength;
    return {mManualPrevious, mManualCurrent, part < 1 ? std::max(part, 0.0f) : 1};
}

// ---- Playing

void LightPreset::StartAnim() {
    mManualCurrent = 0;
    mManualPrevious = -1;
    mManualFadeStart = mManualFadeLength = 0;
    mManualStartBeat = TheTaskMgr.Beat();
    mLastApplied = {-1, -1, -1};
    static const Message sMessage("start_anim");
    const ObjPtr<LightPreset> self(nullptr, this);
    Offer(sMessage);
    if (self && mTrigger) mTrigger->Trigger();
}

void LightPreset::SetFrame(float frame, float blend) {
    ClearSetPropertiesThisFrame();
    SetFrameEx(frame, blend, false);
}

void LightPreset::SetFrameEx(float frame, float blend, bool skipUnchanged) {
    RndAnimatable::SetFrame(frame, blend);
    if (mKeyframes.empty()) return;
    const Moment now = mManual ? ManualMoment(frame) : GetKey(frame);
    const bool unchanged = now == mLastApplied;
    if (!unchanged) {
        ApplyState(mKeyframes[now.current]);
        if (now.previous >= 0) AnimateState(now);
        mLastApplied = now;
    }
    if (!unchanged || !skipUnchanged) Animate(blend);
    static const Message sMessage("on_set_frame");
    Offer(sMessage);
}

void LightPreset::ViewKeyframe(int index) {
    const Keyframe* const keyframe = KeyframeAt(index);
    if (!keyframe) return;
    ClearSetPropertiesThisFrame();
    ApplyState(*keyframe);
    mLastApplied = {-1, -1, -1};
    Animate(1);
}

void LightPreset::ApplyState(const Look& look) { mState = look; }

// Only what is different in the two has to be blended.
void LightPreset::AnimateState(const Moment& now) {
    const float part = 1 - now.weight;
    if (part < std::numeric_limits<float>::epsilon()) return;
    ForKinds([&]<class Entry>() {
        auto& entries = mState.Entries<Entry>();
        const std::vector<bool>& changed = mKeyframes[now.current].mChanged[Entry::kKind];
        const auto& objects = ObjectsOf<Entry>();
        for (size_t i = 0; i < entries.size() && i < changed.size(); ++i)
            if (changed[i] && objects[i])
                entries[i].Animate(mKeyframes[now.previous].Entries<Entry>()[i], part, *objects[i].Ptr());
    });
}

// ---- The objects that it controls. Every keyframe has an entry for each, in the same order.

// `dark` leaves a spotlight off in the looks that were made without it.
template <class Entry> int LightPreset::Add(typename Entry::Target& object, bool dark) {
    Entry entry(this);
    entry.Capture(object);
    if constexpr (std::is_same_v<Entry, SpotlightEntry>) {
        if (dark) entry.mColor = entry.mIntensity = 0;
    }
    ObjectsOf<Entry>().emplace_back(this, &object);
    for (Keyframe& keyframe : mKeyframes) keyframe.Entries<Entry>().push_back(entry);
    mState.Entries<Entry>().push_back(entry);
    return static_cast<int>(ObjectsOf<Entry>().size()) - 1;
}

template <class Entry> void LightPreset::Remove(int index) {
    const auto drop = [&](auto& items) { items.erase(items.begin() + index); };
    for (Keyframe& keyframe : mKeyframes) {
        drop(keyframe.Entries<Entry>());
        std::vector<bool>& changed = keyframe.mChanged[Entry::kKind];
        if (index < std::ssize(changed)) drop(changed);
    }
    drop(mState.Entries<Entry>());
    drop(ObjectsOf<Entry>());
}

template <class Entry> bool LightPreset::ReplaceObject(Yrn::Object* from, Yrn::Object* to) {
    auto& objects = ObjectsOf<Entry>();
    const auto slot =
        std::find_if(objects.begin(), objects.end(), [&](const auto& one) { return one.Object() == from; });
    if (slot == objects.end()) return false;
    if (to)
        *slot = dynamic_cast<typename Entry::Target*>(to);
    else
        Remove<Entry>(static_cast<int>(slot - objects.begin()));
    return true;
}

// Called once for every slot that holds the object.
void LightPreset::Replace(Yrn::Object* from, Yrn::Object* to) {
    bool found = false;
    ForKinds([&]<class Entry>() { found = found || ReplaceObject<Entry>(from, to); });
}

void LightPreset::SetSpotlight(Spotlight* spot, int parts) {
    int index = IndexOf<SpotlightEntry>(spot);
    if (index < 0) index = Add<SpotlightEntry>(*spot);
    for (Keyframe& keyframe : mKeyframes) keyframe.Entries<SpotlightEntry>()[index].Capture(*spot, parts);
    CacheFrames();
}

void LightPreset::SyncNewSpotlights() {
    for (ObjDirItr<Spotlight> spot(Dir(), true); spot; ++spot)
        if (IndexOf<SpotlightEntry>(spot) < 0) Add<SpotlightEntry>(*spot, true);
}

void LightPreset::SyncKeyframeTargets() {
    const auto take = [&]<class Entry>(typename Entry::Target* object) {
        if (IndexOf<Entry>(object) < 0) Add<Entry>(*object);
    };
    for (ObjDirItr<Spotlight> spot(Dir(), true); spot; ++spot) take.operator()<SpotlightEntry>(spot);
    for (ObjDirItr<RndEnviron> environ(Dir(), true); environ; ++environ) {
        take.operator()<EnvironmentEntry>(environ);
        for (RndLight* const light : environ->Lights())
            if (light) take.operator()<EnvLightEntry>(light);
    }
    for (ObjDirItr<SpotlightDrawer> drawer(Dir(), true); drawer; ++drawer)
        take.operator()<SpotlightDrawerEntry>(drawer);
}

void LightPreset::SetKeyframe(Keyframe& keyframe) {
    ForKinds([&]<class Entry>() {
        const auto& objects = ObjectsOf<Entry>();
        auto& entries = keyframe.Entries<Entry>();
        entries.resize(objects.size());
        for (size_t i = 0; i < objects.size(); ++i)
            if (objects[i]) entries[i].Capture(*objects[i].Ptr());
    });
}

LightPreset::Keyframe& LightPreset::AddKeyframe() {
    mKeyframes.push_back();
    SetKeyframe(mKeyframes.back());
    return mKeyframes.back();
}

void LightPreset::Clear() {
    mKeyframes.clear();
    ForKinds([&]<class Entry>() {
        ObjectsOf<Entry>().clear();
        mState.Entries<Entry>().clear();
    });
    mTotalLength = 0;
    mLastApplied = {-1, -1, -1};
}

// ---- Into the objects

// Writes entries into their objects, as far as nobody did in this frame.
struct LightPreset::Writer {
    const LightPreset& preset;
    const float blend;
    int free = 0; // the properties of the object that it may write

    Yrn::Color TranslateColor(const Yrn::Color& color) const {
        return preset.mHue ? preset.mHue->TranslateColor(color) : color;
    }
    Yrn::Color Blended(const Yrn::Color& now, const Yrn::Color& wanted) const {
        Yrn::Color color;
        Interp(now, TranslateColor(wanted), blend, color);
        return color;
    }

    void Write(Spotlight& spot, const SpotlightEntry& entry) const {
        if (spot.AnimatesColor()) {
            if (free & kSpotColor)
                spot.SetColorIntensity(Blended(spot.GetColor(), Yrn::Color(entry.mColor)),
                                       spot.GetIntensity());
            if (free & kSpotIntensity)
                spot.SetColorIntensity(spot.GetColor(),
                                       Interp(spot.GetIntensity(), entry.Intensity(), blend));
            if ((free & kSpotFlare) && blend == 1) spot.SetFlareEnabled(entry.mFlareEnabled);
            if (preset.mPropertyFlags & kSpotBottomRadius)
                spot.SetBottomRadius(Interp(spot.BottomRadius(), entry.mBottomRadius, blend));
        }
        if (!spot.AnimatesPosition()) return;
        if (free & kSpotAim) Aim(spot, entry);
        if ((free & kSpotTarget) && blend == 1) spot.SetTarget(entry.mTarget, entry.mSubpart);
        spot.UsePendingRotation();
    }
    void Aim(Spotlight& spot, const SpotlightEntry& entry) const {
        Yrn::Quat wanted(0, 0, 0, 1), aim = spot.PendingRotation();
        if (!entry.mTargetValid)
            spot.LoseTarget();
        else if (entry.mRotation != ByteQuat())
            wanted = entry.mRotation.ToQuat();
        else
            wanted = entry.CalculateDirection(spot);
        if (wanted == Yrn::Quat()) return; // it says nothing
        Interp(aim, wanted, blend, aim);
        spot.SetPendingRotation(aim);
    }

    void Write(RndLight& light, const EnvLightEntry& entry) const {
        if (light.mAnimateColorFromPreset) {
            if (free & kLightColor) light.SetColor(Blended(light.GetColor(), entry.mColor));
            if (free & kLightRange) light.SetRange(Interp(light.Range(), entry.mRange, blend));
        }
        if (!light.mAnimatePositionFromPreset || !(free & kLightPlace)) return;
        Transform place = light.WorldXfm();
        Yrn::Matrix3 rotation;
        MakeRotMatrix(entry.mRotation, rotation);
        Interp(place.v, entry.mPosition, blend, place.v);
        Interp(place.m, rotation, blend, place.m);
        light.SetWorldXfm(place);
    }

    void Write(RndEnviron& environ, const EnvironmentEntry& entry) const {
        if (free & kAmbientColor) {
            const Yrn::Color color = Blended(environ.AmbientColor(), entry.mAmbientColor);
            environ.AmbientColor().Set(color.r, color.g, color.b);
        }
        if (!(free & kFog)) return;
        EnvironmentEntry now(nullptr), wanted(entry);
        now.Capture(environ);
        wanted.mFogColor = TranslateColor(entry.mFogColor);
        now.AnimateFog(wanted, blend);
        environ.SetFogEnable(now.mFogEnable);
        environ.FogStart() = now.mFogStart;
        environ.FogEnd() = now.mFogEnd;
        environ.FogColor() = now.mFogColor;
    }

    void Write(SpotlightDrawer& drawer, const SpotlightDrawerEntry& entry) const {
        SpotlightDrawer::SpotDrawParams& params = drawer.Params();
        const auto set = [&](Property property, float& value, float wanted) {
            if (free & property) value = Interp(value, wanted, blend);
        };
        set(kDrawerBase, params.mBaseIntensity, entry.mBaseIntensity);
        set(kDrawerSmoke, params.mSmokeIntensity, entry.mSmokeIntensity);
        set(kDrawerTotal, params.mTotal, entry.mTotal);
    }
};

void LightPreset::Animate(float blend) {
    if (blend < std::numeric_limits<float>::epsilon()) return;
    Writer writer{*this, blend};
    ForKinds([&]<class Entry>() {
        const auto& objects = ObjectsOf<Entry>();
        const auto& entries = mState.Entries<Entry>();
        for (size_t i = 0; i < objects.size(); ++i) {
            typename Entry::Target* const object = objects[i];
            if (!object || !TakesPresets(*object)) continue;
            const auto* const group = mGroupOfLights ? &mGroupOfLights->Triggers() : nullptr;
            if (group && group->find(object) == group->end()) continue;
            int& written = sPropertiesSetThisFrame[object];
            writer.free = mPropertyFlags & ~written;
            writer.Write(*object, entries[i]);
            written |= mPropertyFlags;
        }
    });
}
