#include "char/CharLipSyncDriver.h"

#include "char/CharFaceServo.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "core/Task.h"

#include <cstring>

namespace {

constexpr float kNothing = 1.1920929e-07f; // a weight that no longer shows
constexpr char kAdd[] = "ADD_", kBlend[] = "BLEND_";

std::set<Symbol> NamesOf(const DataArray* names) {
    std::set<Symbol> all;
    if (!names) return all;
    for (const DataNode& name : *names) all.insert(name.ForceSym());
    return all;
}

// A pose has one frame; a longer clip cycles in song time.
float BeatOf(const CharClip& clip) {
    if (clip.EndBeat() <= clip.StartBeat()) return clip.StartBeat();
    const float beats = TheTaskMgr.Seconds(TaskMgr::kSet) * clip.BeatsPerSec();
    return clip.StartBeat() + std::fmod(beats, clip.LengthBeats());
}

} // namespace

const Messages<CharLipSyncDriver> CharLipSyncDriver::kMessages = {
    {"set_brow_visemes", &CharLipSyncDriver::SetBrowDeWeightVisemes},
    {"set_lid_visemes", &CharLipSyncDriver::SetLidDeWeightVisemes},
};

const Properties<CharLipSyncDriver> CharLipSyncDriver::kProperties = {
    {"bones", &CharLipSyncDriver::mBones},
    {"clips", &CharLipSyncDriver::GetClips, &CharLipSyncDriver::SetClips},
    {"lipsync", &CharLipSyncDriver::LipSync, &CharLipSyncDriver::SetLipSync},
    {"song_owner", &CharLipSyncDriver::mSongOwner},
    {"loop", &CharLipSyncDriver::mLoop},
    {"song_offset", &CharLipSyncDriver::mSongOffset},
    {"test_clip", &CharLipSyncDriver::mTestClip},
    {"test_weight", &CharLipSyncDriver::mTestWeight},
    {"override_options", &CharLipSyncDriver::mOverrideOptions},
};

// ---- What it plays

void CharLipSyncDriver::SetLipSync(CharLipSync* track) {
    if (track == mLipSync) return;
    mLipSync = track;
    mLoop = false;
    mSongOffset = 0;
    Sync();
}

void CharLipSyncDriver::SetClips(CharClipSet* clips) {
    if (clips == mClips) return;
    mClips = clips;
    Sync();
}

void CharLipSyncDriver::Sync() {
    mBlinkClip = mClips ? mClips->TryFind<CharClip>("Blink") : nullptr;
    mPlayBack.Set(mClips ? mLipSync.Ptr() : nullptr, mClips);
    mPlayBack.Reset();
}

void CharLipSyncDriver::Enter() {
    RndPollable::Enter();
    for (OverrideSlot& slot : mOverrideSlots) slot.weight = 0;
    if (mLipSync) Sync();
}

void CharLipSyncDriver::PollDeps(std::list<Yrn::Object*>& /*changedBy*/, std::list<Yrn::Object*>& change) {
    change.push_back(mBones);
}

// ---- Expressions

CharLipSyncDriver::OverrideSlot* CharLipSyncDriver::Slot(OverrideClipSlot slot) {
    return slot >= 0 && slot < kNumOverrideSlots ? &mOverrideSlots[slot] : nullptr;
}

CharLipSyncDriver::Override* CharLipSyncDriver::FindOverride(OverrideClipSlot slot, OverrideClipPair pair) {
    OverrideSlot* const found = Slot(slot);
    return found && pair >= 0 && pair < kNumOverrideClips ? &found->clips[pair] : nullptr;
}

bool CharLipSyncDriver::OverrideSlot::HidesVisemes() const {
    for (const int pair : {kOverrideClipA, kOverrideClipB})
        if (Share(pair) > 0 && !clips[pair].additive) return weight > 0;
    return false;
}

void CharLipSyncDriver::SetOverrideClip(OverrideClipSlot slot, OverrideClipPair pair, CharClip* clip) {
    if (Override* const found = FindOverride(slot, pair)) found->clip = clip;
}
CharClip* CharLipSyncDriver::GetOverrideClip(OverrideClipSlot slot, OverrideClipPair pair) const {
    const Override* const found = FindOverride(slot, pair);
    return found ? found->clip.Ptr() : nullptr;
}
void CharLipSyncDriver::SetOverrideClipWeight(OverrideClipSlot slot, float weight) {
    if (OverrideSlot* const found = Slot(slot)) found->weight = weight;
}
float CharLipSyncDriver::GetOverrideClipWeight(OverrideClipSlot slot) const {
    const OverrideSlot* const found = Slot(slot);
    return found ? found->weight : 1;
}
void CharLipSyncDriver::SetOverrideClipBalance(OverrideClipSlot slot, float balance) {
    if (OverrideSlot* const found = Slot(slot)) found->balance = balance;
}
float CharLipSyncDriver::GetOverrideClipBalance(OverrideClipSlot slot) const {
    const OverrideSlot* const found = Slot(slot);
    return found ? found->balance : 1;
}
void CharLipSyncDriver::SetApplyOverrideAdditively(OverrideClipSlot slot, OverrideClipPair pair,
                                                   bool additive) {
    if (Override* const found = FindOverride(slot, pair)) found->additive = additive;
}
bool CharLipSyncDriver::GetApplyOverrideAdditively(OverrideClipSlot slot, OverrideClipPair pair) const {
    const Override* const found = FindOverride(slot, pair);
    return found && found->additive;
}

CharClip* CharLipSyncDriver::FindOverrideClip(Symbol name) const {
    CharClipSet* const options = GetOverrideOptions();
    return options ? options->TryFind<CharClip>(name.Str()) : nullptr;
}

void CharLipSyncDriver::ParseOverrideClipString(Symbol option, String& clipName, bool& additive) {
    const char* text = option.Str();
    additive = std::strncmp(text, kAdd, std::strlen(kAdd)) == 0;
    if (additive)
        text += std::strlen(kAdd);
    else if (std::strncmp(text, kBlend, std::strlen(kBlend)) == 0)
        text += std::strlen(kBlend);
    clipName = text;
}

DataNode CharLipSyncDriver::OnGetFaceClipOptions(DataArray* /*message*/, bool withPrefixes) const {
    const DataArrayPtr options{DataNode(Symbol())};
    for (ObjDirItr<CharClip> clip(GetOverrideOptions(), false); clip; ++clip) {
        if (withPrefixes) {
            options->Append(Symbol(MakeString("%s%s", kBlend, clip->Name())));
            options->Append(Symbol(MakeString("%s%s", kAdd, clip->Name())));
        } else {
            options->Append(Symbol(clip->Name()));
        }
    }
    return DataNode(options, kDataArray);
}

// ---- Blinks

CharFaceServo* CharLipSyncDriver::Servo() const { return dynamic_cast<CharFaceServo*>(mBones.Ptr()); }

void CharLipSyncDriver::SetProceduralBlinkEnabled(bool enabled) {
    if (CharFaceServo* const servo = Servo()) servo->SetProceduralBlinkEnabled(enabled);
}

bool CharLipSyncDriver::ProceduralBlinkEnabled() const {
    const CharFaceServo* const servo = Servo();
    return !servo || servo->ProceduralBlinkEnabled();
}

void CharLipSyncDriver::SetBrowDeWeightVisemes(DataArray* names) { mBrowDeWeightVisemes = NamesOf(names); }
void CharLipSyncDriver::SetLidDeWeightVisemes(DataArray* names) { mLidDeWeightVisemes = NamesOf(names); }

// ---- Each frame

void CharLipSyncDriver::Poll() {
    if (!mClips || !mBones || !mLipSync) return;
    for (OverrideSlot& slot : mOverrideSlots) {
        slot.weight = Clamp(0, 1, slot.weight);
        slot.balance = Clamp(0, 1, slot.balance);
    }
    const OverrideSlot& face = mOverrideSlots[kOverrideFace];
    const float lipWeight = Weight() * (face.HidesVisemes() ? 1 - face.weight : 1);
    if (mPlayBack.Track()) {
        PlayVisemes(lipWeight);
        PlayOverrides();
    }
    if (mSongOwner) FollowOwner(lipWeight);
    if (face.weight < kNothing)
        if (CharFaceServo* const servo = Servo()) servo->ApplyProceduralWeights();
}

float CharLipSyncDriver::TrackTime(const CharLipSyncDriver& owner) const {
    constexpr float kShortOfTheEnd = 0.001f;
    const float time = TheTaskMgr.Seconds(TaskMgr::kSet) + owner.mSongOffset;
    return mLoop ? Mod(time, owner.mPlayBack.Track()->Duration() - kShortOfTheEnd) : time;
}

float CharLipSyncDriver::Damped(Symbol viseme, float weight) const {
    float damped = weight;
    if (mBrowDeWeightVisemes.contains(viseme))
        damped *= 1 - mOverrideSlots[kOverrideBrow].weight;
    else if (mLidDeWeightVisemes.contains(viseme))
        damped *= 1 - mOverrideSlots[kOverrideLid].weight;
    else
        return weight;
    return std::fabs(damped) < kNothing ? 0 : damped;
}

// The track's own blinks show whoever sings.
void CharLipSyncDriver::PlayVisemes(float lipWeight) {
    mPlayBack.Poll(TrackTime(*this));
    for (const CharLipSync::PlayBack::Weight& viseme : mPlayBack.Weights()) {
        if (!viseme.clip || viseme.weight == 0) continue;
        const float share = viseme.clip == mBlinkClip ? 1 : mSongOwner ? 0 : lipWeight;
        Apply(viseme.clip, Damped(viseme.clip->Name(), viseme.weight * share));
    }
}

void CharLipSyncDriver::PlayOverrides() {
    for (const OverrideSlot& slot : mOverrideSlots)
        for (const int pair : {kOverrideClipA, kOverrideClipB})
            if (slot.Share(pair) * slot.weight > 0)
                Apply(slot.clips[pair].clip, slot.Share(pair) * slot.weight);
}

void CharLipSyncDriver::FollowOwner(float lipWeight) {
    CharLipSync::PlayBack& track = mSongOwner->mPlayBack;
    if (!track.Track()) return;
    track.Poll(TrackTime(*mSongOwner));
    for (const CharLipSync::PlayBack::Weight& viseme : track.Weights()) {
        if (!viseme.clip || viseme.clip == mSongOwner->mBlinkClip) continue;
        Apply(mClips->TryFind<CharClip>(viseme.clip->Name()), lipWeight * viseme.weight);
    }
}

void CharLipSyncDriver::Apply(CharClip* clip, float weight) {
    if (clip && weight != 0) mBones->ScaleAdd(clip, weight, BeatOf(*clip), 0);
}

// ---- Records and copies

void CharLipSyncDriver::SyncFields(Record& record, int revision) {
    record(mBones, mClips);
    if (revision < 1) {
        String file, track;
        record(file, track);
        TheDebug.Notify(MakeString("%s old version, won't load %s\n", PathName(this), file));
        mLipSync = nullptr;
    } else {
        record(mLipSync);
    }
    if (revision > 1) {
        if (record.Saving() || record.Copying())
            record(mTestClip);
        else
            mTestClip.Load(record.Stream(), true, mClips);
        record(mTestWeight);
    }
    if (revision < 8)
        LoadOldOverride(record.Stream(), revision);
    else
        record(mOverrideOptions);
    if (record.Copying()) {
        record(mSongOwner, mSongOffset, mLoop);
        for (OverrideSlot& slot : mOverrideSlots) record.CopyWhole(slot);
        record.CopyWhole(mBrowDeWeightVisemes);
        record.CopyWhole(mLidDeWeightVisemes);
    }
    if (record.Loading()) Sync();
}

// The face's expression was part of the record once.
void CharLipSyncDriver::LoadOldOverride(BinStream& stream, int revision) {
    OverrideSlot& face = mOverrideSlots[kOverrideFace];
    Override &a = face.clips[kOverrideClipA], &b = face.clips[kOverrideClipB];
    if (revision > 2) {
        a.clip.Load(stream, true, mClips);
        if (revision > 6) b.clip.Load(stream, true, mClips);
        if (revision < 5) stream.Skip(4);
        stream >> mOverrideOptions;
    }
    if (revision > 3) stream >> a.additive;
    if (revision > 6) stream >> b.additive;
    if (revision > 5) stream >> face.weight;
    if (revision > 6) stream >> face.balance;
}
