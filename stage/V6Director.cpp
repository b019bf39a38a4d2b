#include "stage/V6Director.h"

#include "char/CharClipSamples.h"
#include "core/DataUtl.h"
#include "core/Msg.h"
#include "core/Record.h"
#include "core/Task.h"
#include "stage/RovuCamShot.h"
#include "stage/V6Character.h"
#include "stage/V6CrowdAudio.h"

#include <cstring>

V6Director* TheV6Director = nullptr;

// ---- Script face

const Messages<V6Director> V6Director::kMessages = {
    // From the world
    {"select_camera", &V6Director::OnSelectCamera},
    // Shots
    {"pick_new_shot", [](V6Director& self) { self.mNewShotRequested = true; }},
    {"set_shot_category", &V6Director::SetShotCategory},
    {"cycle_shot", &V6Director::OnCycleShot},
    {"force_shot",
     [](V6Director& self, Args args) {
         WorldDir* const source = self.CameraSource();
         if (TheWorld && source) self.ForceShot(source->TryFind<CamShot>(args.Str(0)));
     }},
    {"camera_source", &V6Director::CameraSource},
    {"find_shot_from_camera_source", &V6Director::GetCamShotByCategoryFromCameraSource},
    {"has_intro_song_shot",
     [](V6Director& self) { return self.GetCamShotByCategoryFromCameraSource("intro_song") != nullptr; }},
    {"play_intro_song_shot", &V6Director::PlayIntroSongShot},
    // Lights and looks
    {"postproc_interp",
     [](V6Director& self, Args args) {
         self.mPostProcA = args.Obj<RndPostProc>(0);
         self.mPostProcB = args.Obj<RndPostProc>(1);
         self.mPostProcBlend = args.Float(2);
     }},
    {"cur_postprocs", &V6Director::OnCurPostProcs},
    {"hist_lightpreset_interp", [](V6Director&) {}},
    {"start_lighting_preset_modifier",
     [](V6Director& self, Args args) {
         if (self.mCurWorld) self.mCurWorld->GetLightPresetManager().StartModifier(args.Obj<LightPreset>(0));
     }},
    {"stop_lighting_preset_modifier",
     [](V6Director& self, Args args) {
         if (self.mCurWorld) self.mCurWorld->GetLightPresetManager().StopModifier(args.Obj<LightPreset>(0));
     }},
    // Triggers and words
    {"force_trigger", &V6Director::ForceTrigger},
    {"clear_lyrics", [](V6Director& self) { self.mLyrics.clear(); }},
    {"add_lyrics", [](V6Director& self, Args args) { self.AddLyric(args.Str(0), args.Float(1)); }},
    {"valid_lyric_part", &V6Director::ValidLyricPart},
    // The song and its venue
    {"load_next_song", [](V6Director& self, Args args) { self.LoadSong(FilePath(args.Str(0)), true); }},
    {"load_song", [](V6Director& self, Args args) { self.LoadSong(FilePath(args.Str(0)), false); }},
    {"is_loaded", &V6Director::IsLoaded},
    {"staging_path", [](V6Director& self) { return DataNode(self.mStaging.c_str()); }},
    {"venue_path", &V6Director::VenuePath},
    {"on_outfit_load_started", [](V6Director&) {}},
    {"on_outfit_loaded",
     [](V6Director& self, Args args) { self.OnOutfitLoaded(args.Sym(0), args.Obj<ObjectDir>(1)); }},
    {"force_outfits", [](V6Director& self, Args args) { self.mForcedOutfits = args.Value(0); }},
    {"save_song", [](V6Director&) {}}, // for tools
    {"get_songpref", &V6Director::SongPref},
    {"get_curworld", &V6Director::CurrentWorld},
    {"get_venue", &V6Director::Venue}, // the loaded one, which may still be dark
    {"select_extras", [](V6Director& self, Args args) { self.SelectExtras(args.Obj<OutfitLoader>(0)); }},
    {"find_first_quillmere",
     [](V6Director& self) { return self.mSongPref ? self.mSongPref->FirstQuillmere() : Symbol(); }},
    {"is_historical", &V6Director::IsHistorical},
    {"setup_prop_anim", &V6Director::SetupPropAnim},
    {"get_cur_frame", [](V6Director& self) { return self.mSongAnim ? self.mSongAnim->GetFrame() : -1.0f; }},
    // The band
    {"chars_dir", [](V6Director& self) { return self.mCharsDir.Ptr(); }},
    {"get_character", &V6Director::GetCharacter},
    {"iterate_chars", &V6Director::IterateChars},
    {"detect_singing", &V6Director::DetectSinging},
    // For an editor's lists
    {"get_scene_triggers", [](V6Director&) { return DataNode(DataArrayPtr(Symbol())); }},
    {"get_crowd_anim_groups", [](V6Director&) { return DataNode(DataArrayPtr(Symbol())); }},
    {"list_lyric_transitions", [](V6Director&) { return DataNode(DataArrayPtr("")); }},
    {"force_scene", [](V6Director&) {}},
    {"force_minivenue", [](V6Director&) {}},
};

// What the song's keys write: each is an order.
const Properties<V6Director> V6Director::kProperties = {
    {"shot", [](V6Director& self) { return self.mShot; },
     [](V6Director& self, const DataNode& value) { self.SetShot(value.ForceSym()); }},
    {"lighting_preset", [](V6Director& self) { return self.GetLightingPreset(); },
     [](V6Director& self, const DataNode& value) { self.SetLightingPreset(value.ForceSym()); }},
    {"lighting_preset_modifier", [](V6Director& self) { return self.GetLightingPresetModifier(); },
     [](V6Director& self, const DataNode& value) {
         self.HandleLightingPresetModifierCommand(value.ForceSym());
     }},
    {"trigger_group", [](V6Director& self) { return self.OnGetTriggerGroup(); },
     [](V6Director& self, const DataNode& value) { self.OnSetTriggerGroup(value.Str()); }},
    {"mic_stand_visibility", [](V6Director& self) { return self.mMicStandVisibility; },
     [](V6Director& self, const DataNode& value) { self.SendMessageToScript(value.ForceSym()); }},
    {"crowd_anim_override", [](V6Director& self) { return self.mCrowdAnimOverride; },
     [](V6Director& self, const DataNode& value) { self.SetCrowdAnimOverride(value.ForceSym()); }},
    {"jumbotron_shot", [](V6Director& self) { return self.GetJumbotronShot(); },
     [](V6Director& self, const DataNode& value) { self.SetJumbotronShot(value.ForceSym()); }},
    // A key may be a float, whatever it is for.
    {"configuration", [](V6Director& self) { return self.mConfiguration; },
     [](V6Director& self, const DataNode& value) { self.SetConfiguration(Truncate(value.Float())); }},
    {"force_configuration", [](V6Director& self) { return self.mForceConfiguration; },
     [](V6Director& self, const DataNode& value) { self.SetForceConfiguration(Truncate(value.Float())); }},
    // The switches are crossed for the first two, and songs were made with that.
    {"hist_spotkestovane", SyncMemberLights<0>},
    {"hist_spotrudhallex", SyncMemberLights<1>},
    {"hist_spotpomberl", SyncMemberLights<2>},
    {"postproc", [](V6Director&) { return static_cast<Yrn::Object*>(nullptr); },
     [](V6Director&, const DataNode&) {}}, // keyed through "postproc_interp"
    {"postproc_blending_enabled", &V6Director::mPostProcBlendingEnabled},
    {"cam_postproc", &V6Director::mCamPostProc},
    {"force_postproc", &V6Director::mForcePostProc},
    {"force_postproc_blend", &V6Director::mForcePostProcBlend},
    {"force_postproc_blend_rate", &V6Director::mForcePostProcBlendRate},
    {"venue", &V6Director::mVenue},
    {"outfit", &V6Director::mOutfitLoader},
    {"disabled", &V6Director::mDisabled},
    {"disable_picking", &V6Director::mDisablePicking},
    {"pick_shot_disabled", &V6Director::mPickShotDisabled},
    {"cur_shot", [](V6Director& self) { return self.mCurShot.Ptr(); }, [](V6Director&, const DataNode&) {}},
    {"lyric_transition", &V6Director::mLyricTransition},
    {"lyric_lead_time", &V6Director::mLyricLeadTime},
};

template <int Member>
bool V6Director::SyncMemberLights(V6Director& self, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(self.mMemberLights[Member].on, value, path, index, op);
}

// One that a song brings along takes nobody's place.
V6Director::V6Director() {
    if (TheV6Director) return;
    TheV6Director = this;
    DataVariable("v6director") = DataNode(static_cast<Yrn::Object*>(this));
    CharClipSamples::SetLoadTestCallback(&V6Director::CharClipSamplesLoadTest);
}

V6Director::~V6Director() {
    DestroyCamsLoader();
    if (TheV6Director != this) return;
    TheV6Director = nullptr;
    DataVariable("v6director") = 0;
}

bool V6Director::IsHistorical() const { return mVenue != "none" && mVenue != "dreamscape"; }

// ---- Around a song

void V6Director::Enter() {
    RndPollable::Enter();
    mCurWorld = nullptr;
    mPickShotDisabled = false;
    if (TheWorld) TheWorld->AddSink(this, "select_camera"); // again: it listens once
    mShot = Symbol();
    mSceneSyncRequested = true;
    ResetPostProc();
    mDisabled = mDisablePicking = false;
    if (mSceneTrigger) mSceneTrigger->BasicReset();
    mSceneTrigger = nullptr;
    FreeDrumKit();
    for (const ObjPtrList<WorldDir>* const worlds : {&mVenueWorlds, &mOtherWorlds})
        for (WorldDir* const world : *worlds) world->Enter();
    mConfigurationChanged = true;
    for (MemberLights& member : mMemberLights) member.on = false;
    mBodyStates.fill("idle");
    mAttention = {};
    GiveLips();
    mPendingShot = nullptr;
    mTriggerGroups.clear();
    mTriggerGroupsPending = false;
    mLastTriggerGroup = Symbol();
    if (mStartTrigger) mStartTrigger->BasicReset();
    mStartTrigger = nullptr;
    EnterIntro();
    if (mCurWorld && IsHistorical()) FindCharLights();
    if (mSongPref) mSongPref->HandleType(Message("enter"));
}

// The venue may greet the band, and the song may open with a shot of its own. Both are over when it begins.
void V6Director::EnterIntro() {
    CamShot* const venueShot = PickIntroShot("pick_intro_shot", Venue());
    SyncSceneTrigger();
    ViewConfiguration();
    CamShot* const songShot = PickIntroShot("pick_intro_song_shot", this);
    if (venueShot && songShot)
        mPickShotDisabled = true;
    else
        SetupPropAnim();
    float seconds = 0;
    for (CamShot* const shot : {venueShot, songShot}) {
        auto* const chain = dynamic_cast<RovuCamShot*>(shot);
        if (shot) seconds -= chain ? chain->GetTotalDurationSeconds() : shot->GetDurationSeconds();
    }
    if (Venue()) HandleType(Message("set_intro_venue_and_song_real_time", seconds));
    if (CamShot* const first = venueShot ? venueShot : songShot) SetNewShot(first);
}

CamShot* V6Director::PickIntroShot(const char* message, Yrn::Object* argument) {
    if (!Venue()) return nullptr;
    const DataNode answer = HandleType(Message(message, argument));
    return answer.Type() == kDataObject ? dynamic_cast<CamShot*>(answer.GetObj()) : nullptr;
}

void V6Director::SetupPropAnim() {
    if (!mSongAnim) return;
    mSongAnim->StartAnim();
    constexpr float kJustBegun = 0.000001f;
    mSongAnim->SetFrame(kJustBegun, 1);
    mNewShotRequested = true;
}

void V6Director::Exit() {
    RndPollable::Exit();
    if (mSongAnim) mSongAnim->EndAnim();
    if (TheWorld) {
        TheWorld->RemoveSink(this, "select_camera");
        TheWorld->GetCameraManager().Enter(); // ends the shot while all that it staged is there
    }
    for (const ObjPtrList<WorldDir>* const worlds : {&mVenueWorlds, &mOtherWorlds}) {
        for (WorldDir* const world : *worlds) {
            world->Exit();
            world->SetCrowds(ObjVector<CamShotCrowd>(nullptr)); // they would be painted behind the menus
        }
    }
}

// ---- Each frame

void V6Director::Poll() {
    // The plain show does more than its keys say.
    if (mSongPref && !mDisabled) mSongPref->HandleType(Message("poll"));
    if (mCurWorld) mCurWorld->Poll();
    FireNextTriggerGroup();
    PollPostProc();
    ShowCharLights();
    if (mCurWorld) mCurWorld->GetLightPresetManager().Poll();
}

void V6Director::DrawShowing() {
    if (mCurWorld) mCurWorld->DrawShowing();
}

void V6Director::ListPollChildren(std::list<RndPollable*>& children) const {
    children.insert(children.end(), mVenueWorlds.begin(), mVenueWorlds.end());
    children.insert(children.end(), mOtherWorlds.begin(), mOtherWorlds.end());
}
void V6Director::ListDrawChildren(std::list<RndDrawable*>& children) {
    children.insert(children.end(), mVenueWorlds.begin(), mVenueWorlds.end());
    children.insert(children.end(), mOtherWorlds.begin(), mOtherWorlds.end());
}

// ---- Triggers

void V6Director::OnSetTriggerGroup(Symbol name) {
    if (mLeaping) return;
    mTriggerGroups.push_back(name);
    mTriggerGroupsPending = true;
}

Symbol V6Director::OnGetTriggerGroup() const {
    return !mLastTriggerGroup.Null() || mTriggerGroups.empty() ? mLastTriggerGroup : mTriggerGroups.front();
}

void V6Director::FireNextTriggerGroup() {
    const WorldDir* const source = CameraSource();
    if (!mTriggerGroupsPending || !source) return;
    mTriggerGroupsPending = false;
    for (const Symbol name : std::exchange(mTriggerGroups, {})) { // a trigger may ask for more
        auto* const group = mCurWorld ? mCurWorld->TryFind<RndTriggerGroup>(name.Str()) : nullptr;
        if (!group) continue;
        mLastTriggerGroup = name;
        group->FireGroupTrigger();
    }
}

void V6Director::ForceTrigger(Symbol name) {
    if (!mCurWorld) return;
    if (mSceneTrigger) mSceneTrigger->BasicReset();
    mSceneTrigger = FindInWorld<EventTrigger>(name);
    if (mSceneTrigger) mSceneTrigger->Trigger();
}

void V6Director::FireStartTrigger(WorldDir& world) {
    static const Symbol kVenue("venue");
    if (mStartTrigger) mStartTrigger->BasicReset();
    mStartTrigger = nullptr;
    const DataNode* const own = world.Type() == kVenue ? world.TryProperty("custom_start_trigger") : nullptr;
    if (own && own->Type() == kDataObject) mStartTrigger = dynamic_cast<EventTrigger*>(own->GetObj());
    if (!mStartTrigger) mStartTrigger = world.TryFind<EventTrigger>("ns_start.trig");
    if (mStartTrigger) mStartTrigger->Trigger();
}

// The value comes from a song's keys, which may be a download's: it is no message but one of these.
void V6Director::SendMessageToScript(Symbol message) {
    if (std::strncmp(message.Str(), "mic_stand", std::strlen("mic_stand")) == 0) HandleType(Message(message));
    mMicStandVisibility = message;
}

void V6Director::SetCrowdAnimOverride(Symbol anim) {
    mCrowdAnimOverride = anim;
    if (WorldDir* const source = CameraSource()) source->SetCrowdAnimOverride(anim);
}

// ---- Lyrics

// Syllables come with marks for the singer's track at their end; "-" joins one to the next.
void V6Director::AddLyric(std::string text, float time) {
    text.erase(text.find_last_not_of("#$%*+^/") + 1);
    if (text.empty()) return;
    if (mLyrics.empty() || !mLyrics.back().text.ends_with('-')) {
        mLyrics.push_back({text, time});
    } else {
        mLyrics.back().text.pop_back();
        mLyrics.back().text += text;
    }
}

bool V6Director::ValidLyricPart(Symbol part) const {
    return part == "PART VOCALS" || (mSongPref && part == mSongPref->LyricPart());
}

// ---- The record: the object's own, twice

void V6Director::SyncRecord(Record& record) {
    const int revision = record.Revision(5);
    Yrn::Object::SyncRecord(record);
    Yrn::Object::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    if (revision < 5) Yrn::Object::SyncRecord(record);
    record(mVenue);
    if (revision < 4) record.Skip<String>();
}

void V6Director::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    if (const auto* const other = dynamic_cast<const V6Director*>(from)) mVenue = other->mVenue;
}
