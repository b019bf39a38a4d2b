#include "hud/RovuTrack.h"

#include "core/MakeString.h"
#include "core/Record.h"
#include "game/SongFilm.h"
#include "hud/CrowdMeterIcon.h"
#include "hud/RovuCrowdMeter.h"
#include "hud/TrackPanelDirBase.h"
#include "render/EventTrigger.h"

namespace {

constexpr int kRovuTrackRevision = 1; // 1: the meters stand first

constexpr int kPlainMaxMultiplier = 4;
constexpr int kSuperMultiplier = 5;

// Reads a field that is kept as it was when the scene around it has said something else.
template <class T> void SyncUnless(bool discard, Record& record, T& field) {
    if (discard)
        record.Skip<T>();
    else
        record(field);
}

} // namespace

const Messages<RovuTrack> RovuTrack::kMessages = {
    // Coming and going
    {"init",
     [](RovuTrack& track, Args args) {
         track.SetParent(args.Obj(0));
         track.Reset();
     }},
    {"reset", &RovuTrack::Reset},
    {"track_reset", &RovuTrack::TrackReset},
    {"tut_reset", &RovuTrack::TutorialReset},
    {"play_intro", &RovuTrack::PlayIntro},
    {"retract", [](RovuTrack& track) { track.Retract(false); }},
    {"immediate_retract", [](RovuTrack& track) { track.Retract(true); }},
    {"setup_player_intro", &RovuTrack::SetupPlayerIntro},
    {"setup_crowd_meter", &RovuTrack::SetupCrowdMeter},
    {"set_player_local", &RovuTrack::SetPlayerLocal},

    // The player
    {"has_net_player", &RovuTrack::HasNetPlayer},
    {"has_local_player", &RovuTrack::HasLocalPlayer},
    {"get_player_difficulty", &RovuTrack::GetPlayerDifficulty},

    // Play
    {"set_multiplier", &RovuTrack::SetMultiplier},
    {"set_streak",
     [](RovuTrack& track, Args args) { track.SetStreak(args.Int(0), args.Int(1), args.Int(2), false); }},
    {"streak_broken", [](RovuTrack& track) { track.BreakStreak(false); }},
    {"super_streak", [](RovuTrack& track, Args args) { track.SuperStreak(args.Bool(0), false); }},
    {"deploy", &RovuTrack::Deploy},
    {"stop_deploy", &RovuTrack::StopDeploy},
    {"spotlight_fail", [](RovuTrack& track) { track.SpotlightFail(false); }},
    {"spotlight_fail_guilty", [](RovuTrack& track) { track.SpotlightFail(true); }},
    {"fill_reset", &RovuTrack::FillReset},
    {"set_tambourine", &RovuTrack::SetTambourine},
    {"popup_help", &RovuTrack::PopupHelp},

    // Failing
    {"disable_player", &RovuTrack::DisablePlayer},
    {"enable_player", &RovuTrack::EnablePlayer},
    {"save_player", &RovuTrack::SavePlayer},
    {"failed_task", &RovuTrack::FailedTask},
    {"player_disabled", &RovuTrack::PlayerDisabled},
    {"player_saved", &RovuTrack::PlayerSaved},

    // The end
    {"enter_coda", &RovuTrack::EnterCoda},
    {"coda_blown", [](RovuTrack& track) { track.CodaFail(false); }},
    {"coda_fail", [](RovuTrack& track) { track.CodaFail(true); }},
    {"coda_success", &RovuTrack::CodaSuccess},
    {"game_won", &RovuTrack::GameWon},
    {"game_won_finale", &RovuTrack::GameWon},
    {"game_over", &RovuTrack::GameOver},
};

const Properties<RovuTrack> RovuTrack::kProperties = {
    {"instrument", &RovuTrack::mInstrument},
    {"disabled", &RovuTrack::mDisabled},
    {"simulated_net", &RovuTrack::mSimulatedNet},
    {"player_intro", &RovuTrack::mPlayerIntro},
    {"star_power_meter", &RovuTrack::mStarPowerMeter},
    {"streak_meter", &RovuTrack::mStreakMeter},
    {"popup_object", &RovuTrack::mPopup},
    {"player_feedback", &RovuTrack::mPlayerFeedback},
    {"failed_feedback", &RovuTrack::mFailedFeedback},
    {"parent", &RovuTrack::mTrack},
    {"retract_trig", &RovuTrack::mRetractTrig},
    {"reset_trig", &RovuTrack::mResetTrig},
    {"deploy_trig", &RovuTrack::mDeployTrig},
    {"stop_deploy_trig", &RovuTrack::mStopDeployTrig},
    {"intro_trig", &RovuTrack::mIntroTrig},
};

void RovuTrack::SetParent(Yrn::Object* track) {
    if (track) mTrack = dynamic_cast<TrackInterface*>(track);
}

// A player who was saved plays again when the song comes back to him, and nobody but the player knows when.
void RovuTrack::ListenToPlayer() {
    const DataNode player = mTrack ? mTrack->Offer(Message("player")) : DataNode(0);
    if (player.Type() != kDataObject) return;
    if (auto* source = dynamic_cast<MsgSource*>(player.LiteralObj()))
        source->AddSink(ThisDir(), "enable_player");
}

TrackPanelDirBase* RovuTrack::MyTrackPanelDir() { return dynamic_cast<TrackPanelDirBase*>(ThisDir()->Dir()); }

RovuCrowdMeter* RovuTrack::GetCrowdMeter() {
    TrackPanelDirBase* const panel = GameModeHas("update_crowd_meter") ? MyTrackPanelDir() : nullptr;
    return panel ? panel->GetCrowdMeter() : nullptr;
}

// ---- Coming and going

void RovuTrack::Reset() {
    ListenToPlayer();
    ResetMeters();
    ResetFeedback();
    ClearFinaleHelp();
    if (mTrack) {
        mTrack->SetBonusGems(false);
        FillReset();
    }
    if (!mResetTrig) mResetTrig = ThisDir()->TryFind<EventTrigger>("reset.trig");
    Fire(mResetTrig);
    mCrowdWarning = false;
    TrackReset();
    StopDeploy();
    if (mStreakMeter) {
        mStreakMeter->SetRovuMultiplier(1);
        mStreakMeter->EndOverdrive();
    }
    ResetPopup();
    UpdatePopupHelp();
    SetupPlayerIntro();
    if (mTrack && mTrack->InGame()) SetupCrowdMeter();
}

void RovuTrack::ResetMeters() {
    const bool hasPlayer = mTrack && mTrack->HasPlayer();
    if (mStarPowerMeter) {
        TellType(mStarPowerMeter, Message("reset"));
        if (hasPlayer && !mNoOverdrive) mStarPowerMeter->SetShowing(true);
        if (mTrack) mTrack->SetCanDeploy(false);
    }
    if (mStreakMeter) {
        mStreakMeter->Reset();
        if (hasPlayer) {
            mStreakMeter->SetShowing(true);
            SetMaxMultiplier(kPlainMaxMultiplier);
        }
    }
}

void RovuTrack::ResetFeedback() {
    TellType(mPlayerFeedback, Message("reset"));
    if (!mFailedFeedback) return;
    TellType(mFailedFeedback, Message("reset"));
    if (mTrack && mTrack->GetNoBackFromBrink())
        mFailedFeedback->SetProperty(Symbol("no_saving"), DataNode(1));
    mFailedTask.Cancel();
}

void RovuTrack::SetupPlayerIntro() {
    if (!mPlayerIntro) return;
    TellType(mPlayerIntro, Message("reset"));
    if (mTrack) mTrack->SetUserNameLabel(mPlayerIntro, "player_name.lbl");
    TellType(mPlayerIntro, Message("set_icon", GetTrackIcon()));
}

void RovuTrack::SetupCrowdMeter() {
    RovuCrowdMeter* const meter = GetCrowdMeter();
    if (!meter || meter->Disabled()) return;
    if (CrowdMeterIcon* icon = meter->Icon(GetTrackInstrument(mInstrument))) icon->SetIcon(GetTrackIcon());
}

void RovuTrack::PlayIntro() {
    if (StartsFailed()) {
        DisablePlayer(0);
    } else if (mPlayerIntro && mTrack && !mTrack->InGameMode("practice")) {
        Tell(mPlayerIntro, Message(IsRemote() ? "intro_remote" : "intro"));
        if (mTrack->PlayerDisconnected()) DisablePlayer(0);
    }
    if (mTrack) {
        constexpr float kIntroMs = 1000;
        mTrack->RefreshPlayerHUD();
        mTrack->SetPlayingIntro(kIntroMs);
    }
    mIntroPlayed = true;
}

void RovuTrack::Retract(bool immediately) {
    if (immediately) {
        Reset();
        Fire(ThisDir(), "immediate_retract.trig");
    } else {
        if (!mRetractTrig) mRetractTrig = ThisDir()->TryFind<EventTrigger>("retract.trig");
        Fire(mRetractTrig);
        TellType(mPlayerFeedback, Message("reset"));
    }
    mIntroPlayed = false;
}

void RovuTrack::SetPerformanceMode(bool on) {
    mPerformanceMode = on;
    UpdatePopupHelp();
}

void RovuTrack::SetNetTalking(bool talking) {
    TellType(mPlayerIntro, Message(talking ? "talk" : "talk_stop"));
}

// ---- Streaks

void RovuTrack::SetMaxMultiplier(int max) {
    mMaxMultiplier = max;
    if (mStreakMeter) mStreakMeter->SetMaxMultiplier(max);
}

void RovuTrack::CombineStreakMultipliers(bool combine) {
    if (mStreakMeter) mStreakMeter->SetShowRovuMultiplier(combine);
}

// Whether the meter took it as something new.
bool RovuTrack::ShowMultiplier(int multiplier) {
    return multiplier > 0 && mStreakMeter && mStreakMeter->SetMultiplier(multiplier);
}

void RovuTrack::SetStreak(int, int multiplier, int, bool immediately) {
    ShowMultiplier(multiplier);
    if (multiplier == mMaxMultiplier || multiplier >= kSuperMultiplier) SuperStreak(true, immediately);
}

void RovuTrack::BreakStreak(bool immediately) {
    const bool dropped = ShowMultiplier(1);
    if (mStreakMeter) mStreakMeter->BreakStreak(dropped);
    SuperStreak(false, immediately);
    mSuperStreak = false;
}

void RovuTrack::SuperStreak(bool on, bool) {
    if (on && !mSuperStreak && mStreakMeter) mStreakMeter->GlowBlue();
    mSuperStreak = on;
}

void RovuTrack::RefreshStreakMeter(int streak, int multiplier, int notesPerStep) {
    if (!mStreakMeter) return;
    mStreakMeter->SetRovuMultiplier(1);
    BreakStreak(true);
    SetStreak(streak, multiplier, notesPerStep, true);
}

// ---- Band energy

void RovuTrack::Deploy() {
    Fire(mDeployTrig);
    if (RovuCrowdMeter* meter = GetCrowdMeter()) meter->Deploy(GetTrackInstrument(mInstrument));
    if (mStreakMeter) {
        if (mTrack && mTrack->HasPlayer()) mStreakMeter->SetRovuMultiplier(mTrack->GetRovuMultiplier());
        mStreakMeter->Overdrive();
    }
    if (mTrack) mTrack->SetCanDeploy(false);
}

void RovuTrack::StopDeploy() {
    Fire(mStopDeployTrig);
    if (RovuCrowdMeter* meter = GetCrowdMeter()) meter->StopDeploy(GetTrackInstrument(mInstrument));
    if (!mStreakMeter) return;
    if (mTrack && mTrack->HasPlayer()) mStreakMeter->SetRovuMultiplier(mTrack->GetRovuMultiplier());
    mStreakMeter->EndOverdrive();
}

void RovuTrack::RefreshOverdrive(float energy, bool ready) {
    if (!mStarPowerMeter || mNoOverdrive) return;
    Tell(mStarPowerMeter, Message("force_set_energy", energy, Symbol(ready ? "ready" : "none"), mInstrument));
    if (mTrack) mTrack->SetCanDeploy(ready);
}

void RovuTrack::SetNoOverdrive() {
    mNoOverdrive = true;
    Tell(mStarPowerMeter, Message("set_no_overdrive"));
    if (mTrack) mTrack->SetCanDeploy(false);
}

// ---- Time and the crowd

void RovuTrack::StartPulseAnims(float delay) {
    constexpr float kTwoBeats = 960;
    PlayPulse(mBeatAnims, RndAnimatable::kRateBeatFine, kTwoBeats, delay);
    if (mStarPowerMeter)
        PlayPulse(mStarPowerMeter->TryFind<RndGroup>("pulse_anim.grp"), RndAnimatable::kRateBeat, 1, delay);
}

void RovuTrack::SetCrowdRating(float rating, CrowdMeterState state) {
    RovuCrowdMeter* const meter = GetCrowdMeter();
    if (!meter || meter->Disabled()) return;
    const TrackInstrument instrument = GetTrackInstrument(mInstrument);
    meter->SetVal(instrument, rating);
    if (state == kCrowdMeterUnchanged) return;
    meter->SetPlayerIconState(instrument, state);
    WarnOfCrowd(state);
}

// Beginners on easy are spared that. Whoever has failed stays in danger until somebody brings them back.
void RovuTrack::WarnOfCrowd(CrowdMeterState state) {
    if (state == kCrowdMeterFailed || !mTrack || mTrack->IsNoFailActive()) return;
    if (mTrack->GetPlayerDifficulty() == kDifficultyEasy && !mTrack->InGameMode("tutorial")) return;
    const bool fails = state == kCrowdMeterFailing;
    if (!fails || !mTrack->PlayerDisabled()) SetCrowdWarning(fails);
}

// The whole picture tells it, too, for as long as anybody is about to fail.
void RovuTrack::SetCrowdWarning(bool on) {
    if (on == mCrowdWarning) return;
    mCrowdWarning = on;
    Fire(ThisDir(), on ? "indv_player_warning.trig" : "indv_player_warning_off.trig");
    if (!IsAnotherInDanger()) SignalFilmLook(on ? "crowd_good_to_bad" : "crowd_bad_to_good");
}

bool RovuTrack::IsAnotherInDanger() {
    for (ObjDirItr<RovuTrack> track(ThisDir()->Dir(), false); track; ++track)
        if (&*track != this && track->mCrowdWarning) return true;
    return false;
}

// ---- Help

void RovuTrack::PopupHelp(Symbol topic, bool on) {
    if (on == (topic == mShownPopup) || !mPopup || !mTrack || (on && mTrack->PlayerDisabled())) return;
    Tell(mPopup, Message("help", topic, static_cast<int>(on), mInstrument));
    mShownPopup = on ? topic : Symbol();
}

void RovuTrack::ResetPopup() {
    if (!mPopup) return;
    if (!mShownPopup.Null()) PopupHelp(mShownPopup, false);
    Fire(mPopup, "reset.trig");
}

void RovuTrack::UpdatePopupHelp() {
    if (!mPopup || !mTrack) return;
    const bool disabled = mTrack->ShouldDisablePopupHelp() || mPerformanceMode;
    mPopup->SetProperty(Symbol("popup_help_disabled"), DataNode(static_cast<int>(disabled)));
}

void RovuTrack::PlayerDisabled() {
    if (mTrack) mTrack->DTSPopup(true);
}
void RovuTrack::PlayerSaved() {
    if (mTrack) mTrack->DTSPopup(false);
}

// ---- In the track scene's record

void RovuTrack::SyncTrackRecord(Record& record, bool proxy, bool vocals) {
    const int revision = record.Revision(kRovuTrackRevision);
    const bool keep = record.Loading() && !record.Copying() && gLoadingProxyFromDisk;
    SyncUnless(keep, record, mSimulatedNet);
    SyncUnless(keep, record, mInstrument);
    if (!proxy && revision > 0) record(mStarPowerMeter, mStreakMeter);
    if (!proxy || !vocals) {
        record(mPlayerIntro);
        if (revision == 0) record(mStarPowerMeter, mStreakMeter);
        record(mPopup, mPlayerFeedback, mFailedFeedback);
    }
    if (!proxy) record(mRetractTrig, mResetTrig, mDeployTrig, mStopDeployTrig, mIntroTrig);
}

void RovuTrack::CopyTrack(const RovuTrack* from) {
    Record::CopyFields(*from, *this,
                       [](RovuTrack& each, Record& record) { each.SyncTrackRecord(record, false, false); });
    mDisabled = from->mDisabled;
    mEndgameFeedback = from->mEndgameFeedback;
}
