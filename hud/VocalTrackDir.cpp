#include "hud/VocalTrackDir.h"

#include "core/MakeString.h"
#include "core/Record.h"
#include "hud/StreakMeter.h"
#include "render/Env.h"
#include "render/EventTrigger.h"
#include "render/Part.h"
#include "render/PropAnim.h"
#include "render/TransAnim.h"

#include <algorithm>

namespace {

constexpr int kRatings = 7;
constexpr int kPerfect = 4;

bool IsPart(int part) { return part >= 0 && part < VocalTrackDir::kParts; }

} // namespace

const Messages<VocalTrackDir> VocalTrackDir::kMessages = {
    // The layout
    {"set_vox_configuration", &VocalTrackDir::SetConfiguration},
    {"update_configuration", &VocalTrackDir::UpdateConfiguration},
    {"update_fade", &VocalTrackDir::UpdateFade},
    {"set_range", &VocalTrackDir::SetRange},
    {"foreach_configurable_object",
     [](VocalTrackDir& track, Args args) { ForEachConfigurable(track.mConfigurables, args); }},
    {"rebuild_hud",
     [](VocalTrackDir& track) {
         if (track.mTrack) track.mTrack->RebuildVocalHUD();
     }},
    {"display_mode", &VocalTrackDir::AskTrack},
    {"set_display_mode", &VocalTrackDir::AskTrack},

    // Styles
    {"apply_font_style", &VocalTrackDir::ApplyFontStyle},
    {"apply_arrow_style", &VocalTrackDir::ApplyArrowStyle},
    {"set_lyric_color", &VocalTrackDir::OnSetLyricColor},

    // Parts
    {"num_vocal_parts", &VocalTrackDir::NumVocalParts},
    {"isolate_vocal_part", &VocalTrackDir::SetIsolatedPart},
    {"show_all_parts", [](VocalTrackDir& track) { track.SetIsolatedPart(-1); }},

    // Play
    {"set_feedback_state",
     [](VocalTrackDir& track, Args args) {
         track.ShowPhraseFeedback(args.Int(0), args.Int(1), args.Int(2), false);
     }},
    {"set_phrase_meter", &VocalTrackDir::SetStreakPct},
    {"spotlight_phrase_success", &VocalTrackDir::SpotlightPhraseSuccess},
    {"track_in", [](VocalTrackDir& track) { track.Extend(false); }},
    {"track_in_now", [](VocalTrackDir& track) { track.Extend(true); }},
    {"track_out", [](VocalTrackDir& track) { track.Retract(false); }},
    {"track_out_now", [](VocalTrackDir& track) { track.Retract(true); }},
    {"set_enable_vocals_options", [](VocalTrackDir&) {}}, // scripts may still send it
};

template <int Key>
bool VocalTrackDir::SyncColor(VocalTrackDir& self, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(self.mLyricColors[Key], value, path, index, op);
}
template <int Key>
bool VocalTrackDir::SyncAlpha(VocalTrackDir& self, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(self.mLyricAlphas[Key], value, path, index, op);
}

const Properties<VocalTrackDir> VocalTrackDir::kProperties = {
    // The layout
    {"is_top", &VocalTrackDir::mIsTop},
    {"remote", &VocalTrackDir::mRemote},
    {"vox_configuration", &VocalTrackDir::mConfiguration},
    {"configurable_objects", &VocalTrackDir::mConfigurables},
    {"track_left", &VocalTrackDir::mTrackLeft},
    {"track_right", &VocalTrackDir::mTrackRight},
    {"track_bottom", &VocalTrackDir::mTrackBottom},
    {"track_top", &VocalTrackDir::mTrackTop},
    {"pitch_bottom", &VocalTrackDir::mPitchBottom},
    {"pitch_top", &VocalTrackDir::mPitchTop},
    {"now_bar", &VocalTrackDir::mNowBar},
    {"side_fade_length", &VocalTrackDir::mSideFadeLength},
    {"pitch_window", &VocalTrackDir::mPitchWindow},
    {"pitch_window_height", &VocalTrackDir::mPitchWindowHeight},
    {"pitch_window_mesh", &VocalTrackDir::mPitchWindowMesh},
    {"pitch_window_overlay", &VocalTrackDir::mPitchWindowOverlay},
    {"lead_lyrics", &VocalTrackDir::mLeadLyrics},
    {"lead_lyric_height", &VocalTrackDir::mLeadLyricHeight},
    {"lead_lyric_mesh", &VocalTrackDir::mLeadLyricMesh},
    {"harmony_lyrics", &VocalTrackDir::mHarmonyLyrics},
    {"harmony_lyric_height", &VocalTrackDir::mHarmonyLyricHeight},
    {"harmony_lyric_mesh", &VocalTrackDir::mHarmonyLyricMesh},
    {"left_deco_mesh", &VocalTrackDir::mLeftDecoMesh},
    {"right_deco_mesh", &VocalTrackDir::mRightDecoMesh},
    {"now_bar_width", &VocalTrackDir::mNowBarWidth},
    {"now_bar_mesh", &VocalTrackDir::mNowBarMesh},

    // Pitch
    {"min_pitch_range", &VocalTrackDir::mMinPitchRange},
    {"pitch_display_margin", &VocalTrackDir::mPitchDisplayMargin},
    {"arrow_smoothing", &VocalTrackDir::mArrowSmoothing},
    {"pitch_guides", &VocalTrackDir::mPitchGuides},
    {"last_min", &VocalTrackDir::mLastMin},
    {"last_max", &VocalTrackDir::mLastMax},
    {"middle_c_z_pos", &VocalTrackDir::mMiddleCZ},
    {"tonic", &VocalTrackDir::mTonic},
    {"range_scale_anim", &VocalTrackDir::mRangeScaleAnim},
    {"range_offset_anim", &VocalTrackDir::mRangeOffsetAnim},

    // Styles
    {"tube_style", &VocalTrackDir::mTubeStyle},
    {"arrow_style", &VocalTrackDir::mArrowStyle},
    {"font_style", &VocalTrackDir::mFontStyle},
    {"lead_deploy_mat", &VocalTrackDir::mLeadDeployMat},
    {"harmony_deploy_mat", &VocalTrackDir::mHarmonyDeployMat},
    {"harmony_coming", &SyncColor<1>},
    {"harmony_now", &SyncColor<2>},
    {"harmony_past", &SyncColor<3>},
    {"lead_coming", &SyncColor<5>},
    {"lead_now", &SyncColor<6>},
    {"lead_past", &SyncColor<7>},
    {"harmony_static_preview", &SyncColor<8>},
    {"harmony_static_coming", &SyncColor<9>},
    {"harmony_static_now", &SyncColor<10>},
    {"harmony_static_past", &SyncColor<11>},
    {"lead_static_preview", &SyncColor<12>},
    {"lead_static_coming", &SyncColor<13>},
    {"lead_static_now", &SyncColor<14>},
    {"lead_static_past", &SyncColor<15>},
    {"harmony_od_coming", &SyncColor<17>},
    {"harmony_od_now", &SyncColor<18>},
    {"harmony_od_past", &SyncColor<19>},
    {"lead_od_coming", &SyncColor<21>},
    {"lead_od_now", &SyncColor<22>},
    {"lead_od_past", &SyncColor<23>},
    {"harmony_static_od_preview", &SyncColor<24>},
    {"harmony_static_od_coming", &SyncColor<25>},
    {"harmony_static_od_now", &SyncColor<26>},
    {"harmony_static_od_past", &SyncColor<27>},
    {"lead_static_od_preview", &SyncColor<28>},
    {"lead_static_od_coming", &SyncColor<29>},
    {"lead_static_od_now", &SyncColor<30>},
    {"lead_static_od_past", &SyncColor<31>},
    {"scrolling_coming_alpha", &SyncAlpha<1>},
    {"scrolling_now_alpha", &SyncAlpha<2>},
    {"scrolling_past_alpha", &SyncAlpha<3>},
    {"static_preview_alpha", &SyncAlpha<8>},
    {"static_coming_alpha", &SyncAlpha<9>},
    {"static_now_alpha", &SyncAlpha<10>},
    {"static_past_alpha", &SyncAlpha<11>},

    // Parts and play
    {"hidden_part_alpha", &VocalTrackDir::mHiddenPartAlpha},
    {"feedback_state_lead", &SyncFeedbackState<0>},
    {"feedback_state_harm_1", &SyncFeedbackState<1>},
    {"feedback_state_harm_2", &SyncFeedbackState<2>},
    {"phrase_feedback_trig", &VocalTrackDir::mPhraseFeedbackTrig},
    {"spotlight_sparkles_only_trig", &VocalTrackDir::mSpotlightSparkles},
    {"spotlight_phrase_success_trig", &VocalTrackDir::mSpotlightSuccess},
    {"overdrive_meter", &VocalTrackDir::mStarPowerMeter},
};

template <int Part>
bool VocalTrackDir::SyncFeedbackState(VocalTrackDir& self, DataNode& value, DataArray* path, int index,
                                      PropOp op) {
    return PropSync(self.mFeedbackStates[Part], value, path, index, op);
}

VocalTrackDir::VocalTrackDir() {
    mArrows.resize(kParts);
    mTubes.resize(kParts * (kTubePhoneme + 1));
}

DataNode VocalTrackDir::AskTrack(Args args) {
    const DataNode answer = mTrack ? mTrack->Offer(args.Message()) : DataNode::Unhandled();
    return answer.Type() == kDataUnhandled ? DataNode("invalid") : answer;
}

PitchArrow* VocalTrackDir::Arrow(int part) const { return IsPart(part) ? mArrows[part].Ptr() : nullptr; }
SingerArrow* VocalTrackDir::GetPitchArrow(int part) { return Arrow(part); }

// ---- Coming and going

void VocalTrackDir::Reset() {
    SyncObjects();
    RovuTrack::Reset();
    if (!mConfiguration) mConfiguration = FindObject("vocals_bottom");
    if (mConfiguration) {
        SetConfiguration(mConfiguration);
        ConfigPanels();
    }
    for (PitchArrow* arrow : mArrows)
        if (arrow) arrow->Reset(mArrowFx);
    Show(this, "tubes_tolv.grp", false);
    if (mTrack) mTrack->RefreshPlayerHUD();
}

void VocalTrackDir::TrackReset() {
    SyncObjects();
    if (mTrack) {
        for (auto& line : mTexts)
            for (RndText* text : line)
                if (text) text->SetText("");
        for (PitchArrow* arrow : mArrows)
            if (arrow) arrow->Clear();
    }
    Fire(mPlayerFeedback, "setup_vocal.trig");
    TellType(mTambourineSmasher, Message("reset"));
    UpdateFade();
    if (!StartsFailed()) EnablePlayer();
    mIsolationDirty = true;
}

void VocalTrackDir::PlayIntro() {
    if (!StartsFailed()) {
        Fire(mIntroTrig);
        ClearParticles();
    }
    RovuTrack::PlayIntro();
}

void VocalTrackDir::ClearParticles() {
    for (PitchArrow* arrow : mArrows)
        if (arrow) arrow->ClearParticles();
}

void VocalTrackDir::Extend(bool immediately) {
    Reset();
    auto* const intro = TryFind<RndTransAnim>("intro.tnm");
    if (intro && immediately)
        intro->SetFrame(intro->EndFrame(), 1);
    else if (intro)
        Play(intro, intro->StartFrame(), intro->EndFrame());
}

void VocalTrackDir::Retract(bool immediately) {
    RovuTrack::Retract(immediately);
    if (immediately) ClearParticles();
}

void VocalTrackDir::TutorialReset() {
    ShowFrame(this, "freestyle_wave_show.anim", 0);
    ShowFrame(this, "spotlight_phrase_success.grp", 2000);
    auto* const meter = TryFind<StreakMeter>("streak_meter_vox_top");
    if (!meter) return;
    ShowFrame(meter, "flash.anim", 11);
    ShowFrame(meter, "star_power.panim", 10);
    if (auto* sparks = meter->TryFind<RndParticleSys>("star_power.part")) sparks->FreeAllParticles();
}

// Singers elsewhere have no arrows here, so their track scrolls by without a window for pitch.
void VocalTrackDir::SetPlayerLocal(float) {
    if (IsRemote()) return SetupNetVocals();
    if (auto* environ = TryFind<RndEnviron>("track.env")) environ->mFadeMax = 1;
    if (!mPlayerFeedback) return;
    if (auto* environ = mPlayerFeedback->TryFind<RndEnviron>("environ.env")) environ->mFadeMax = 1;
}

void VocalTrackDir::SetupNetVocals() {
    if (!mTrack) return;
    constexpr int kScrolling = 1;
    mTrack->Init();
    mTrack->SetVocalStyle(kScrolling);
    UpdateConfiguration();
}

void VocalTrackDir::SetPerformanceMode(bool on) {
    for (const char* group : {"main.grp", "lyrics.grp", "lyrics_harmony.grp"}) Show(this, group, !on);
    RovuTrack::SetPerformanceMode(on);
}

// ---- Play

void VocalTrackDir::Deploy() {
    RovuTrack::Deploy();
    PopupHelp("deploy", false);
}

void VocalTrackDir::SpotlightPhraseSuccess() {
    if (mStarPowerMeter) {
        Fire(mTrack && mTrack->IsDeployingOverdrive() ? mSpotlightSparkles : mSpotlightSuccess);
        Tell(mStarPowerMeter, Message("energy_added"));
    }
    RovuTrack::SpotlightPhraseSuccess();
}

// A failing singer is warned each time anew.
void VocalTrackDir::RefreshCrowdRating(float rating, CrowdMeterState state) {
    if (state != kCrowdMeterFailing) return;
    if (mCrowdWarning) Fire(this, "indv_player_warning.trig");
    SetCrowdRating(rating, state);
}

static Symbol GetRating(int rating) {
    return rating >= 0 && rating < kRatings ? Symbol(MakeString("vox_rating_%d", rating)) : Symbol();
}

// Ratings above the perfect one say that two or three parts were good.
void VocalTrackDir::ShowPhraseFeedback(int rating, bool deploying) {
    ShowPhraseFeedback(rating, -1, -1, deploying);
}

void VocalTrackDir::ShowPhraseFeedback(int lead, int harmony1, int harmony2, bool quiet) {
    int parts = mStreakMeter ? mStreakMeter->NumActiveParts() : 1;
    if (mTrack) parts = std::min(parts, mTrack->NumSingers());
    const int perfect = (lead == kPerfect) + (harmony1 == kPerfect) + (harmony2 == kPerfect);
    if (mPhraseFeedback)
        mPhraseFeedback->SetTextToken(parts > 1 && perfect == parts ? "perfect_harmony" : GetRating(lead));
    if (mStreakMeter) mStreakMeter->ShowPhraseFeedback(lead, quiet);
    Fire(mPhraseFeedbackTrig);
    if (mTrack && mTrack->InTambourinePhrase()) SetTambourine(true);
}

void VocalTrackDir::UpdateVocalMeters(bool lead, bool harmony1, bool harmony2, bool force) {
    SetPartActive(0, lead);
    SetPartActive(1, harmony1);
    SetPartActive(2, harmony2);
    if (force && mStreakMeter) mStreakMeter->ForceFadeInactiveParts();
}

void VocalTrackDir::SetNumParts(int parts) {
    if (mStreakMeter) mStreakMeter->SetNumParts(parts);
}
void VocalTrackDir::SetPartActive(int part, bool active) {
    if (mStreakMeter) mStreakMeter->SetPartActive(part, active);
}
void VocalTrackDir::SetPartPct(int part, float fraction, bool sparks) {
    if (mStreakMeter) mStreakMeter->SetPartPct(part, fraction, sparks);
}
void VocalTrackDir::SetStreakPct(float fraction) {
    if (mStreakMeter) mStreakMeter->SetWipe(fraction);
}

void VocalTrackDir::CanChat(bool on) { Fire(TryFind<RndDir>("chat"), on ? "show.trig" : "hide.trig"); }

void VocalTrackDir::SetTambourine(bool on) {
    Fire(on ? mTambourineShow : mTambourineHide);
    TellType(mTambourineSmasher, Message("reset"));
}
void VocalTrackDir::TambourineNote() { Tell(mPopup, Message("tambourine_note")); }
void VocalTrackDir::Tambourine(Symbol event) { Tell(mTambourineSmasher, Message(event)); }

void VocalTrackDir::SortArrowFx() {
    if (mArrowFx && std::any_of(mArrows.begin(), mArrows.end(), PitchArrow::NeedSort)) mArrowFx->SortDraws();
}

// ---- As an object

void VocalTrackDir::SyncObjects() {
    RndDir::SyncObjects();
    for (int part = 0; part < kParts; ++part) {
        FindMissing(this, mArrows[part], MakeString("pitch_arrow_%d", part + 1));
        FindMissing(this, TubeAt(kTubeBack, part).group, MakeString("back%d.grp", part));
        FindMissing(this, TubeAt(kTubeFront, part).group, MakeString("front%d.grp", part));
        FindMissing(this, TubeAt(kTubeGlow, part).group, MakeString("glow%d.grp", part));
        FindMissing(this, TubeAt(kTubePhoneme, part).group, MakeString("phoneme%d.grp", part));
    }
    FindMissing(this, TubeAt(kTubeSpotlight, 0).group, "spotlight.grp");
    FindMissing(this, mArrowFx, "arrow_fx_draw.grp");
    FindMissing(this, mTambourineSmasher, "tambourine_smasher");
    FindMissing(this, mTambourineShow, "tambourine_now_show.trig");
    FindMissing(this, mTambourineHide, "tambourine_now_hide.trig");
    FindMissing(this, mBeatAnims, "beat_anims.grp");
}
