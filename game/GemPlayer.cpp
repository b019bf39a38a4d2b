#include "game/GemPlayer.h"

#include "beatmatch/MasterAudio.h"
#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/TempoMap.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "game/SongMgr.h"
#include "synth/FxSends.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"
#include "system/PlatformMgr.h"

namespace {

constexpr float kNoMotionMs = -10000;

DataArray* SongAudio() { return TheSongMgr ? TheSongMgr->SongAudioData(TheSetlist->Song()) : nullptr; }

} // namespace

// While a hit or penalty is worked through, score, streak and crowd are not told one by one.
class GemPlayer::QuietHit {
public:
    explicit QuietHit(GemPlayer& player) : mPlayer(player) { Open(false); }
    ~QuietHit() { Open(true); }
    QuietHit(const QuietHit&) = delete;
    QuietHit& operator=(const QuietHit&) = delete;

private:
    void Open(bool open) { mPlayer.mSendScore = mPlayer.mSendStreak = mPlayer.mSendCrowd = open; }

    GemPlayer& mPlayer;
};

// ---- Construction and configuration

GemPlayer::GemPlayer(RovuUser* user, BeatMaster* conductor, Ruza* band, int track)
    : Player(user, conductor, band, track), mWhammyMotionMs(kNoMotionMs) {
    const DataArray& starPower = ScoringBlock("star_power");
    mWhammySpeed = starPower.FindFloat("whammy_speed") / 100;
    mWhammyTimeoutMs = starPower.FindFloat("whammy_timeout") * 1000;
    mCrashFillReadyHits = starPower.FindInt("crash_fill_ready_hits");
    mFillsFadeDrums = starPower.FindInt("fills") != 0;
    const DataArray& coda = ScoringBlock("coda");
    mCodaPointRate = coda.FindFloat("point_rate");
    mCodaMaxMashMs = coda.FindFloat("max_mash_ms");

    mMatcher =
        std::make_unique<BeatMatcher>(user->GetUserGuid(), GetSlot(), TheRovuUserMgr->GetNumParticipants(),
                                      TheGameConfig->GetController(user), &TheSongDB->GetData(), SongAudio(),
                                      SystemConfig("beatmatcher"), conductor);
    mMatcher->RegisterSink(*this);
    mMatcher->DrivePitchBendExternally(IsNet());
    mMatcher->EnableWhammy(TheGameMode->Has("enable_whammy"));
    ResetController(true);
    DisableController();
    SetTypeDef(SystemConfig("player", "handlers"));

    if (GetTrackType() != kTrackDrum && !TheGameMode->Has("disable_guitar_fx")) {
        mGuitarFx = std::make_unique<GuitarFx>(GetTrackType());
        const DataArray* song = SongAudio();
        mGuitarFx->Load(song ? song->FindArray("fx_params") : nullptr);
        SetGuitarFx();
    }
    const DataArray* audio = SystemConfig("beatmatcher", "audio");
    if (audio && !TheGameMode->InMode("tutorial") && !IsDrumTrainer()) {
        float seconds;
        if (audio->FindData("auto_miss_sound_timeout_seconds", seconds)) mAnnoyingTimeoutMs = 1000 * seconds;
        audio->FindData("auto_miss_sound_timeout_gems", mAnnoyingGems);
        audio->FindData("auto_miss_sound_timeout_gems_remote", mRemoteAnnoyingGems);
    }
}

GemPlayer::~GemPlayer() {
    if (mPitchShift) TheSynth->DestroyPitchShift(mPitchShift);
}

void GemPlayer::ConfigureBehavior() {
    const bool drums = GetTrackType() == kTrackDrum;
    const bool bass = GetTrackType() == kTrackBass;
    const bool energy = TheGameMode->Has("enable_star_power");
    mBehavior.SetMaxMultiplier(bass ? 6 : 4);
    mBehavior.SetCanDeployStarPower(energy && !TheRovuUserMgr->IsMultiplayerGame());
    mBehavior.SetTiltDeploysRovuEnergy(energy && !drums);
    mBehavior.SetFillsDeployRovuEnergy(energy && drums);
    mBehavior.SetRequireAllCodaLanes(!drums);
    mBehavior.SetHasSolos(!bass);
    mBehavior.SetStreakType(GetUser()->GetTrackSym());
}

int GemPlayer::GetNumStars() const { return GetStarsForScore(GetScore(), GetUserGuid()); }
int GemPlayer::GetBaseMaxPoints() const { return TheSongDB->GetBaseMaxPoints(GetUserGuid()); }
int GemPlayer::GetBaseMaxStreakPoints() const { return TheSongDB->GetBaseMaxStreakPoints(GetUserGuid()); }
int GemPlayer::GetBaseBonusPoints() const { return TheSongDB->GetBaseBonusPoints(GetUserGuid()); }

TrackDisplay& GemPlayer::Display() const {
    static TrackDisplay sNone;
    return mDisplay ? *mDisplay : sNone;
}

// ---- The life of a song

void GemPlayer::SetTrack(int track) {
    Player::SetTrack(track);
    mMatcher->SetTrack(track);
    if (IsNet()) Mixer().SetRemoteTrack(track);
}

void GemPlayer::PostLoad() {
    mGems.Resize(TheSongDB->GetTotalGems(GetTrackNum()));
    mMatcher->SetCodaStartTick(TheGameMode->Has("enable_coda_drums") ? TheSongDB->GetCodaStartTick() : -1);
    Stream* stream = Mixer().GetStream();
    const bool practises = TheGameMode->Has("is_practice");
    if (stream && practises)
        for (int i = 0; i < stream->GetNumChanParams(); ++i) stream->SetFXSend(i, GetPitchShift());
    if (mGuitarFx) {
        mGuitarFx->PostLoad(practises ? GetPitchShift() : SongOutput());
        std::vector<int> channels;
        if (stream) Mixer().FillChannelList(channels, GetTrackNum());
        if (FxSend* const pedals = mGuitarFx->GetFxSend())
            for (int channel : channels) stream->SetFXSend(channel, pedals);
    }
}

void GemPlayer::Start() {
    HookupTrack();
    mMatcher->Start();
    if (!TheGameMode->InMode("tutorial")) EnableController();
    SetAutoplay(GetUser()->IsAutoplay());
}

void GemPlayer::HookupTrack() {
    if (!TheTrackPanel->IsEntered()) return;
    mDisplay = GetUser()->GetTrack();
    Display().SetInCoda(false);
}

void GemPlayer::Poll(float now, const SongPos& position) {
    if (IsLost()) return;
    mMatcher->SetSyncOffset(GetSyncOffset());
    mJustUnpaused = false;
    FollowController();
    mMatcher->Poll(now);
    PollWhammyEnergy(position);
    if (mController && mController->IsDisabled() && TheGame->AllowInput() && IsEnabled() && !ReachedEnd())
        EnableController();
    CheckSolo(now);
    Player::Poll(now, position);
    CheckHeldNote(now);
    SetFilling(InFillNow(), GetJudgedTick());
    PollTrack();
    if (mGuitarFx) PollGuitarFx(position);
    CheckAnnoyingMode(now);
}

void GemPlayer::JumpReset(float now) {
    SetFilling(false, WholeTick(MsToTick(now)));
    Mixer().RestoreDrums(GetTrackNum());
    mCodaPoints = 0;
    mLastMashMs.fill(0);
    FinishHeldNote();
    SetInCoda(false);
    mSolo = {};
    mFillHits = mLastFillSwingTick = -1;
}

void GemPlayer::Jump(float now, bool matcherToo) {
    JumpReset(now);
    Display().SetInCoda(false);
    Display().Jump(now);
    if (!matcherToo) return;
    mMatcher->Jump(now);
    const int next = TheSongDB->GetGemList(GetTrackNum()).ClosestMarkerIdxAtOrAfter(now);
    mGems.Jump(next == -1 ? GetNumNotes() : next);
    // The matcher has forgotten that the drummer has energy to deploy.
    if (GetTrackType() == kTrackDrum && CanDeployStarPower()) EnableDrumFills(true);
}

void GemPlayer::Restart() {
    if (mSolo.mStartTick != -1 && TheGameMode->Has("has_song_sections")) {
        Hud().SoloHide();
        Display().SetupGems(0);
    }
    JumpReset(0);
    mWhammyMotionMs = kNoMotionMs;
    mMatcher->Jump(0);
    mMatcher->Enable(true);
    mGems.Clear();
    ResetController(true);
    if (GetTrackType() == kTrackDrum && !IsDrumTrainer()) DisableFills();
    Display().SetInCoda(false);
    SetGuitarFx();
    mHitWhileRighty = mAnnoying = mRemoteAnnoying = false;
    mLastInputMs = mFirstGemMs = 0;
    mPassesSinceInput = mMissesSinceHit = 0;
    Player::Restart();
}

void GemPlayer::ResetGemStates(float now) {
    mMatcher->ResetGemStates(now);
    mGems.Clear();
}

void GemPlayer::LocalSetEnabledState(EnabledState state, int tick, RovuUser* by) {
    Player::LocalSetEnabledState(state, tick, by);
    if (state == kPlayerEnabled) {
        mMatcher->Enable(true);
        mBand->GetCapturer().Enabled(this, GetTrackNum(), tick, true);
        InputReceived();
    } else if (state != kPlayerSaved && ThePlayScreen->IsLoaded()) {
        mMatcher->Enable(false);
        mBand->GetCapturer().Enabled(this, GetTrackNum(), tick, false);
        if (mSolo.mStartTick != -1) mSolo.mLost = true;
    }
}

// ---- Control

void GemPlayer::SetAutoplay(bool autoplay) {
    GetUser()->SetAutoplay(autoplay);
    mMatcher->SetAutoplay(autoplay);
}

// Whoever has failed plays nothing before somebody brings them back.
void GemPlayer::EnableController() {
    if (mController) mController->Disable(!IsEnabled());
}

void GemPlayer::DisableController() {
    if (mController) mController->Disable(true);
}

void GemPlayer::ResetController(bool disabled) {
    disabled |= !IsEnabled();
    const Symbol type = TheGameConfig->GetController(GetUser());
    const bool lefty = GetUser()->GetGameplayOptions()->GetLefty();
    if (mController && type == mControllerType && mController->IsLefty() == lefty)
        return mController->Disable(disabled);

    const bool alternate = mController && mController->IsAlternateMapping();
    mMatcher->SetController(nullptr);
    mController.reset();
    mControllerType = type;
    if (const DataArray* config = SystemConfig("beatmatcher", "controller", type))
        mController.reset(NewController(GetUser(), config, mMatcher.get(), disabled, lefty));
    mMatcher->SetControllerType(type);
    if (!mController) return;
    mController->SetDrumTrack(GetTrackType() == kTrackDrum);
    mController->UseAlternateMapping(alternate);
}

// Another kind of controller may have come in the place of a lost one.
void GemPlayer::FollowController() {
    const int pad = GetUser()->GetPad();
    if (JoypadIsConnectedPadNum(pad) && JoypadControllerTypePadNum(pad) != mControllerType)
        ResetController(mController && mController->IsDisabled());
}

void GemPlayer::UpdateLeftyFlip() {
    Display().UpdateLeftyFlip();
    ResetController(mController && mController->IsDisabled());
}

void GemPlayer::SetPaused(bool paused) {
    if (paused) {
        if (!IsFinished() || ThePlatformMgr.IsHomeMenuShown()) mStats.mPausedBySystemUI = true;
        DisableController();
    } else {
        ResetController(false);
        mJustUnpaused = true; // a controller put down for the pause deploys nothing
    }
}

void GemPlayer::MercurySwitch(bool on, float) {
    mTilted = on;
    if (on && !mJustUnpaused && mTiltDeployEnabled && mBehavior.mTiltDeploysRovuEnergy)
        DeployRovuEnergyIfPossible();
}

// ---- What the beat matcher reports

void GemPlayer::SeeGem(int track, float now, int gem) {
    if (mFirstGemMs == 0) {
        InputReceived();
        mFirstGemMs = now;
    }
    if (!IsEnabled()) return;
    if (track == GetTrackNum()) Display().See(now, gem);
    if (mAnnoying)
        Offer(Message("annoying_pass", static_cast<Yrn::Object*>(GetUser()), Gem(gem).GetSlot(), gem));
}

void GemPlayer::Swing(int, int slot, float, bool second, bool solo) {
    if (ReachedEnd()) return FinaleSwing(slot);
    Export(Message("swing"), true);
    if (!solo) (second ? mStats.mStrummedDown : mStats.mStrummedUp) = true;
    if (GetTrackType() == kTrackDrum && slot == 0) Hud().KickSwing();
}

void GemPlayer::Hit(int, float now, int gem, bool, bool noStrum) {
    constexpr int kShownAsHit = 1, kAlternateButtons = 8;
    const GameGem& note = Gem(gem);
    InputReceived();
    QuietHit quiet(*this);
    Display().Hit(now, gem, kShownAsHit | (mMatcher->UsingAlternateButtons() ? kAlternateButtons : 0));
    mHitWhileRighty |= !Display().Lefty();
    mGems.Set(gem, GemStatus::kHit);
    mMissesSinceHit = 0;
    SetRemoteAnnoyingMode(false);
    Export(Message("hit", note.GetSlot(), gem), true);
    if (IsCodaGem(gem)) {
        if (!IsNet()) mBand->DealWithCodaGem(this, true, AllCodaGemsHit());
        return SendResult("send_hit");
    }

    Player::Hit();
    BuildStreak();
    mLastHitMs = now;
    CheckHeldNote(note.mMs); // pays what was held until this gem
    DropHeldNote();
    AddHeadPoints(gem);
    if (IsSustained(gem)) {
        mHeld = HeldNote(GetTrackType(), gem, note);
        ++mStats.mGemsHit;
    } else {
        UpdateCrowdMeter(1, gem);
    }
    mBand->GetCapturer().HandlePhraseNote(this, GetTrackNum(), gem, true);
    HandleSoloGem(gem, true, noStrum);
    TellDrumTrainer("drum_trainer_unmute", note.GetSlot());
    SendResult("send_hit");
}

void GemPlayer::AddHeadPoints(int gem) {
    const int points = Gem(gem).NumSlots() * TheScoring->GetHeadPoints(GetTrackType());
    AddPoints(static_cast<float>(points), true, true, true);
}

void GemPlayer::SendResult(Symbol hook) {
    RunHook(hook, GetCurrentStreak(), GetScore(), mCrowd.GetDisplayValue());
}

void GemPlayer::Miss(int, int slot, float now, int gem) {
    InputReceived();
    if (HandleSpecialMissScenarios(slot, now)) return;
    Display().Miss(now, gem, slot);
    mGems.Set(gem, GemStatus::kMissed);
    Penalize(now, gem);
    if (InCoda() && IsCodaMiss()) mBand->DealWithCodaGem(this, false, false);
    Export(Message("miss", static_cast<Yrn::Object*>(GetUser()), slot, gem), true);
    TellDrumTrainer("drum_trainer_mute", slot);
    if (IsSustained(gem)) mStats.mMissedGem = true;
}

bool GemPlayer::HandleSpecialMissScenarios(int slot, float now) {
    if (CanFreestyle()) {
        const int bucket = mController ? mController->GetVelocityBucket(slot) : 0;
        PlayDrum(mController ? mController->GetVirtualSlot(slot) : slot, slot, VelocityBucketToDb(bucket),
                 "drum_freestyle", bucket);
        return true;
    }
    if (!CanFlail(now)) return false;
    Display().Miss(now, -1, slot);
    return true;
}

bool GemPlayer::CanFreestyle() const {
    return IsDrumTrainer() && GetTrackType() == kTrackDrum && TheTeacher->GetCanFreestyle();
}

// Before the first gem and after the last one, swings cost nothing.
bool GemPlayer::CanFlail(float now) const {
    constexpr int kGraceTicks = kTicksPerBeat / 2;
    const int gems = TheSongDB->GetTotalGems(GetTrackNum());
    if (gems == 0 || WholeTick(MsToTick(now)) <= Gem(0).mTick - kGraceTicks) return true;
    return mGems.GetEncountered(gems - 1) && !mHeld && !IsDrumTrainer();
}

void GemPlayer::PlayDrum(int virtualSlot, int slot, float db, Symbol sound, int velocityBucket) {
    if (!mDisplay) return;
    Hud().FillNote(slot, velocityBucket);
    mMatcher->PlayDrum(virtualSlot, false, db, sound);
}

void GemPlayer::Pass(int track, float now, int gem, bool currentTrack) {
    if (!currentTrack) return;
    if (IsCodaGem(gem) && !IsNet() && !mMatcher->InCodaFreestyle(Gem(gem).mTick, true)) {
        ResetCodaPoints();
        mBand->DealWithCodaGem(this, false, false);
    }
    if (!mGems.GetIgnored(gem)) Display().Pass(gem);
    if (!mGems.Is(gem, GemStatus::kMissed | GemStatus::kPassed | GemStatus::kIgnored)) {
        mGems.Set(gem, GemStatus::kPassed);
        Penalize(now, gem);
        ++mPassesSinceInput;
    } else {
        // The penalty is paid, but the phrase may have to be told that it ended, or that it never began well.
        const std::vector<int>& ids = TheSongDB->GetPhraseIDs(track);
        const bool first = gem == 0 || ids[gem] != ids[gem - 1];
        const bool last = gem + 1 == static_cast<int>(ids.size()) || ids[gem] != ids[gem + 1];
        if (last || (first && mGems.GetMissed(gem))) MissEnergyPhrase(gem);
    }
    if (Sequence* whoosh = TheSynth ? TheSynth->TryFind<Sequence>("miss_whoosh") : nullptr)
        whoosh->Play(0, 0, 0);
    Export(Message("pass", gem), false);
    TellDrumTrainer("drum_trainer_mute", Gem(gem).GetSlot());
    if (IsSustained(gem)) mStats.mMissedGem = true;
}

void GemPlayer::Ignore(int, float, int gem, const UserGuid&) {
    mGems.Set(gem, GemStatus::kIgnored);
    HandleSoloGem(gem, false, false);
    Display().Ignore(gem);
    if (IsSustained(gem)) mStats.mMissedGem = true;
}

void GemPlayer::ImplicitGem(int, float, int gem, const UserGuid&) {
    if (!mGems.GetEncountered(gem)) mGems.Set(gem, GemStatus::kIgnored);
    Display().Ignore(gem);
}

void GemPlayer::FretButtonDown(int slot, float) {
    if (GetTrackType() == kTrackDrum) return;
    Display().SetFretButtonPressed(slot, true);
    Export(Message("fret_down", slot), false);
}

void GemPlayer::FretButtonUp(int slot, float) {
    if (GetTrackType() == kTrackDrum) return;
    Display().SetFretButtonPressed(slot, false);
    Export(Message("fret_up", slot), false);
}

void GemPlayer::Hopo(int, float, int gem) {
    Export(Message("hopo"), true);
    if (gem != -1 && Gem(gem).mNoStrum) mGems.Set(gem, GemStatus::kHopoed);
}

void GemPlayer::SwingAtHopo(int, float, int) { HandleType(Message("swingAtHopo")); }

// ---- Penalties and the crowd

void GemPlayer::Penalize(float now, int gem) {
    if (InCoda()) return SendPenalize();
    {
        QuietHit quiet(*this);
        EndStreak();
        UpdateCrowdMeter(0, gem);
        if (++mMissesSinceHit >= mRemoteAnnoyingGems) SetRemoteAnnoyingMode(true);
        constexpr float kEarlyMs = 200; // so early, a wrong swing belongs to the gem before
        const bool early = gem != -1 && Gem(gem).mMs - (now + GetSyncOffset()) > kEarlyMs;
        MissEnergyPhrase(early ? gem - 1 : gem);
        FinishHeldNote();
        SendPenalize();
    }
    HandleSoloGem(gem, false, false);
}

void GemPlayer::MissEnergyPhrase(int gem) {
    CommonPhraseCapturer& capturer = mBand->GetCapturer();
    capturer.HandlePhraseNote(this, GetTrackNum(), gem, false);
    capturer.Miss(this, GetTrackNum(), GetJudgedTick());
}

int GemPlayer::GetJudgedTick() const { return WholeTick(MsToTick(mMatcher->GetNow() + GetSyncOffset())); }

// `value` tells how well the gem went: 1 for a hit, the part that was held for a sustain, 0 for a penalty.
// Results above the meter count by the band's boost, all others by the drum lane's weight.
void GemPlayer::UpdateCrowdMeter(float value, int gem) {
    if (IsNet()) return;
    if (mCrowd.IsActive() && !mInFill) {
        const bool reward = value > GetRawCrowdRating();
        float weight = reward ? static_cast<float>(GetCrowdBoost()) : DrumSlotWeight(gem);
        if (mSolo.mStarted && !mSolo.mLost)
            weight *= reward ? TheScoring->GetSoloGemReward() : TheScoring->GetSoloGemPenalty();
        else if (gem != -1 && TheSongDB->IsInPhrase(kEnergyPhrase, GetTrackNum(), gem))
            weight *= reward ? TheScoring->GetUnisonReward() : TheScoring->GetUnisonPenalty();
        mCrowd.Update(value, weight);
        CheckCrowdFailure();
    }
    if (mSendCrowd) HandleType(Message("send_update_crowd"));
}

// How much a drum counts depends on the mix in effect: ((mix (kick snare ...)) ...).
float GemPlayer::DrumSlotWeight(int gem) const {
    if (GetTrackType() != kTrackDrum || gem == -1 || Gem(gem).GetSlot() == -1) return 1;
    const DataArray& weights = ScoringBlock("crowd", "drum_slot_weights");
    Symbol mix = weights.FindSym("default_weights");
    const auto& mixes = TheSongDB->GetData().GetSubmixes(GetTrackNum())->Infos();
    for (size_t i = 0; i < mixes.size() && (i == 0 || mixes[i].mTick <= Gem(gem).mTick); ++i)
        mix = Symbol(mixes[i].mInfo.c_str());
    const DataArray* entry = weights.FindArray(mix);
    const DataArray* lanes = entry ? entry->Array(1) : nullptr;
    return lanes && Gem(gem).GetSlot() < lanes->Size() ? lanes->Float(Gem(gem).GetSlot()) : 1;
}

// ---- The drum trainer

bool GemPlayer::IsDrumTrainer() const { return TheGameMode->InMode("drum_trainer"); }

void GemPlayer::TellDrumTrainer(Symbol message, int slot) {
    if (IsDrumTrainer()) Export(Message(message, slot), false);
}

// ---- Noises of a player who has stopped playing

void GemPlayer::InputReceived() {
    mLastInputMs = TheGame->GetSongMs();
    mPassesSinceInput = 0;
    SetAnnoyingMode(false);
}

void GemPlayer::CheckAnnoyingMode(float now) {
    if (!mAnnoying && mFirstGemMs != 0 && now > mLastInputMs + mAnnoyingTimeoutMs &&
        mPassesSinceInput > mAnnoyingGems)
        SetAnnoyingMode(true);
}

void GemPlayer::SetAnnoyingMode(bool on) {
    if (!IsNet()) mAnnoying = on;
}

void GemPlayer::SetRemoteAnnoyingMode(bool on) {
    if (IsNet() || on == mRemoteAnnoying) return;
    mRemoteAnnoying = on;
    RunHook("send_miss_noises", on);
}
