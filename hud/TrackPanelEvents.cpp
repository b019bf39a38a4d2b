// What happens on the band's HUD in the course of a song.
#include "hud/TrackPanelDir.h"

#include "hud/EndingBonus.h"
#include "platform/OS.h"
#include "render/EventTrigger.h"
#include "render/Mat.h"
#include "render/TexRenderer.h"
#include "ui/UILabel.h"

// ---- Anew

void TrackPanelDir::Reset() {
    ResetAll();
    SetMultiplier(1);
    TellType(mMultiplierScene, Message("reset"));
    if (mCrowdMeter) mCrowdMeter->Reset();
    ResetEndingBonus();
    UpdateTrackSpeed();
    ResetApplauseMeter();
    ResetPauseCountIn();
}

void TrackPanelDir::ResetAll() {
    Fire(this, "reset_all.trig");
    ForTracks([](RovuTrack& track) { track.Retract(true); });
}

void TrackPanelDir::ResetAllImmediately() {
    ShowFrame(this, "crowd_meter.tnm", 0);
    ShowFrame(this, "star_meter.tnm", 0);
    ForTracks([](RovuTrack& track) {
        ShowFrame(track.ThisDir(), track.AsVocalTrackDir() ? "intro.tnm" : "intro_anim.grp", 0);
    });
}

void TrackPanelDir::ResetEndingBonus() {
    if (!mEndingBonus) return;
    EndingBonus::Order order;
    if (mTrackPanel) {
        order = mTrackPanel->GetTrackOrder(false);
    } else {
        for (TrackInstrument each : {kInstrumentGuitar, kInstrumentDrum, kInstrumentVocals, kInstrumentBass})
            if (Plays(each)) order.push_back(each);
    }
    mEndingBonus->SetInstrumentOrder(order);
    mEndingBonus->Reset();
    ForTracks([&](RovuTrack& track) {
        mEndingBonus->SetIconText(GetTrackInstrument(track.Instrument()), track.GetTrackIcon());
    });
}

void TrackPanelDir::ResetApplauseMeter() {
    if (!mTrackPanel) return;
    const bool show = mTrackPanel->ShowApplauseMeter();
    if (show) {
        TellType(mScoreMeter, Message("reset"));
        ScaleMeter(mScoreMeter, mTrackPanel->MaxDeltaPoints(), mTrackPanel->GetTieWindow());
    }
    Show(this, "applause_meter.grp", show);
    SetScoreboardConfig(show ? "botb" : "normal");
}

void TrackPanelDir::SetScoreboardConfig(Symbol name) { TellType(mScoreboard, Message("set_config", name)); }

// ---- While the song plays

void TrackPanelDir::PlayIntro() {
    Fire(this, "intro.trig");
    ForTracks([](RovuTrack& track) { track.PlayIntro(); });
}

void TrackPanelDir::StartPulseAnims(float delay) {
    constexpr float kTwoBeats = 960;
    PlayPulse(mBeatAnims, RndAnimatable::kRateBeatFine, kTwoBeats, delay);
    if (mCrowdMeter)
        PlayPulse(mCrowdMeter->TryFind<RndGroup>("beat_anims.grp"), RndAnimatable::kRateBeatFine, kTwoBeats,
                  delay);
}

// The multiplier's scene remembers what it shows.
void TrackPanelDir::SetMultiplier(int multiplier) {
    static const Symbol kShown("last_multiplier");
    if (!mMultiplierScene) return;
    const DataNode* const shown = mMultiplierScene->TryProperty(kShown);
    if (shown && shown->LiteralInt() == multiplier) return;
    const bool band = !mTrackPanel || mTrackPanel->GetNumPlayers() > 1;
    mMultiplierScene->SetShowing(mShowRovuMultiplier && multiplier > 1 && band);
    if (!mMultiplierScene->Showing()) {
        mMultiplierScene->SetProperty(kShown, DataNode(multiplier));
        return;
    }
    Tell(mMultiplierScene, Message("set_multiplier", multiplier));
    Fire(mMultiplierTrig);
}

void TrackPanelDir::SetCrowdRating(float rating) {
    if (mCrowdMeter) mCrowdMeter->SetCrowd(rating);
}

void TrackPanelDir::SoloEnd(TrackHud& track, int bonus, Symbol award) {
    if (auto* hud = dynamic_cast<RovuTrack*>(&track)) hud->SoloEnd(bonus, award);
}

void TrackPanelDir::UnisonStart() {
    if (mEndingBonus && !mPerformanceMode) mEndingBonus->UnisonStart();
}
void TrackPanelDir::UnisonEnd() {
    if (mEndingBonus && !mPerformanceMode) mEndingBonus->UnisonEnd();
}
void TrackPanelDir::UnisonSucceed() {
    if (mEndingBonus && !mPerformanceMode) mEndingBonus->UnisonSucceed();
}

// ---- Failing and coming back

// Without the player the others cannot finish an energy phrase that all must play. Singers have their own.
void TrackPanelDir::DisablePlayer(Symbol name, bool disconnected) {
    const TrackInstrument instrument = GetTrackInstrument(name);
    if (instrument != kInstrumentVocals) UnisonEnd();
    if (mCrowdMeter && GameModeHas("update_crowd_meter")) {
        if (disconnected) {
            mCrowdMeter->EnablePlayer(instrument);
            mCrowdMeter->SetPlayerIconState(instrument, kCrowdMeterFailed);
        } else {
            mCrowdMeter->DisablePlayer(instrument);
        }
    }
    if (mEndingBonus) mEndingBonus->SetDisabled(instrument, true);
}

void TrackPanelDir::EnablePlayer(Symbol name) {
    const TrackInstrument instrument = GetTrackInstrument(name);
    if (mCrowdMeter && GameModeHas("update_crowd_meter")) mCrowdMeter->EnablePlayer(instrument);
    if (mEndingBonus) mEndingBonus->SetDisabled(instrument, false);
}

// ---- The end

void TrackPanelDir::Coda() {
    if (!mTrackPanel || mTrackPanel->IsGameOver() || !AnyGemTrack()) return;
    Fire(this, "bre_start.trig");
    ForTracks([](RovuTrack& track) { track.EnterCoda(); });
}

void TrackPanelDir::CodaEnd() {
    if (mEndingBonus && AnyGemTrack()) mEndingBonus->CodaEnd();
}
void TrackPanelDir::SetCodaScore(int score) {
    if (mEndingBonus && AnyGemTrack()) mEndingBonus->SetScore(score);
}
void TrackPanelDir::CodaSuccess() { Fire(this, "bre_success.trig"); }

void TrackPanelDir::GameOver() {
    ForTracks([](RovuTrack& track) { track.GameOver(); });
}

void TrackPanelDir::GameWon() {
    Fire(this, "game_won.trig");
    ForTracks([](RovuTrack& track) {
        if (GemTrackDir* gems = track.AsGemTrackDir())
            gems->GameWon();
        else
            track.GameWon();
    });
}

void TrackPanelDir::GameLost() {
    ForTracks([](RovuTrack& track) { track.StopDeploy(); });
    UnisonEnd();
    Fire(this, "game_lost.trig");
    GameOver();
    SetMultiplier(1);
}

void TrackPanelDir::StartFinale() {
    Fire(this, "game_won.trig");
    const int64_t start = OSGetTime();
    ForTracks([=](RovuTrack& track) { track.StartFinale(start); });
}

// ---- Against another band's score

// Another band's name is shown as it is written: it is no token, even where it reads like one.
static void ShowName(ObjectDir* scene, const char* label, const char* name) {
    if (auto* found = scene->TryFind<UILabel>(label)) found->SetDisplayText(name, true);
}

// Its logo is drawn into a texture of the HUD.
static void SetBotbRovuIcon(ObjectDir* scene, RndDir* logo, bool own) {
    if (!scene || !logo) return;
    auto* const texture = scene->TryFind<RndTex>(own ? "logo_target.tex" : "logo_target_rival.tex");
    auto* const renderer = scene->TryFind<RndTexRenderer>("rovu_logo.rndtex");
    auto* const mat = scene->TryFind<RndMat>("logo.mat");
    if (!texture || !renderer || !mat) return;
    renderer->SetOutputTexture(texture);
    renderer->SetDraw(logo);
    renderer->SetDirty();
    mat->SetDiffuseTex(texture);
}

void TrackPanelDir::SetupApplauseMeter(int opponentScore, const char* thisRovu, const char* otherRovu,
                                       RndDir* thisLogo, RndDir* otherLogo, bool setUp, Symbol metric) {
    if (setUp) {
        ShowName(this, "other_rovu_name.lbl", otherRovu);
        ShowName(this, "this_rovu_name.lbl", thisRovu);
        SetBotbRovuIcon(mFirstGlow, otherLogo, false);
        SetBotbRovuIcon(mSecondGlow, thisLogo, true);
        Show(this, "applause_meter.grp", true);
    }
    if (mScoreboard) ShowOpponentScore(opponentScore, metric);
}

// Stars come in hundredths.
void TrackPanelDir::ShowOpponentScore(int score, Symbol metric) {
    const bool stars = metric == "stars", streak = metric == "streak";
    TellType(mScoreboard, Message("set_opponent_score", stars ? DataNode(score / 100.0f) : DataNode(score)));
    if (stars || streak) SetApplauseMeterScale(score, 0);
    mShowRovuMultiplier = !streak;
    SetScoreboardConfig(stars ? "botb_star" : "botb");
}

void TrackPanelDir::SetApplauseMeterScale(int maxDifference, int tieWindow) {
    ScaleMeter(mScoreMeter, maxDifference, tieWindow);
}

void TrackPanelDir::FadeBotbRovuNames(bool in) {
    Fire(this, in ? "botb_rovu_names_fade_in.trig" : "botb_rovu_names_fade_out.trig");
}
