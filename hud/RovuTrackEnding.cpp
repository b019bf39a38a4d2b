// How a player's song ends, well or badly: failing and rescue, solos, the big ending, the finale.
#include "hud/RovuTrack.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "hud/EndingBonus.h"
#include "hud/TrackPanelDirBase.h"
#include "platform/OS.h"
#include "ui/UILabel.h"

// ---- Failing and rescue

// A player who failed may still leave, and one who had failed before the song began is shown so each time.
void RovuTrack::DisablePlayer(int timesFailed) {
    const bool disconnected = mTrack && mTrack->PlayerDisconnected();
    if (disconnected) SetCrowdWarning(false);
    if (mDisabled && disconnected && mFailedFeedback) {
        TellType(mFailedFeedback, Message("reset"));
        mDisconnectTask.Send(mFailedFeedback, Message("disconnected"), 0);
    }
    if (mDisabled && !disconnected && !StartsFailed()) return;

    Fire(ThisDir(), "bfb_failed.trig");
    TellType(mPlayerFeedback, Message("reset"));
    ResetPopup();
    mDisabled = true;
    if (mTrack) mTrack->SetGemsEnabled(-1);
    if (TrackPanelDirBase* panel = MyTrackPanelDir()) panel->DisablePlayer(mInstrument, disconnected);
    constexpr float kLetItSink = 1;
    mFailedTask.Send(ThisDir(), Message("failed_task", static_cast<int>(disconnected), timesFailed),
                     kLetItSink);
}

void RovuTrack::FailedTask(bool disconnected, int timesFailed) {
    if (!mFailedFeedback) return;
    if (mInstrument != "vocals" && HasLocalPlayer()) Tell(mPlayerIntro, Message("icon_show"));
    Tell(mFailedFeedback, disconnected ? Message("disconnected") : Message("failed", timesFailed));
}

void RovuTrack::EnablePlayer() {
    if (!mDisabled) return;
    mFailedTask.Cancel();
    Fire(ThisDir(), "bfb_reset.trig");
    mDisabled = false;
    if (TrackPanelDirBase* panel = MyTrackPanelDir()) panel->EnablePlayer(mInstrument);
}

void RovuTrack::SavePlayer() {
    if (!mDisabled) return;
    mFailedTask.Cancel();
    Fire(ThisDir(), "bfb_saved.trig");
    if (mFailedFeedback) {
        if (mInstrument != "vocals" && HasLocalPlayer()) Tell(mPlayerIntro, Message("icon_hide"));
        Tell(mFailedFeedback, Message("saved"));
    }
    if (mTrack) mTrack->SetGemsEnabledByPlayer();
    if (TrackPanelDirBase* panel = MyTrackPanelDir()) panel->EnablePlayer(mInstrument);
}

// ---- Energy phrases and fills

void RovuTrack::SpotlightFail(bool guilty) {
    Fire(ThisDir(), guilty ? "spotlight_fail_guilty.trig" : "spotlight_fail.trig");
}

void RovuTrack::SpotlightPhraseSuccess() {
    TrackPanelDirBase* const panel = MyTrackPanelDir();
    if (EndingBonusScene* bonus = panel ? panel->GetEndingBonus() : nullptr)
        bonus->PlayerSuccess(GetTrackInstrument(mInstrument));
}

void RovuTrack::FillReset() { Fire(ThisDir(), "solo_reset.trig"); }

// ---- Solos, in the feedback scene's box

void RovuTrack::SoloStart() {
    if (mPerformanceMode) return;
    if (mPlayerFeedback) {
        Fire(mPlayerFeedback, "reset.trig");
        Fire(mPlayerFeedback, "solo_start.trig");
        SoloHit(0);
    }
    Fire(ThisDir(), "guitar_solo_start.trig");
}

void RovuTrack::SoloHit(int percent) {
    if (mPerformanceMode || !mPlayerFeedback) return;
    if (auto* label = mPlayerFeedback->TryFind<UILabel>("solo_percent.lbl"))
        label->SetTokenFmt("me_percent_format", percent);
    ShowFrame(mPlayerFeedback, "percent_growth.tnm", percent / 10.0f);
    PlayOnce(mPlayerFeedback, "pop.tnm");
}

void RovuTrack::SoloEnd(int bonus, Symbol rating) {
    if (mPerformanceMode) return;
    if (mPlayerFeedback) {
        if (auto* label = mPlayerFeedback->TryFind<UILabel>("solo_rating.lbl")) label->SetTextToken(rating);
        if (auto* label = mPlayerFeedback->TryFind<UILabel>("score.lbl")) label->SetInt(bonus, true);
        Fire(mPlayerFeedback, "solo_end.trig");
    }
    Fire(ThisDir(), "guitar_solo_stop.trig");
}

void RovuTrack::SoloHide() { ShowEnd(mPlayerFeedback, "hide_solo.anim"); }

// ---- The big ending

void RovuTrack::EnterCoda() {
    Fire(ThisDir(), "enter_coda.trig");
    TellType(mPlayerIntro, Message("reset"));
    TellType(mFailedFeedback, Message("reset"));
    if (mStarPowerMeter) mStarPowerMeter->SetShowing(false);
    if (mStreakMeter) mStreakMeter->SetShowing(false);
}

void RovuTrack::CodaFail(bool guilty) {
    SpotlightFail(guilty);
    if (guilty) PopupHelp("rock_ending", false);
}

void RovuTrack::CodaSuccess() {
    if (TrackPanelDirBase* panel = MyTrackPanelDir()) {
        if (PlaysTogether()) {
            panel->CodaSuccess();
        } else {
            if (EndingBonus* own = panel->GetIndivEndingBonus(this)) own->Success();
            panel->H2HCodaSuccess(this);
        }
    }
    Fire(ThisDir(), "bre_success.trig");
    PopupHelp("rock_ending", false);
}

// ---- The finale, in which everybody plays along with the crowd. The help for it stays a while.

void RovuTrack::StartFinale(int64_t start) {
    mFinaleStart = start;
    GameWon();
    if (HasLocalPlayer()) TellType(mEndgameFeedback, Message("end_game_start_inst", mInstrument));
}

void RovuTrack::ClearFinaleHelp() {
    if (mFinaleStart < 0 || !mEndgameFeedback) return;
    const float shown = static_cast<float>(OSGetTime() - mFinaleStart) / kOSTicksPerSecond;
    const float left = std::max(0.0f, MinFinaleHelpSeconds() - shown);
    TheTaskMgr.Start(new MessageTask(mEndgameFeedback, Message("end_game_end")), kTaskSeconds, left);
    mFinaleStart = -1;
}

float RovuTrack::MinFinaleHelpSeconds() {
    const DataArray* const settings = SystemConfig("objects", ThisDir()->ClassName());
    float seconds = 0;
    if (settings) settings->FindData("min_finale_help_time", seconds);
    return seconds;
}

void RovuTrack::GameWon() {
    TellType(mPlayerFeedback, Message("reset"));
    GameOver();
}

void RovuTrack::GameOver() {
    TellType(mPlayerIntro, Message("reset"));
    ResetPopup();
    TellType(mFailedFeedback, Message("reset"));
    Retract(false);
    mFailedTask.Cancel();
}
