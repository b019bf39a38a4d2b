#include "char/CompositeCharacter.h"

#include "char/CharDeform.h"
#include "char/CharDriver.h"
#include "char/CharServoBone.h"
#include "core/MakeString.h"
#include "core/Msg.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr int kCompositeCharacterRevision = 20;

} // namespace

const Messages<CompositeCharacter> CompositeCharacter::kMessages = {
    {"get_play_flags", &CompositeCharacter::GetPlayFlags},
    {"valid_instrument", &CompositeCharacter::ValidInstrument},
    {"hit", [](CompositeCharacter& self) { self.mHit = true; }},
    {"pass", [](CompositeCharacter& self) { self.mHit = false; }},
    {"miss", [](CompositeCharacter& self) { self.mHit = false; }},
    {"change_group", &CompositeCharacter::OnChangeGroup},
    {"change_face_group", &CompositeCharacter::ChangeFaceGroup},
    {"clear_group", &CompositeCharacter::ClearGroup},
    {"set_play",
     [](CompositeCharacter& self, Args args) {
         self.SetState(String(self.mState).c_str(), args.Int(0) | (self.mPlayFlags & ~kStates),
                       CharClip::kBlendNow, false);
     }},
    {"set_skin_color", [](CompositeCharacter& self, Args args) { self.SetSkinColor(args.Int(0), true); }},
    {"write_character", &CompositeCharacter::WriteConfig},
    {"list_prefabs", &CompositeCharacter::ListPrefabs},
    {"load_prefab", &CompositeCharacter::LoadPrefab},
    {"load_prefab_array", &CompositeCharacter::LoadPrefabArray},
    {"deform_frame", [](CompositeCharacter& self,
                        Args args) { return CharDeform::Frame(args.Int(0), self.mWeight, self.mHeight); }},
    {"group_override", [](CompositeCharacter& self, Args args) { self.mGroupOverride = args.Str(0); }},
    {"set_force_patch", &CompositeCharacter::SetForcePatch},
    {"make_patches_dirty", &CompositeCharacter::MakePatchesDirty},
    {"sync_waypoint", &CompositeCharacter::SyncWaypoint},
    {"set_abs_regulate", &CompositeCharacter::SetAbsRegulate},
    {"clear_ram", &CompositeCharacter::ClearRam},
    {"load_clips", &CompositeCharacter::LoadClips},
    {"clips_loading", &CompositeCharacter::ClipsLoading},
    {"sync_clip_loader", &CompositeCharacter::SyncClipLoader},
    {"get_dircut_file", &CompositeCharacter::DircutFile},
    {"add_dircut", &CompositeCharacter::AddDircut},
    {"clear_dircuts", &CompositeCharacter::ClearDircuts},
    {"flag_string", [](CompositeCharacter&, Args args) { return FlagString(args.Int(0)); }},
    {"set_h2h_location", &CompositeCharacter::SetH2hLocation},
    {"set_h2h_mode", &CompositeCharacter::SetH2h},
    {"set_guitar_flags", &CompositeCharacter::SetGuitarFlags},
    {"deform", &CompositeCharacter::Deform},
};

const Properties<CompositeCharacter> CompositeCharacter::kProperties = {
    {"attitude", [](CompositeCharacter& self) { return self.mPlayFlags & kAttitudes; },
     [](CompositeCharacter& self, const DataNode& attitude) { self.SetAttitude(attitude.Int()); }},
    {"tempo", [](CompositeCharacter& self) { return self.mPlayFlags & kTempos; },
     [](CompositeCharacter& self, const DataNode& tempo) { self.SetTempo(tempo.Int()); }},
    {"gender", &CompositeCharacter::mGender},
    {"clip_mode", &CompositeCharacter::mClipMode},
    {"skin_color_index", [](CompositeCharacter& self) { return self.mSkinColor; },
     [](CompositeCharacter& self, const DataNode& index) { self.SetSkinColor(index.Int(), true); }},
    {"skin_color_palette", &CompositeCharacter::mSkinPalette},
    {"skin_tattoo_palette", &CompositeCharacter::mTattooPalette},
    {"eye_color_index", [](CompositeCharacter& self) { return self.mEyeColor; },
     [](CompositeCharacter& self, const DataNode& index) { self.SetEyeColor(index.Int()); }},
    {"eye_color_palette", &CompositeCharacter::mEyePalette},
    {"eyebrow_color_index", [](CompositeCharacter& self) { return self.mEyebrowColor; },
     [](CompositeCharacter& self, const DataNode& index) { self.SetEyebrowColor(index.Int()); }},
    {"force_vertical", &CompositeCharacter::mForceVertical},
    {"prefab_name", &CompositeCharacter::mPrefabName},
    {"force_poll", &CompositeCharacter::mForcePoll},
    {"skin_shader", &CompositeCharacter::mSkinShader},
    {"weight", &CompositeCharacter::Weight, &CompositeCharacter::SetWeight},
    {"height", &CompositeCharacter::Height, &CompositeCharacter::SetHeight},
};

CompositeCharacter::CompositeCharacter() : mFaceDriver(this), mAddDriver(this), mPlayingDriver(this) {
    mWaypoint.SetRadius(6, 0);
    mWaypoint.SetAngleRadius(0.2617994f);
    SetAbsRegulate(true);
}

// ---- What it is made of

void CompositeCharacter::AddedObject(Yrn::Object* object) {
    Character::AddedObject(object);
    const auto isNamed = [=](const char* name) { return std::strcmp(object->Name(), name) == 0; };
    if (auto* const driver = dynamic_cast<CharDriver*>(object)) {
        if (isNamed("expression.drv")) mFaceDriver = driver;
        if (isNamed("main_add.drv")) mAddDriver = driver;
    } else if (isNamed("OutfitLoader.outfit")) {
        mOutfits = dynamic_cast<OutfitLoader*>(object);
    }
}

void CompositeCharacter::RemovingObject(Yrn::Object* object) {
    Character::RemovingObject(object);
    if (mFaceDriver.Object() == object) mFaceDriver = nullptr;
    if (mAddDriver.Object() == object) mAddDriver = nullptr;
    if (mOutfits.Object() == object) mOutfits = nullptr;
}

// Runs whenever pieces have come or gone.
void CompositeCharacter::SyncObjects() {
    mSkinMats.clear();
    mSkinRenderers.clear();
    for (ObjDirItr<RndMat> mat(this, true); mat; ++mat)
        if (std::strstr(mat->Name(), "skin.mat")) mSkinMats.emplace_back(this, mat);
    for (ObjDirItr<RndTexRenderer> renderer(this, true); renderer; ++renderer)
        if (std::strstr(renderer->Name(), "skin")) mSkinRenderers.emplace_back(this, renderer);
    SetMakeup();
    HandleType(Message("change_char_config"));
    Deform();
    SetSkinColor(mSkinColor, true);
    SetEyeColor(mEyeColor);
    SetEyebrowColor(mEyebrowColor);
    FixSocks();
    const bool complete = !mOutfits || !mOutfits->IsLoading();
    if (mPrefab && mPrefabPending && complete) {
        mPrefabPending = false;
        mPrefab->ConfigureChar(*this);
    }
    Character::SyncObjects();
}

// ---- Each frame

void CompositeCharacter::Enter() {
    mForceVertical = true;
    mMainClipEnds = mForcePoll = false;
    mPlayFlags &= 0x1FC80FFF; // states, instruments and places in a duel are given anew
    mHit = true;
    mState = mGroupOverride = mFaceGroup = "";
    SetState("", mPlayFlags, CharClip::kNoBlend, false);
    SetAbsRegulate(true);
    Character::Enter();
    FindMatchingDude();
}

void CompositeCharacter::Exit() {
    Character::Exit();
    mState = mGroupOverride = mFaceGroup = "";
}

void CompositeCharacter::Poll() {
    if (Frozen()) return UpdateStatus();
    if (mForceVertical) MakeVertical(DirtyLocalXfm().m);
    if (mPlayingDriver) {
        const CharClip* const clip = mPlayingDriver->FirstPlayingClip();
        if (clip && (clip->GetPlayFlags() & CharClip::kLoopMask) == CharClip::kLoopHold) mMainClipEnds = true;
        if (mPlayingDriver->Starved()) PlayMainClip(CharClip::kBlendAtLastNode);
    }
    if (mFaceDriver && !mFaceGroup.empty() && mFaceDriver->Starved()) PlayFaceClip(false);
    CharServoBone* const servo = Type() == "drum" ? BoneServo() : nullptr;
    void* const hihat = servo ? servo->FindPtr("bone_hihat_pos.pos") : nullptr;
    if (hihat) *static_cast<Vector3*>(hihat) = {-17.972454f, 27.217228f, 36.100765f};

    const bool showing = Showing();
    if (mForcePoll) SetShowing(true);
    Character::Poll();
    SetShowing(showing);
    UpdateStatus();
}

// For those who make clips.
void CompositeCharacter::UpdateStatus() {
    RndOverlay* const overlay = RndOverlay::Find("char_status", true);
    if (!overlay || !overlay->Showing()) return;
    *overlay << Name() << " " << mState.c_str() << " " << FlagString(mPlayFlags & kStates).c_str();
    const CharClipDriver* const entry = mPlayingDriver ? mPlayingDriver->FirstPlaying() : nullptr;
    if (entry) {
        const float beat = TheTaskMgr.Beat();
        *overlay << " " << entry->mClip->Name() << " " << FlagString(entry->mClip->Flags() & kStates).c_str()
                 << " " << BeatAlignString(entry->mPlayFlags)
                 << MakeString(" %.2f %.2f", beat - std::floor(beat),
                               entry->mBeat - std::floor(entry->mBeat));
    }
    *overlay << "\n";
}

// ---- Records and copies

void CompositeCharacter::Save(BinStream& stream) {
    stream << kCompositeCharacterRevision;
    Character::Save(stream);
    Record record(stream, Record::kSave);
    SyncLooks(record);
}

// For files as they are written now, and for copies.
void CompositeCharacter::SyncLooks(Record& record) {
    int flags = record.Copying() ? mPlayFlags : mPlayFlags & ~kHeadToHead;
    record(mClipMode, mSkinColor, mSkinPalette, mEyeColor, mEyePalette, mEyebrowColor, flags, mGender,
           mTattooPalette, mSkinShader, mPrefabName, mHeight, mWeight);
    if (record.Loading()) mPlayFlags = flags;
}

// With room for the outfits that will come.
void CompositeCharacter::PreLoad(BinStream& stream) {
    const int revision = Record(stream, Record::kLoad).Revision(kCompositeCharacterRevision);
    Character::PreLoad(stream);
    PushRev(revision);
    Reserve(2 * (HashUsed() + 260), StringUsed() + 5720);
}

void CompositeCharacter::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    Character::PostLoad(stream);
    if (revision < 18) { // they were properties of the type
        for (const auto& [name, set] : {std::pair("height", &CompositeCharacter::SetHeight),
                                        std::pair("weight", &CompositeCharacter::SetWeight)}) {
            if (const DataNode* const value = Props().KeyValue(name)) (this->*set)(value->Float());
            Props().ClearKeyValue(name);
        }
    }
    if (revision < 3) return;
    const bool placed = gLoadingProxyFromDisk; // the file around this one has said how it looks
    if (revision > 9) LoadClipMode(stream, revision);
    if (TopLevel() || revision > 16) LoadLooks(stream, revision);
    if (revision > 14) {
        Symbol prefab;
        stream >> prefab;
        if (!placed) mPrefabName = prefab;
    }
    if (revision > 17) {
        float height, weight;
        stream >> height >> weight;
        if (placed) return;
        SetHeight(height);
        SetWeight(weight);
    }
}

void CompositeCharacter::LoadClipMode(BinStream& stream, int revision) {
    if (revision < 20) {
        bool frozen;
        stream >> frozen;
        SetFrozen(frozen);
    }
    int mode = 0;
    if (revision > 11) stream >> mode;
    if (gLoadingProxyFromDisk) return;
    mClipMode = revision == 12 && mode > 1 ? mode + 1 : mode; // a mode was put in between
}

void CompositeCharacter::LoadLooks(BinStream& stream, int revision) {
    stream >> mSkinColor >> mSkinPalette;
    if (revision > 5) stream >> mEyeColor >> mEyePalette;
    if (revision > 8) stream >> mEyebrowColor;
    LoadPlayFlags(stream, revision);
    mGender = "male";
    if (revision > 4) stream >> mGender;
    if (revision > 7) stream >> mTattooPalette;
    if (revision == 14) stream >> mPrefabName;
    if (revision > 15) stream >> mSkinShader;
}

void CompositeCharacter::LoadPlayFlags(BinStream& stream, int revision) {
    int flags = kRocker;
    if (revision > 3) stream >> flags;
    mPlayFlags = revision > 3 && revision < 7 ? mPlayFlags | flags : flags;
    if (revision < 7 || revision > 10) return;
    mPlayFlags |= kTempoSlow;
    if (!(mPlayFlags & kAttitudes)) mPlayFlags |= kBanger;
}

void CompositeCharacter::Copy(const Yrn::Object* from, CopyType type) {
    Character::Copy(from, type);
    if (const auto* other = dynamic_cast<const CompositeCharacter*>(from))
        Record::CopyFields(*other, *this,
                           [](CompositeCharacter& each, Record& record) { each.SyncLooks(record); });
}
