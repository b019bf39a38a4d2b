#include "meta/training/TutorialPanel.h"

#include "beatmatch/MasterAudio.h"
#include "core/Config.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Rand.h"
#include "core/Task.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GemPlayer.h"
#include "game/RovuUserMgr.h"
#include "synth/Synth.h"
#include "track/GemTrack.h"

const Messages<TutorialPanel> TutorialPanel::kMessages = {
    // The lesson
    {"set_state", &TutorialPanel::SetTutorialState},
    {"set_next_state", &TutorialPanel::SetNextState},
    {"set_next_state_string",
     [](TutorialPanel& panel, Args args) { panel.mNextState = GetTutorialStateFromString(args.Str(0)); }},
    {"get_tutorial_state", &TutorialPanel::GetTutorialState},
    {"get_state_string", [](TutorialPanel& panel) { return GetTutorialStateString(panel.mState); }},
    {"get_next_state_string", [](TutorialPanel& panel) { return GetTutorialStateString(panel.mNextState); }},
    {"skip_state", &TutorialPanel::SkipState},
    {"get_lesson", [](TutorialPanel& panel) { return panel.mLesson.Ptr(); }},
    {"set_lesson", [](TutorialPanel& panel, Args args) { panel.mLesson = args.Obj<TutorialLesson>(0); }},
    {"get_challenge", [](TutorialPanel& panel) { return panel.mChallenge.Ptr(); }},
    {"set_challenge",
     [](TutorialPanel& panel, Args args) { panel.mChallenge = args.Obj<TutorialChallenge>(0); }},
    {"set_timeline_name", [](TutorialPanel& panel, Args args) { panel.mTimelineName = args.Sym(0); }},
    {"reload_timeline", &TutorialPanel::ReloadTimeline},
    {"reload_level", &TutorialPanel::ReloadLevel},
    {"tutorial_seconds", &TutorialPanel::TutorialSeconds},

    // Voice
    {"play_vo", [](TutorialPanel& panel, Args args) { panel.PlayVO(args.Str(0)); }},
    {"is_vo_playing", [](TutorialPanel& panel) { return panel.mVoice && panel.mVoice->HasStream(); }},
    {"reset_vo",
     [](TutorialPanel& panel) {
         if (panel.mVoice) panel.mVoice->Abort();
     }},
    {"pause_vo",
     [](TutorialPanel& panel) {
         if (panel.mVoice) panel.mVoice->SetPaused(true);
     }},
    {"unpause_vo",
     [](TutorialPanel& panel) {
         if (panel.mVoice) panel.mVoice->SetPaused(false);
     }},
    {"get_vo_duration", [](TutorialPanel& panel,
                           Args args) { return panel.mVoice ? panel.mVoice->GetDuration(args.Str(0)) : 0; }},

    // The player
    {"enable_controller", &TutorialPanel::EnableController},
    {"disable_controller", &TutorialPanel::DisableController},
    {"reset_controller",
     [](TutorialPanel& panel) {
         if (panel.GetState() == kUp) panel.SetupJoypadMapping();
     }},
    {"set_tutorial_user", [](TutorialPanel& panel, Args args) { panel.mUser = args.Obj<LocalRovuUser>(0); }},
    {"get_tutorial_user", &TutorialPanel::GetTutorialUser},
    {"set_uses_harmony", &TutorialPanel::SetUsesHarmony},

    // Sound
    {"setup_fader",
     [](TutorialPanel& panel) {
         if (TheGame) TheGame->AddMusicFader(panel.mSongFader.get());
     }},
    {"set_song_volume", [](TutorialPanel& panel, Args args) { panel.mSongFader->SetVal(args.Float(0)); }},
    {"set_sfx_volume", [](TutorialPanel&, Args args) { TheSynth->SfxFader()->SetVal(args.Float(0)); }},
    {"fade_song_out", [](TutorialPanel& panel, Args args) { panel.FadeSong(-30, args.Float(0)); }},
    {"fade_song_in", [](TutorialPanel& panel, Args args) { panel.FadeSong(0, args.Float(0)); }},
    {"fade_song_down", [](TutorialPanel& panel, Args args) { panel.FadeSong(-10, args.Float(0)); }},
    {"fade_song_silent", [](TutorialPanel& panel, Args args) { panel.FadeSong(kDbSilence, args.Float(0)); }},
    {"start_ambient_loop", &TutorialPanel::StartAmbientLoop},
    {"stop_ambient_loop", &TutorialPanel::StopAmbientLoop},
    {"pause_ambient_loop", &TutorialPanel::PauseAmbientLoop},
    {"mute_all_tracks",
     [](TutorialPanel&) {
         if (TheGame) TheGame->GetAudio()->MuteAllTracks();
     }},
    {"unmute_all_tracks",
     [](TutorialPanel&) {
         if (TheGame) TheGame->GetAudio()->UnmuteAllTracks();
     }},
    {"start_autoplay_bre", &TutorialPanel::StartAutoplayBRE},
    {"stop_autoplay_bre", &TutorialPanel::StopAutoplayBRE},

    // The road
    {"get_gem_time", &TutorialPanel::GetGemTime},
    {"get_gem_track_dir",
     [](TutorialPanel&) -> Yrn::Object* {
         const GemTrack* const track = GetTutorialGemTrack();
         return track ? track->GetDir() : nullptr;
     }},
    {"point_arrow", &TutorialPanel::PointArrow},
    {"remove_arrow",
     [](TutorialPanel& panel, Args args) { panel.mArrows.RemoveArrow(args.Obj<RndTransformable>(0)); }},
    {"point_gem_arrow", &TutorialPanel::PointGemArrow},
    {"remove_gem_arrow",
     [](TutorialPanel& panel, Args args) { panel.mArrows.RemoveGemArrow(args.Int(0), args.Int(1)); }},
    {"clear_all_arrows", [](TutorialPanel& panel) { panel.mArrows.ClearAllArrows(); }},

    // What leads a singer by ear
    {"update_guide_track", &TutorialPanel::UpdateGuideTrack},
    {"pause_guide_track", &TutorialPanel::PauseGuideTrack},
    {"unpause_guide_track", &TutorialPanel::UnpauseGuideTrack},
    {"enable_guide_track", &TutorialPanel::EnableGuideTrack},
    {"modify_guide_pitch", &TutorialPanel::ModifyGuidePitch},
};
const Properties<TutorialPanel> TutorialPanel::kProperties = {};

TutorialPanel::TutorialPanel() : mSongFader(Yrn::Object::New<Fader>()) {}
TutorialPanel::~TutorialPanel() = default;

// ---- Voice

void TutorialPanel::Load() {
    UIPanel::Load();
    mVoice = std::make_unique<VoiceMgr>(SystemConfig("sound", "tutorial"));
}

void TutorialPanel::Unload() {
    mVoice.reset();
    UIPanel::Unload();
}

// Takes the place of the line that is playing. Left-handed players hear a line of their own where there is
// one.
void TutorialPanel::PlayVO(Symbol name) {
    if (!mVoice) return;
    mVoice->Abort();
    if (name == Symbol()) return;
    const Symbol lefty = MakeString("%s_lefty", name);
    mVoice->Play(IsLefty() && mVoice->HasEvent(lefty) ? lefty : name);
}

// ---- The player

bool TutorialPanel::IsLefty() const { return mUser && mUser->GetGameplayOptions()->GetLefty(); }

// Drummers' pads count as they lie: the script knows which lanes are mirrored.
void TutorialPanel::SetupJoypadMapping() {
    mController.reset();
    if (!mUser || !TheGameConfig) return;
    const bool lefty = IsLefty() && mUser->GetControllerType() != kControllerDrum;
    const Symbol type = TheGameConfig->GetController(mUser);
    if (const DataArray* const config = SystemConfig("beatmatcher", "controller", type))
        mController.reset(NewController(mUser, config, this, false, lefty));
}

void TutorialPanel::EnableController() {
    if (mController) mController->Disable(false);
    if (TheGame) TheGame->BlockInput(false);
    Player* const player = mUser ? mUser->GetPlayer() : nullptr;
    if (!player) return;
    player->SetPaused(false);
    player->EnableController();
}

void TutorialPanel::DisableController() {
    if (mController) mController->Disable(true);
    if (TheGame) TheGame->BlockInput(true);
    Player* const player = mUser ? mUser->GetPlayer() : nullptr;
    if (!player) return;
    player->SetPaused(true);
    player->DisableController();
}

// Whoever sings takes part first.
void TutorialPanel::SetUsesHarmony(bool harmony) {
    RovuUser* const singer = TheRovuUserMgr ? TheRovuUserMgr->GetParticipantByIndex(0) : nullptr;
    if (singer) singer->SetPreferredScoreType(harmony ? kScoreHarmony : kScoreVocals);
}

// ---- The ambient sound

void TutorialPanel::FindAmbientCue() {
    mAmbientPlaying = false;
    mAmbientCue = LoadedDir() ? LoadedDir()->Find<Sfx>("tutorial_amb.cue") : nullptr;
}

void TutorialPanel::StartAmbientLoop() {
    if (mAmbientPlaying || !mAmbientCue) return;
    mAmbientPlaying = true;
    mAmbientCue->Play(0, 0, 0);
}

void TutorialPanel::StopAmbientLoop() {
    if (mAmbientPlaying && mAmbientCue) mAmbientCue->Stop(false);
    mAmbientPlaying = false;
}

void TutorialPanel::PauseAmbientLoop(bool pause) {
    if (mAmbientPlaying && mAmbientCue) mAmbientCue->Pause(pause);
}

// ---- Fills that play themselves

void TutorialPanel::StartAutoplayBRE(float maxInterval, bool drumSounds) {
    mAutoplay = {true, drumSounds, maxInterval, {}, 5};
    for (int lane = 0; lane < kNumLanes; ++lane) GenerateAutoplayBRETimes(lane);
}

void TutorialPanel::StopAutoplayBRE() { mAutoplay = {}; }

void TutorialPanel::GenerateAutoplayBRETimes(int lane) {
    mAutoplay.mNext[lane] = mSeconds + RandomFloat(0, mAutoplay.mMaxInterval);
}

void TutorialPanel::PollAutoplayBRE(int lane) {
    auto* const player = TheGame ? dynamic_cast<GemPlayer*>(TheGame->GetActivePlayer(0)) : nullptr;
    if (!player || mAutoplay.mNext[lane] >= mSeconds) return;
    ++mAutoplay.mGem;
    const int track = player->GetTrackNum(); // of the chart, as the mixer counts them too
    player->FillSwing(track, mAutoplay.mGem, lane, -1, true, false);
    TheGame->GetAudio()->FillSwing(track, mAutoplay.mGem, lane, -1, true, false);
    if (mAutoplay.mDrumSounds) player->PlayDrum(lane, lane, 0, Symbol(), 0);
    GenerateAutoplayBRETimes(lane);
}

// ---- Arrows and notes

void TutorialPanel::PointArrow(ArrowDirection direction, RndTransformable* target, float distance) {
    mArrows.PointArrow(LoadedDir(), direction, target, distance);
}

void TutorialPanel::PointGemArrow(ArrowDirection direction, int gem, int slot, float distance) {
    mArrows.PointGemArrow(LoadedDir(), direction, gem, slot, distance);
}

float TutorialPanel::GetGemTime(int gem) const {
    const GemTrack* const track = GetTutorialGemTrack();
    const GemManager* const gems = track ? track->GetGemManager() : nullptr;
    return gems && gems->IsGem(gem) ? gems->GetGem(gem).Start() : 0;
}
