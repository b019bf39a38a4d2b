// The instrument player's sustains, the whammy bar and the guitar's effects.
#include "beatmatch/MasterAudio.h"
#include "beatmatch/SongData.h"
#include "core/DataUtl.h"
#include "core/Task.h"
#include "core/TempoMap.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"
#include "game/Ruza.h"
#include "synth/WiiFX.h"
#include "system/PlatformMgr.h"

#include <cmath>

// ---- Sustains

void GemPlayer::CheckHeldNote(float now) {
    if (!mHeld) return;
    if (!mGems.GetIgnored(mHeld.Index())) AddPoints(std::max(mHeld.SetHoldTime(now), 0.0f), true, true, true);
    if (mHeld.IsDone()) FinishHeldNote();
}

void GemPlayer::FinishHeldNote() {
    if (!mHeld) return;
    const float fraction = mHeld.GetPointFraction();
    Export(Message("held_note_released_callback", fraction), false);
    UpdateCrowdMeter(fraction, mHeld.Index());
    DropHeldNote();
}

void GemPlayer::DropHeldNote() {
    mHeld = HeldNote();
    mWhammyActive = false;
}

void GemPlayer::ReleaseGem(int, float now, int gem, float) {
    mLastHitMs = now;
    Display().ReleaseGem(now, gem);
    if (!mHeld) return;
    if (mHeld.Index() != gem) return DropHeldNote();
    CheckHeldNote(now);
    FinishHeldNote();
}

// ---- Whammy

void GemPlayer::PollWhammyEnergy(const SongPos& position) {
    if (!mWhammyActive || !TheGameMode->Has("enable_star_power")) return;
    const float ticks = std::max(position.mTotalTick - GetSongPos().mTotalTick, 0.0f);
    AddEnergy(ticks * TheScoring->GetStarPower().mWhammyRate / kTicksPerBeat);
}

void GemPlayer::FilteredWhammyBar(float value) {
    if (IsNet() || !TheGameMode->Has("enable_whammy")) return;
    if (mHeld && mWhammyEnergyEnabled) BendSustain(value);
    SendWhammyBar(value);
    mWhammy = value;
    mWhammyPollMs = PollMs();
}

// Bending the sustains of an energy phrase brings energy for as long as the bar moves.
void GemPlayer::BendSustain(float value) {
    constexpr float kQuietMs = 500;
    if (value < 0 && !mHeld.mWhammied) {
        mHeld.mWhammied = true;
        ++mStats.mWhammyCount;
    }
    const int phrase = TheSongDB->GetPhraseIDs(GetTrackNum())[mHeld.Index()];
    if (phrase == -1 || mBand->GetCapturer().DidTrackFail(phrase, GetTrackNum())) return;

    const float now = PollMs();
    const float elapsed = now - mWhammyPollMs;
    if (elapsed > 1e-6f && std::abs(value - mWhammy) / elapsed > mWhammySpeed) mWhammyMotionMs = now;
    mWhammyActive = now - mWhammyMotionMs < mWhammyTimeoutMs;
    if (mWhammyActive)
        Offer(Message("whammy_start"));
    else if (now - mLastHitMs >= kQuietMs && now - mWhammyMotionMs >= kQuietMs)
        Offer(Message("whammy_end"));
}

// Small movements stay here; the bar's return to rest never does.
void GemPlayer::SendWhammyBar(float value) {
    constexpr float kDeadBand = 0.08f;
    if ((value == 0) == (mSentWhammy == 0) && std::abs(value - mSentWhammy) < kDeadBand) return;
    RunHook("send_whammy", value);
    mSentWhammy = value;
}

// ---- Effects

void GemPlayer::PollGuitarFx(const SongPos& position) {
    SetGuitarFx();
    bool deploying = IsDeployingRovuEnergy();
    bool gain = mSolo.mStarted && !mSolo.mLost;
    static DataNode& sForce = DataVariable("force_guitar_fx");
    if (sForce.Type() == kDataInt && sForce.LiteralInt() > 0) deploying = gain = true;

    const bool guitar = GetTrackType() == kTrackGuitar;
    if (TheGameMode->Has("enable_whammy")) {
        const int tick = WholeTick(position.mTotalTick);
        const float pairs = TheTaskMgr.HeardBeat() / 2;
        const float tempo = TheTempoMap->GetTempoBPM(tick) * TheGame->GetMusicSpeed();
        mGuitarFx->Poll(mEffectSwitch, deploying, gain, tempo, pairs - std::floor(pairs),
                        mController ? mController->GetWhammyBar() : 0);
        if (guitar && mEffectSwitch != mAppliedEffect) {
            TheWiiFX.SetFX(kFXCore1, static_cast<WiiFX::FX>(mEffectSwitch));
            mAppliedEffect = mEffectSwitch;
        }
    }
    if (mEffectCoreOn == (deploying || gain)) return;
    mEffectCoreOn = !mEffectCoreOn;
    if (guitar) Mixer().SetFX(GetTrackNum(), kFXCore1, mEffectCoreOn);
}

void GemPlayer::SetGuitarFx() {
    if (IsNet() || GetTrackType() != kTrackGuitar || GetEnabledState() == kPlayerDisconnected ||
        ThePlatformMgr.IsHomeMenuShown())
        return;
    const int position = TheGameConfig->GetFxSwitchPosition(GetUser()->GetLocalRovuUser());
    if (position == -1 || position == mEffectSwitch) return;
    LocalSetGuitarFx(position);
    RunHook("send_guitar_fx", position);
}

void GemPlayer::LocalSetGuitarFx(int position) {
    if (position < 0 || position > kNoEffect || position == mEffectSwitch) return;
    mEffectSwitch = position;
    if (!IsNet()) Display().UpdateEffects(position);
}
