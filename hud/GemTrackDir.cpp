#include "hud/GemTrackDir.h"

#include "core/MakeString.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "core/Trig.h"
#include "hud/StreakMeter.h"
#include "hud/TrackPanelDirBase.h"
#include "render/EventTrigger.h"
#include "ui/UILabel.h"

#include <cmath>

namespace {

constexpr int kGemTrackDirRevision = 3; // 1: no surface texture; 2: streak meter offset; 3: its tilt

constexpr int kFills = 3;
constexpr int kBassMaxMultiplier = 6;

// A beginner who has passed over this many kick notes gets help, unless the next one is far.
constexpr int kManyKicks = 8;
constexpr float kFarMs = 5000;

} // namespace

const Messages<GemTrackDir> GemTrackDir::kMessages = {
    {"set_pitch", &GemTrackDir::SetPitch},
    {"set_fade", &GemTrackDir::SetFade},
    {"set_fov", &GemTrackDir::SetFOV},
    {"set_cam_pos", &GemTrackDir::SetCamPos},
    {"set_screen_rect_x", &GemTrackDir::SetScreenRectX},
    {"set_track_offset", &GemTrackDir::SetTrackOffset},
    {"set_side_angle", &GemTrackDir::SetSideAngle},
    {"track_in", [](GemTrackDir& track) { track.Extend(false); }},
    {"track_in_now", [](GemTrackDir& track) { track.Extend(true); }},
    {"track_out", [](GemTrackDir& track) { track.Retract(false); }},
    {"track_out_now", [](GemTrackDir& track) { track.Retract(true); }},
    {"spotlight_phrase_success", &GemTrackDir::SpotlightPhraseSuccess},
    {"mash", &GemTrackDir::Mash},
    {"fill_hit", &GemTrackDir::FillHit},
    {"crash_fill", &GemTrackDir::CrashFill},
    {"get_smasher_plate", [](GemTrackDir& track) { return track.mSmasherPlate.Ptr(); }},
};

template <auto List, int Index>
bool GemTrackDir::SyncElement(GemTrackDir& self, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync((self.*List)[Index], value, path, index, op);
}

const Properties<GemTrackDir> GemTrackDir::kProperties = {
    {"gem_track_index", &GemTrackDir::mGemTrackIndex},
    {"num_tracks", &GemTrackDir::mNumTracks},
    {"multiplier", &GemTrackDir::mMultiplier},
    {"kick_pass_counter", &GemTrackDir::mKickPassCounter},
    {"surface_texture", &GemTrackDir::mSurfaceTexture},
    {"surface_mesh", &GemTrackDir::mSurfaceMesh},
    {"effect_selector", &GemTrackDir::mEffectSelector},
    {"surface_mat", &GemTrackDir::mSurfaceMat},
    {"track_env", &GemTrackDir::mTrackEnv},
    {"game_cam", &GemTrackDir::mGameCam},
    {"super_streak_on_trig", &GemTrackDir::mSuperStreakOn},
    {"super_streak_off_trig", &GemTrackDir::mSuperStreakOff},
    {"kick_drummer_trig", &GemTrackDir::mKickDrummer},
    {"spotlight_phrase_success_trig", &GemTrackDir::mSpotlightSuccess},
    {"solo_hit_trig", &GemTrackDir::mSoloHit},
    {"gem_mash_0_anim", &SyncElement<&GemTrackDir::mGemMash, 0>},
    {"gem_mash_1_anim", &SyncElement<&GemTrackDir::mGemMash, 1>},
    {"gem_mash_2_anim", &SyncElement<&GemTrackDir::mGemMash, 2>},
    {"gem_mash_3_anim", &SyncElement<&GemTrackDir::mGemMash, 3>},
    {"gem_mash_4_anim", &SyncElement<&GemTrackDir::mGemMash, 4>},
    {"drum_mash_1_anim", &SyncElement<&GemTrackDir::mDrumMash, 1>},
    {"drum_mash_2_anim", &SyncElement<&GemTrackDir::mDrumMash, 2>},
    {"drum_mash_3_anim", &SyncElement<&GemTrackDir::mDrumMash, 3>},
    {"drum_mash_4_anim", &SyncElement<&GemTrackDir::mDrumMash, 4>},
    {"fill_hit_1_trig", &SyncElement<&GemTrackDir::mFillHits, 0>},
    {"fill_hit_2_trig", &SyncElement<&GemTrackDir::mFillHits, 1>},
    {"fill_hit_3_trig", &SyncElement<&GemTrackDir::mFillHits, 2>},
    {"drum_fill_reset_trig", &GemTrackDir::mDrumFillReset},
    {"drum_mash_2nd_pass_activate_anim", &GemTrackDir::mDrumMashSecondPass},
    {"drum_mash_hit_anim_grp", &GemTrackDir::mDrumMashHits},
    {"fill_colors_grp", &GemTrackDir::mFillColors},
    {"rotater", &GemTrackDir::mRotater},
    {"lod_anim", &GemTrackDir::mLodAnim},
    {"glow_widgets", &GemTrackDir::mGlowWidgets},
    {"streak_meter_offset", &GemTrackDir::mStreakMeterOffset},
    {"streak_meter_tilt", &GemTrackDir::mStreakMeterTilt},
    {"track_pitch", &GemTrackDir::mTrackPitch},
};

GemTrackDir::GemTrackDir() {
    mGemMash.resize(kNumTrackLanes);
    mDrumMash.resize(kNumTrackLanes);
    mFillHits.resize(kFills);
}

bool GemTrackDir::IsDrum() const {
    static const Symbol kDrum("drum");
    return mInstrument == kDrum;
}
bool GemTrackDir::IsBass() const {
    static const Symbol kBass("bass");
    return mInstrument == kBass;
}

// ---- Its place among the others

void GemTrackDir::TurnRotater(float Vector3::*axis, float degrees) {
    if (!mRotater) return;
    Vector3 angles;
    MakeEuler(mRotater->LocalXfm().m, angles);
    angles.*axis = degrees * kRadiansPerDegree;
    Yrn::Matrix3 turned;
    MakeRotMatrix(angles, turned, true);
    mRotater->SetLocalRot(turned);
}

// The streak meter stands up from the surface, as far in front of the track as that leaves it in view.
void GemTrackDir::SetPitch(float pitch) {
    if (pitch == mTrackPitch) return;
    mTrackPitch = pitch;
    TurnRotater(&Vector3::x, pitch);
    if (mStreakMeter) mStreakMeter->SetPitch(90 + pitch + mStreakMeterTilt);
    constexpr float kCameraPitch = 30;
    auto* const streak = TryFind<RndGroup>("streak.grp");
    if (!streak) return;
    Vector3 place = streak->LocalXfm().v;
    place.y = -mStreakMeterOffset / std::sin(-(kCameraPitch + pitch) * kRadiansPerDegree);
    streak->SetLocalPos(place);
}

// The intro fades the track in, and ends where this says.
void GemTrackDir::SetFade(float start, float length) {
    const float end = start + length;
    if (mTrackEnv) {
        constexpr float kIntroEnd = 10;
        auto* const intro = TryFind<RndPropAnim>("intro_fade.anim");
        ShowFrame(intro, kIntroEnd);
        mTrackEnv->mFadeStart = start;
        mTrackEnv->mFadeEnd = end;
        if (intro) intro->SetKey(kIntroEnd);
    }
    if (RndCam* cam = Cam()) cam->SetFrustum(cam->NearPlane(), end, cam->YFov());
}

void GemTrackDir::SetFOV(float degrees) {
    if (RndCam* cam = Cam()) cam->SetFrustum(cam->NearPlane(), cam->FarPlane(), degrees * kRadiansPerDegree);
}

void GemTrackDir::SetCamPos(float x, float y, float z) {
    if (RndCam* cam = Cam()) cam->SetLocalPos({x, y, z});
}

void GemTrackDir::SetScreenRectX(float screens) {
    if (!mGameCam) return;
    Yrn::Rect rect = mGameCam->ScreenRect();
    rect.x = screens * FromMiddle();
    mGameCam->SetScreenRect(rect);
}

void GemTrackDir::SetTrackOffset(float distance) {
    if (!mRotater) return;
    Vector3 place = mRotater->LocalXfm().v;
    place.x = -distance * FromMiddle();
    mRotater->SetLocalPos(place);
}

void GemTrackDir::SetSideAngle(float degrees) { TurnRotater(&Vector3::z, degrees * FromMiddle()); }

void GemTrackDir::UpdateSurfaceTexture() {
    if (mSurfaceMat && mSurfaceTexture) mSurfaceMat->SetDiffuseTex(mSurfaceTexture);
}

void GemTrackDir::SetupWidgetLOD() {
    TrackPanelDirBase* const panel = MyTrackPanelDir();
    const bool crowded = panel && panel->ManyGemTracks();
    if (panel) ShowFrame(mLodAnim, crowded);
    for (TrackWidget* widget : mGlowWidgets)
        if (widget) widget->SetMaxMeshes(crowded ? 1 : 2);
}

// ---- Coming and going

void GemTrackDir::TrackReset() {
    mClearTask.Cancel(); // it was meant for the run that ended
    UpdateSurfaceTexture();
    ClearAllWidgets();
    ResetTrack();
    const float look = IsBass() ? 0 : IsDrum() ? 1 : 2;
    ShowFrame(this, "instrument_setup.anim", look);
    if (IsBass()) SetMaxMultiplier(kBassMaxMultiplier);
    if (mPlayerFeedback && mEffectSelector) {
        mEffectSelector->SetTransParent(mPlayerFeedback, false);
        mEffectSelector->SetShowing(false);
    }
    ChooseSmasherPlate();
    SetupWidgetLOD();
    if (!StartsFailed()) EnablePlayer();
    mKickPassCounter = 0;
}

void GemTrackDir::ResetTrack() {
    if (!mTrack) return;
    mTrack->RebuildBeats();
    for (int lane = 0; lane < kNumTrackLanes; ++lane) TellType(mTrack->GetSmasher(lane), Message("reset"));
    mTrack->UpdateGems();
}

void GemTrackDir::ChooseSmasherPlate() {
    mSmasherPlate = TryFind<RndDir>(IsDrum() ? "smasher_plate_drum" : "smasher_plate_guitar");
    Show(this, IsDrum() ? "smasher_fx_guitar.grp" : "smasher_fx_drum.grp", false);
    auto* const effects = TryFind<RndGroup>(IsDrum() ? "smasher_fx_drum.grp" : "smasher_fx_guitar.grp");
    if (effects) effects->SetShowing(true);
    if (!mSmasherPlate) return;
    Tell(mSmasherPlate, Message("setup_draworder", 0));
    if (auto* drawnLast = mSmasherPlate->TryFind<RndGroup>("after_gems.grp"); drawnLast && effects)
        effects->AddObject(drawnLast);
    Show(mSmasherPlate, "after_hide.grp", false);
}

// The tracks of a band come in one after the other.
void GemTrackDir::PlayIntro() {
    Fire(mResetTrig);
    RovuTrack::PlayIntro();
    if (mTrack && (mTrack->PlayerDisconnected() || mTrack->FailedAtStart())) return;
    const float delay = PlaysTogether() ? 0.05f + 0.25f * mGemTrackIndex : 0.55f;
    mIntroTask.Send(mIntroTrig, Message("trigger"), delay, kTaskUISeconds);
}

void GemTrackDir::Extend(bool immediately) {
    Reset();
    if (auto* const intro = TryFind<RndGroup>("intro_anim.grp")) {
        const float from = immediately ? intro->EndFrame() : intro->StartFrame();
        intro->SetFrame(from, 1);
        Play(intro, from, intro->EndFrame()); // also in place of whatever the reset has started
    }
    if (auto* mask = TryFind<TrackWidget>("guitar_solo_mask.wid")) mask->Clear();
}

void GemTrackDir::Retract(bool immediately) {
    RovuTrack::Retract(immediately);
    mIntroTask.Cancel();
    if (immediately) {
        if (auto* intro = TryFind<RndGroup>("intro_anim.grp")) intro->SetFrame(intro->StartFrame(), 1);
    } else {
        constexpr float kOutOfSight = 1;
        mClearTask.Send(this, Message("clear_all"), kOutOfSight);
    }
    if (mEffectSelector) mEffectSelector->SetShowing(false);
}

void GemTrackDir::GameWon() {
    Fire(this, "win_retract.trig");
    RovuTrack::GameWon();
}

void GemTrackDir::TutorialReset() { ShowFrame(this, "spotlight_2nd_pass_alpha.mnm", 150); }

// Somebody elsewhere plays on a track that is fainter.
void GemTrackDir::SetPlayerLocal(float netAlpha) {
    const float fade = IsRemote() ? netAlpha : 1;
    if (mTrackEnv) mTrackEnv->mFadeMax = fade;
    if (mMissGemsEnv) mMissGemsEnv->mFadeMax = fade;
    TellType(mPlayerFeedback, Message("set_fade", IsRemote() ? 0.4f : 1.0f));
}

void GemTrackDir::SetPerformanceMode(bool on) {
    SetShowing(!on);
    RovuTrack::SetPerformanceMode(on);
}

// ---- Streaks

float GemTrackDir::StreakWipe(int streak, int multiplier, int notesPerStep) const {
    if (multiplier >= mMaxMultiplier) return 1;
    if (notesPerStep <= 0 || streak == 0) return 0;
    const int begun = streak % notesPerStep;
    return begun == 0 ? 1 : static_cast<float>(begun) / notesPerStep;
}

void GemTrackDir::SetStreak(int streak, int multiplier, int notesPerStep, bool immediately) {
    RovuTrack::SetStreak(streak, multiplier, notesPerStep, immediately);
    if (mStreakMeter) mStreakMeter->SetWipe(StreakWipe(streak, multiplier, notesPerStep));
}

// What the meter's triggers have started would move the dial once more.
void GemTrackDir::RefreshStreakMeter(int streak, int multiplier, int notesPerStep) {
    RovuTrack::RefreshStreakMeter(streak, multiplier, notesPerStep);
    constexpr float kAfterTriggers = 0.01f;
    mWipeTask.Send(mStreakMeter, Message("set_wipe", StreakWipe(streak, multiplier, notesPerStep)),
                   kAfterTriggers);
}

void GemTrackDir::SuperStreak(bool on, bool immediately) {
    if (on != mSuperStreak && IsBass()) {
        if (on)
            Fire(mSuperStreakOn);
        else
            Fire(immediately && mSuperStreakOffNow ? mSuperStreakOffNow : mSuperStreakOff);
        if (!mPerformanceMode && !immediately)
            Tell(mPlayerFeedback, Message(on ? "start_super_streak" : "end_super_streak"));
    }
    RovuTrack::SuperStreak(on, immediately);
}

// ---- Band energy, failing, the end

void GemTrackDir::Deploy() {
    RovuTrack::Deploy();
    if (IsDrum()) mUpdateGemsTask.Send(mTrack, Message("update_gems"), 0);
}

void GemTrackDir::SpotlightPhraseSuccess() {
    Fire(mSpotlightSuccess);
    Tell(mStarPowerMeter, Message("energy_added"));
    RovuTrack::SpotlightPhraseSuccess();
}

void GemTrackDir::DisablePlayer(int timesFailed) {
    if (TrackPanelDirBase* panel = IsDisabled() ? nullptr : MyTrackPanelDir()) panel->UnisonEnd();
    mIntroTask.Cancel();
    RovuTrack::DisablePlayer(timesFailed);
}

// The road of somebody who has gone stays dark, and says so.
void GemTrackDir::EnterCoda() {
    if (mTrack && mTrack->PlayerDisconnected()) return;
    RovuTrack::EnterCoda();
    TellType(mPlayerFeedback, Message("reset"));
    if (mTrack && !GameModeHas("is_practice"))
        mTrack->SetGemsEnabled(1000 * TheTaskMgr.Seconds(TaskMgr::kSet));
}

// Shows which effect is on, for a second.
void GemTrackDir::OnUpdateFx(int effect) {
    if (!mIntroPlayed) return;
    mEffectTask.Cancel();
    if (!mEffectSelector || IsDrum()) return;
    mEffectSelector->SetShowing(true);
    constexpr int kEffects = 5;
    for (int i = 0; i < kEffects; ++i) {
        if (auto* name = mEffectSelector->TryFind<UILabel>(MakeString("guitar_fx_%1d.lbl", i)))
            name->SetState(i == effect ? UIComponent::kFocused : UIComponent::kNormal);
    }
    mEffectTask.Send(mEffectSelector, Message("set_showing", 0), 1);
}

// ---- Drums

void GemTrackDir::GemPass(int, int lanes) {
    const bool kick = lanes & 1;
    if (!kick || !IsDrum() || !mTrack || ++mKickPassCounter < kManyKicks) return;
    static const Symbol kTopic("kick");
    const bool far = mTrack->NextKickNoteMs() > kFarMs;
    if (mKickPassCounter == kManyKicks && !far) PopupHelp(kTopic, true);
    if (mKickPassCounter > kManyKicks && far) PopupHelp(kTopic, false);
    if (far) mKickPassCounter = kManyKicks - 1;
}

void GemTrackDir::KickSwing() {
    PopupHelp("kick", false);
    mKickPassCounter = 0;
}

void GemTrackDir::SeeKick() { Tell(mPopup, Message("kick_note")); }
void GemTrackDir::KickHit() { Fire(mKickDrummer); }

// ---- Fills and the big ending

void GemTrackDir::FillNote(int lane, int velocity) {
    if (mTrack && mTrack->PlayerDisconnected()) return; // the part goes on without a hand
    if (mTrack) Tell(mTrack->GetSmasher(lane), Message("hit_fill_vel", velocity));
    Fire(mSoloHit);
}

void GemTrackDir::Mash(int lane) {
    if (IsDrum() && lane == 0) return;
    if (IsDrum() && mTrack && mTrack->Lefty()) lane = kNumTrackLanes - lane;
    const Anims& anims = IsDrum() ? mDrumMash : mGemMash;
    if (lane >= 0 && lane < kNumTrackLanes && anims[lane]) anims[lane]->Animate(0, false, 0);
}

void GemTrackDir::FillHit(int hits) {
    if (hits >= 1 && hits <= kFills) Fire(mFillHits[hits - 1]);
}

void GemTrackDir::CrashFill() {
    if (mTrack) Tell(mTrack->GetSmasher(kNumTrackLanes - 1), Message("drum_fill_complete"));
}

// The loop begins a fifth of a beat before a beat.
void GemTrackDir::ResetDrumFill() {
    Fire(mDrumFillReset);
    if (!mDrumMashSecondPass) return;
    const float beat = TheTaskMgr.Beat();
    float delay = 1 - (beat - std::floor(beat)) - 0.2f;
    if (delay < 0) delay += 1;
    mDrumMashSecondPass->Animate(0, true, delay, mDrumMashSecondPass->GetRate(), 0, 1, 0, 1, "loop");
}

void GemTrackDir::ResetCoda() {
    if (mDrumMashHits) mDrumMashHits->SetFrame(mDrumMashHits->EndFrame(), 1);
    if (mFillColors) mFillColors->SetFrame(mFillColors->EndFrame(), 1);
}

// ---- As an object

// Not as a panel: it would give the first label the focus.
void GemTrackDir::SyncObjects() {
    RndDir::SyncObjects();
    FindMissing(this, mBeatAnims, "beat_anims.grp");
    FindMissing(this, mSuperStreakOffNow, "BassSuperStreak_OFF_immediate.trig");
    FindMissing(this, mMissGemsEnv, "track_miss_gems.env");
}

// Its fields stand before those of the track.
void GemTrackDir::SyncFields(Record& record, int revision) {
    const bool whole = record.Copying() || OwnsRecord();
    const bool keep = record.Loading() && !record.Copying() && gLoadingProxyFromDisk;
    record(mMultiplier, mEffectSelector);
    if (revision < 1) {
        const ObjPtr<RndTex> kept(mSurfaceTexture);
        record(mSurfaceTexture);
        if (keep) mSurfaceTexture = kept;
    }
    if (whole) {
        record(mSurfaceMesh, mSurfaceMat, mTrackEnv, mGameCam);
        record(mSuperStreakOn, mSuperStreakOff, mKickDrummer, mSpotlightSuccess, mSoloHit, mDrumFillReset);
        record(mDrumMashSecondPass, mDrumMashHits, mFillColors, mLodAnim);
        if (!record.Copying()) record(mRotater); // a copy keeps its own
        record(mGlowWidgets);
        for (auto& anim : mGemMash) record(anim);
        for (int lane = 1; lane < kNumTrackLanes; ++lane) record(mDrumMash[lane]);
        for (auto& trigger : mFillHits) record(trigger);
    }
    if (revision > 1) {
        const float kept = mStreakMeterOffset;
        record(mStreakMeterOffset);
        if (keep) mStreakMeterOffset = kept;
    }
    if (revision > 2 && whole) record(mStreakMeterTilt);
}

void GemTrackDir::Save(BinStream& stream) {
    Record record(stream, Record::kSave);
    SyncFields(record, record.Revision(kGemTrackDirRevision));
    SyncTrackRecord(record, !OwnsRecord(), false);
    TrackDir::Save(stream);
}

void GemTrackDir::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncFields(record, record.Revision(kGemTrackDirRevision));
    SyncTrackRecord(record, !OwnsRecord(), false);
    TrackDir::PreLoad(stream);
}

void GemTrackDir::Copy(const Yrn::Object* from, CopyType type) {
    TrackDir::Copy(from, type);
    const auto* other = dynamic_cast<const GemTrackDir*>(from);
    if (!other) return;
    mGemTrackIndex = other->mGemTrackIndex;
    mNumTracks = other->mNumTracks;
    mSurfaceTexture = other->mSurfaceTexture;
    mMissGemsEnv = other->mMissGemsEnv;
    mSmasherPlate = other->mSmasherPlate;
    Record::CopyFields(*other, *this, [](GemTrackDir& each, Record& record) {
        each.SyncFields(record, kGemTrackDirRevision);
    });
    CopyTrack(other);
}
