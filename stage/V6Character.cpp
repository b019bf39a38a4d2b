#include "stage/V6Character.h"

#include "char/CharClipGroup.h"
#include "char/CharDriver.h"
#include "char/CharServoBone.h"
#include "char/CharUtl.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Rot.h"
#include "core/Task.h"
#include "render/Overlay.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr std::pair<int, const char*> kFlagNames[] = {
    {0x1000, "IR"},  {0x2000, "I"}, {0x4000, "IM"}, {0x8000, "PM"},  {0x10000, "P"},
    {0x20000, "PE"}, {0x100, "S"},  {0x200, "NS"},  {0x40000, "PH"},
};

int BlendOf(int mode) { return mode & CharClip::kBlendMask; }

} // namespace

// ---- Script face

const Messages<V6Character> V6Character::kMessages = {
    {"get_play_flags", &V6Character::GetPlayFlags},
    {"override_group",
     [](V6Character& self, Args args) {
         const int mode = args.Bool(2) ? CharClip::kBlendNow : CharClip::kNoBlend;
         self.OverrideGroup(args.Str(0), args.Bool(1), mode, args.Float(3), args.Int(4), args.Sym(5));
     }},
    {"clear_group", &V6Character::ClearGroup},
    {"set_play",
     [](V6Character& self, Args args) {
         const int flags = (self.mPlayFlags & ~kStates) | args.Int(0);
         self.SetState(String(self.mGroupName).c_str(), flags, CharClip::kBlendAtFirstNode, false, false);
     }},
    {"set_leanin",
     [](V6Character& self, Args args) {
         const int flags = (self.mPlayFlags & ~kLean) | (args.Bool(0) ? kLeanIn : kNoLeanIn);
         self.SetState(String(self.mGroupName).c_str(), flags, CharClip::kBlendAtFirstNode, false, false);
     }},
    {"set_singing", &V6Character::SetSinging},
    {"start_load",
     [](V6Character& self, Args args) {
         if (self.mOutfitLoader) self.mOutfitLoader->StartLoad(args.Bool(0));
     }},
    {"is_loading", &V6Character::IsLoading},
    {"flag_string", [](V6Character&, Args args) { return FlagString(args.Int(0)); }},
    {"set_dreamscape_outfit", &V6Character::SetDreamscapeOutfit},
    {"get_outfitloader", [](V6Character& self) { return self.mOutfitLoader.Ptr(); }},
    {"step_in", [](V6Character& self) { self.mStepTarget = true; }},
    {"step_out", [](V6Character& self) { self.mStepTarget = false; }},
    {"inst0", [](V6Character& self) { self.SelectInstrument(0); }},
    {"inst1", [](V6Character& self) { self.SelectInstrument(1); }},
    {"inst2", [](V6Character& self) { self.SelectInstrument(2); }},
    {"inst3", [](V6Character& self) { self.SelectInstrument(3); }},
    {"inst_mic", [](V6Character& self) { self.SelectInstrument(-1); }},
    {"hide_on", [](V6Character& self) { self.mHide = true; }},
    {"hide_off", [](V6Character& self) { self.mHide = false; }},
    {"cam_teleport", &V6Character::OnCamTeleport},
    {"loaded_instrument",
     [](V6Character& self, Args args) { self.OnLoadedInstrument(args.Obj<Character>(0)); }},
    {"get_face_clip_options",
     [](V6Character& self, Args args) {
         const CharLipSyncDriver* const driver = self.GetLipSyncDriver();
         return driver ? driver->OnGetFaceClipOptions(args.Message(), false) : DataNode(0);
     }},
    {"find_interest_objects",
     [](V6Character& self, Args args) { self.FindInterestObjects(args.Obj<ObjectDir>(0)); }},
};

const Properties<V6Character> V6Character::kProperties = {
    {"tempo", &V6Character::mTempo},
    {"era", &V6Character::mEra},
    {"song", &V6Character::mSong},
    {"venue", &V6Character::mVenue},
    {"force_vertical", &V6Character::mForceVertical},
    {"hide_instrument", &V6Character::mHideInstrument, &V6Character::HideInstrumentSync},
    {"instrument_index", [](V6Character& self) { return self.mInstrumentIndex; },
     [](V6Character& self, const DataNode& value) { self.SelectInstrument(value.Int()); }},
    {"group_name", &V6Character::mGroupName},
    {"song_group", &V6Character::mSongGroup},
    {"waypoint", &V6Character::mWaypoint},
    {"mic_ik", &V6Character::mMicIK},
    {"head_lookat_weight", &V6Character::GetHeadLookAtWeight, &V6Character::SetHeadLookatWeight},
    {"cloning_lead_vox", &V6Character::mCloningLeadVox},
    {"face_clip", [](V6Character& self) { return self.GetFaceOverrideClip(0, 0); },
     [](V6Character& self, const DataNode& value) { self.SetFaceOverrideClip(0, 0, value.Sym(), false); }},
    {"face_clip_b", [](V6Character& self) { return self.GetFaceOverrideClip(0, 1); },
     [](V6Character& self, const DataNode& value) { self.SetFaceOverrideClip(0, 1, value.Sym(), false); }},
    {"face_weight",
     [](V6Character& self) {
         const CharLipSyncDriver* const driver = self.GetLipSyncDriver();
         return driver ? driver->GetOverrideClipWeight(CharLipSyncDriver::kOverrideFace) : 1.0f;
     },
     [](V6Character& self, const DataNode& value) {
         if (CharLipSyncDriver* const driver = self.GetLipSyncDriver())
             driver->SetOverrideClipWeight(CharLipSyncDriver::kOverrideFace, value.Float());
     }},
    {"face_clip_balance",
     [](V6Character& self) {
         const CharLipSyncDriver* const driver = self.GetLipSyncDriver();
         return driver ? driver->GetOverrideClipBalance(CharLipSyncDriver::kOverrideFace) : 1.0f;
     },
     [](V6Character& self, const DataNode& value) {
         if (CharLipSyncDriver* const driver = self.GetLipSyncDriver())
             driver->SetOverrideClipBalance(CharLipSyncDriver::kOverrideFace, value.Float());
     }},
};

String V6Character::FlagString(int flags) { return CharUtlFlagString(kFlagNames, flags); }

V6Character::V6Character()
    : mAddDriver(this), mMainDriver(this), mHeadLookAt(this), mNeckLookAt(this), mEyes(this),
      mOutfitLoader(this), mHistoricalOutfit(this), mDreamscapeOutfit(this), mBench(this) {
    for (int i = 0; i < kMaxInstruments; ++i) mInstruments.push_back();
    RndOverlay::Find("char_status", true);
}

// ---- What it finds in itself

void V6Character::AddedObject(Yrn::Object* object) {
    Character::AddedObject(object);
    const auto take = [=]<class T>(ObjPtr<T>& place, const char* name) {
        if (std::strcmp(object->Name(), name) == 0)
            if (auto* const found = dynamic_cast<T*>(object)) place = found;
    };
    take(mAddDriver, "main_add.drv");
    take(mHeadLookAt, "head.lookat");
    take(mNeckLookAt, "neck.lookat");
    take(mOutfitLoader, "OutfitLoader.outfit");
    take(mHistoricalOutfit, "hist");
    take(mDreamscapeOutfit, "dream");
    take(mBench, "bench.grp");
    take(mEyes, "CharEyes.eyes");
}

void V6Character::RemovingObject(Yrn::Object* object) {
    Character::RemovingObject(object);
    const auto drop = [=](auto& place) {
        if (place.Object() == object) place = nullptr;
    };
    drop(mAddDriver);
    drop(mMainDriver);
    drop(mOutfitLoader);
}

// ---- Around a song, and each frame

void V6Character::Enter() {
    if (GetPollState() == kCharEntered) return;
    mForceVertical = true;
    mRestartPending = mStepsDisabled = false;
    mStepClip = nullptr;
    mSteppedIn = mStepTarget = true;
    mHideInstrument = mHide = false;
    mPlayFlags = 0;
    mStand = true;
    mGroupName = mSongGroup = "";
    SetFrozen(false);
    Character::Enter();
    SetDreamscapeOutfit(false);
    mInstrumentIndex = -1;
    SelectInstrument(0);
    SetState(GetDefaultGroup(), mPlayFlags, CharClip::kNoBlend, false, false); // until it is directed
    SetSinging(0);
    SetHeadLookatWeight(0);
    SetCloningLeadVox(false);
    if (CharLipSyncDriver* const lips = GetLipSyncDriver()) lips->SetProceduralBlinkEnabled(true);
}

void V6Character::Exit() {
    if (GetPollState() != kCharExited) Character::Exit();
    mGroupName = mSongGroup = "";
}

void V6Character::AimHead() {
    CharInterest* const interest = mEyes ? mEyes->GetCurrentInterest() : nullptr;
    if (!interest) return;
    for (CharLookAt* const part : {mHeadLookAt.Ptr(), mNeckLookAt.Ptr()})
        if (part && part->Target()) part->Target()->SetWorldXfm(interest->WorldXfm());
}

void V6Character::Poll() {
    AimHead();
    if (!Frozen()) {
        if (mStepClip && (!Driver() || !Driver()->FindClip(mStepClip))) mStepClip = nullptr;
        if (!mStepClip && mStepTarget != mSteppedIn) TakeStep();
        if (mForceVertical) MakeVertical(DirtyLocalXfm().m);
        if (mMainDriver) {
            const CharClip* const clip = mMainDriver->FirstPlayingClip();
            if (clip && (clip->GetPlayFlags() & CharClip::kLoopMask) == CharClip::kLoopHold)
                mRestartPending = true;
            if (mMainDriver->Starved()) PlayMainClip(CharClip::kBlendAtLastNode, false);
        }
        PollFigure();
    }
    UpdateOverlay();
    CalcBoundingSphere();
}

// A hidden one goes on moving.
void V6Character::PollFigure() {
    const bool showing = Showing();
    SetShowing(true);
    const bool teleported = Teleported();
    Character::Poll();
    if (mOutfit) {
        if (teleported) mOutfit->SetTeleported();
        mOutfit->Poll();
    }
    if (mInstrument) mInstrument->Poll();
    SetShowing(showing);
}

// ---- What it plays

CharClipDriver* V6Character::SetState(const char* group, int flags, int mode, bool restart, bool hold) {
    const bool changed = mGroupName != group;
    if (changed) mGroupName = group;
    restart = restart || changed;
    mPlayFlags = flags;
    const auto names = [this](const char* part) { return std::strstr(mGroupName.c_str(), part); };
    if (mBench) mBench->SetShowing(names("_sit") && names("keys_"));

    const bool adds = mAddDriver && mAddDriver->GetClips() && mGroupName != "sit" && mPlayFlags & kPlaying;
    CharDriver* const former = mMainDriver;
    mMainDriver = adds ? mAddDriver.Ptr() : Driver();
    if (!restart && mMainDriver) {
        const CharClip* const clip = mMainDriver->FirstClip();
        restart = mMainDriver != former || !clip || (clip->Flags() & mPlayFlags) != mPlayFlags;
    }
    if (mStepClip) {
        if (!Driver() || !Driver()->FindClip(mStepClip)) {
            mStepClip = nullptr;
        } else if (changed) {
            return CancelStep();
        } else if (mStepClip == Driver()->FirstPlayingClip()) {
            restart = true;
            mode = CharClip::kBlendAtLastNode;
        } else {
            return nullptr;
        }
    }
    return restart ? PlayMainClip(mode, hold) : nullptr;
}

CharClipDriver* V6Character::PlayMainClip(int mode, bool hold) {
    CharClipSet* const clips = mMainDriver && !mGroupName.empty() ? mMainDriver->GetClips() : nullptr;
    auto* const group = clips ? clips->TryFind<CharClipGroup>(mGroupName.c_str()) : nullptr;
    if (!group) return nullptr;
    int flags = mPlayFlags;
    if (mGroupName == "realtime_idle") flags = (flags & ~kStates) | kRealtimeIdle;
    if (std::strncmp(mGroupName.c_str(), "song_dlc", 8) == 0) flags &= ~(kStates | kLean);

    constexpr int kStays = 1; // the group's clips are long: one that plays may go on
    CharClip* clip = nullptr;
    if (!mAddDriver && BlendOf(mode) != CharClip::kNoBlend && !hold && group->Flags() & kStays) {
        CharClip* const playing = mMainDriver->FirstPlayingClip();
        if (playing && group->HasClip(playing)) {
            clip = playing;
            mode = (mode & ~CharClip::kBlendMask) | CharClip::kBlendAtLastNode;
        }
    }
    if (!clip) clip = group->GetClip(flags);
    if (!clip) return nullptr;

    const bool cuts = BlendOf(mode) == CharClip::kNoBlend;
    if (mAddDriver) {
        CharDriver* const other = mMainDriver == mAddDriver ? Driver() : mAddDriver.Ptr();
        if (other) other->Play(DataNode("still"), cuts ? CharClip::kNoBlend : CharClip::kBlendNow);
    }
    CharClipDriver* const entry = mMainDriver ? mMainDriver->Play(clip, mode) : nullptr;
    if (cuts) SetTeleported();
    return entry;
}

void V6Character::OverrideGroup(const char* group, bool force, int mode, float offset, int units,
                                Symbol event) {
    if (!*group) {
        force = false;
        group = mSongGroup.empty() ? GetDefaultGroup() : mSongGroup.c_str();
    }
    const bool restart = std::exchange(mRestartPending, false) || force;
    CharClipDriver* const entry =
        SetState(String(group).c_str(), mPlayFlags, mode, restart || offset != 0, true);
    if (!entry) return;
    SetFrozen(false);
    if (offset == 0) return;
    const CharClip& clip = *entry->mClip;
    entry->mBeat = clip.StartBeat();
    for (const CharClip::FrameEvent& at : clip.Events())
        if (!event.Null() && at.event == event) entry->mBeat = at.frame;
    entry->mBeat += units == kTaskBeats ? offset : offset * clip.BeatsPerSec();
}

void V6Character::ClearGroup() {
    SetState("", mPlayFlags, CharClip::kBlendNow, false, false);
    mGroupName = "";
    if (Driver()) Driver()->Clear();
    if (mAddDriver) mAddDriver->Clear();
}

const char* V6Character::GetDefaultGroup() const {
    const std::string instrument = mInstrument ? FileGetBase(mInstrument->PathName()) : "";
    if (instrument.starts_with("piano")) return mStand ? "keys_stand" : "keys_sit";
    if (instrument.starts_with("sitar")) return mStand ? "sitar_stand" : "sitar_sit";
    return mStand ? "stand" : "sit";
}

// ---- Steps

void V6Character::SetStep(bool in) {
    constexpr float kStepBack = 42;
    mSteppedIn = in;
    if (!mWaypoint) return;
    Transform place = mBody;
    if (!in) place.v = mBody.v + mBody.m.y * -kStepBack;
    mWaypoint->SetLocalXfm(place);
}

void V6Character::TakeStep() {
    SetStep(mStepTarget);
    CharClipSet* const clips = Driver() && !mStepsDisabled ? Driver()->GetClips() : nullptr;
    auto* const group =
        clips ? clips->TryFind<CharClipGroup>(mSteppedIn ? "step_in2" : "step_out2") : nullptr;
    CharClip* const clip = group ? group->GetClip() : nullptr;
    if (!clip) return;
    mStepClip = clip;
    Driver()->Play(clip, CharClip::kBlendNow);
    CharServoBone* const servo = BoneServo();
    if (servo && mStepClip) servo->RegulateOverride(mStepClip, mStepClip->EndBeat(), mWaypoint, "");
}

CharClipDriver* V6Character::CancelStep() {
    mStepClip = nullptr;
    if (CharServoBone* const servo = BoneServo()) servo->RegulateOverride(nullptr, 0, nullptr, "");
    return SetState(String(mGroupName).c_str(), mPlayFlags, CharClip::kNoBlend, true, false);
}

void V6Character::OnCamTeleport(bool on) {
    mStepsDisabled = !on;
    Teleport(on ? mWaypoint.Ptr() : nullptr);
    if (mStepClip) CancelStep();
}

void V6Character::Teleport(Waypoint* waypoint) {
    if (waypoint && mWaypoint && waypoint != mWaypoint) {
        mBody = waypoint->WorldXfm();
        mWaypoint->Copy(waypoint, kCopyFull);
        waypoint = mWaypoint;
    }
    Character::Teleport(waypoint);
    for (Character* const outfit : {mHistoricalOutfit.Ptr(), mDreamscapeOutfit.Ptr()})
        if (outfit) outfit->SetTeleported();
}

// ---- Face and looks

void V6Character::SetCloningLeadVox(bool cloning) {
    mCloningLeadVox = cloning;
    HandleType(Message(cloning ? "play_song" : "play_backup_vox"));
}

void V6Character::SetSinging(float weight) {
    if (mMicIK) mMicIK->SetWeight(weight);
}

void V6Character::SetHeadLookatWeight(float weight) {
    if (!mHeadLookAt) return;
    mHeadLookAt->SetWeight(weight);
    if (mNeckLookAt) mNeckLookAt->SetWeight(0.5f * weight);
}

void V6Character::SetFaceOverrideClip(int slot, int pair, Symbol name, bool additive) {
    CharLipSyncDriver* const driver = GetLipSyncDriver();
    if (!driver) return;
    const auto where = static_cast<CharLipSyncDriver::OverrideClipSlot>(slot);
    const auto which = static_cast<CharLipSyncDriver::OverrideClipPair>(pair);
    if (name.Null()) return driver->SetOverrideClip(where, which, nullptr);
    CharClip* const clip = driver->FindOverrideClip(name);
    if (!clip) return;
    driver->SetOverrideClip(where, which, clip);
    driver->SetApplyOverrideAdditively(where, which, additive);
}

Symbol V6Character::GetFaceOverrideClip(int slot, int pair) {
    const CharLipSyncDriver* const driver = GetLipSyncDriver();
    const CharClip* const clip =
        driver ? driver->GetOverrideClip(static_cast<CharLipSyncDriver::OverrideClipSlot>(slot),
                                         static_cast<CharLipSyncDriver::OverrideClipPair>(pair))
               : nullptr;
    return clip ? Symbol(clip->Name()) : Symbol();
}

bool V6Character::ValidateInterest(CharInterest* interest, ObjectDir* dir) {
    constexpr int kCamera = 0x1, kNotOneself = 0x200;
    if (!interest) return false;
    if (!dir) return true;
    const int flags = interest->CategoryFlags();
    if ((dir == this || interest->Dir() == this) && flags & kNotOneself) return false;
    const DataNode* const cameras = flags & kCamera ? dir->TryProperty("lookat_cameras") : nullptr;
    return !cameras || cameras->Int() != 0;
}

bool V6Character::SetFocusInterest(CharInterest* interest, int priority) {
    return mEyes ? mEyes->SetFocusInterest(interest, priority)
                 : Character::SetFocusInterest(interest, priority);
}

void V6Character::SetInterestFilterFlags(int flags) {
    mEyes ? mEyes->SetInterestFilterFlags(flags) : Character::SetInterestFilterFlags(flags);
}

void V6Character::ClearInterestFilterFlags() {
    mEyes ? mEyes->ClearInterestFilterFlags() : Character::ClearInterestFilterFlags();
}

// ---- For those who make clips

void V6Character::UpdateOverlay() {
    RndOverlay* const overlay = RndOverlay::Find("char_status", false);
    if (!overlay || !overlay->Showing()) return;
    const auto text = [](int flags) { return FlagString(flags & (kStates | kLeanIn)); };
    const auto phase = [](const CharClipDriver& entry) {
        const float beat = TheTaskMgr.Beat();
        return std::string(BeatAlignString(entry.mPlayFlags)) +
               MakeString(" %.2f %.2f", beat - std::floor(beat), entry.mBeat - std::floor(entry.mBeat));
    };
    *overlay << Name() << ": " << mGroupName.c_str() << " " << text(mPlayFlags).c_str();
    const CharClipDriver* const body = Driver() ? Driver()->FirstPlaying() : nullptr;
    const CharClipDriver* const added = mAddDriver ? mAddDriver->FirstPlaying() : nullptr;
    if (body && added) {
        *overlay << " " << body->mClip->Name() << "/" << added->mClip->Name() << " "
                 << text(added->mClip->Flags()).c_str() << "  " << phase(*added).c_str();
    } else if (body) {
        *overlay << " " << body->mClip->Name() << " " << text(body->mClip->Flags()).c_str() << " "
                 << phase(*body).c_str();
    }
    *overlay << "\n";
}

// ---- Records and copies. Names of its own things count only in its own file.

void V6Character::Save(BinStream& stream) {
    stream << kRevision;
    Character::Save(stream);
    Record record(stream, Record::kSave);
    SyncFields(record, kRevision);
}

// With room for the outfits that will come.
void V6Character::PreLoad(BinStream& stream) {
    int revision;
    stream >> revision;
    Character::PreLoad(stream);
    PushRev(revision & 0xFFFF);
    Reserve(2 * (HashUsed() + 20), StringUsed() + 440);
}

void V6Character::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    Character::PostLoad(stream);
    Record record(stream, Record::kLoad);
    SyncFields(record, revision);
}

void V6Character::SyncFields(Record& record, int revision) {
    if (revision < 2) {
        bool frozen = false;
        record(frozen);
        SetFrozen(frozen);
    }
    if (revision < 5) record.Skip<int>();
    record(mPlayFlags);
    if (revision > 2) record(mTempo, mEra);
    if (revision > 3) record(mSong, mVenue);
    if (revision > 5) record(mInstrumentIndex);
    if (record.Saving() || record.Copying()) return record(mWaypoint, mMicIK);
    const auto own = [&]<class T>(ObjPtr<T>& place) {
        String name;
        record(name);
        if (TopLevel()) place = name.empty() ? nullptr : TryFind<T>(name.c_str());
    };
    if (revision > 6) {
        own(mWaypoint);
    } else if (TopLevel()) {
        mWaypoint = Yrn::Object::New<Waypoint>();
        mWaypoint->SetName("body.way", this);
    }
    if (revision > 7) own(mMicIK);
}
