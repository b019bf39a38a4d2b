#include "game/Player.h"

#include "beatmatch/BeatMaster.h"
#include "beatmatch/MasterAudio.h"
#include "beatmatch/TimeConversion.h"
#include "core/MakeString.h"
#include "core/Slip.h"
#include "core/TempoMap.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int kTimesToFail = 3; // after which nobody can save the player

const Symbol& RemoteUserLeft() {
    static const Symbol sMessage("remote_user_left");
    return sMessage;
}

} // namespace

const Messages<Player> Player::kMessages = {
    // Who plays
    {"track", [](Player& p) -> Yrn::Object* { return p.mUser->GetTrack(); }},
    {"get_user", &Player::GetUser},
    {"player_name", [](Player& p) { return p.mUser->UserName(); }},
    {"instrument", [](Player& p) { return p.mUser->GetTrackSym(); }},
    {"difficulty", [](Player& p) { return p.mUser->GetDifficulty(); }},
    {"is_net", &Player::IsNet},

    // Band energy
    {"rovu_energy", &Player::GetEnergy},
    {"set_rovu_energy", &Player::SetEnergy},
    {"fill_rovu_energy", [](Player& p) { p.SetEnergy(1); }},
    {"empty_rovu_energy", [](Player& p) { p.SetEnergy(0); }},
    {"set_energy_automatically", &Player::SetEnergyAutomatically},
    {"enable_phrase_bonus", [](Player& p) { p.mPhraseBonus = true; }},
    {"disable_phrase_bonus", [](Player& p) { p.mPhraseBonus = false; }},
    {"star_power_meter", [](Player& p) { return p.Hud().EnergyMeter(); }},
    {"can_deploy", &Player::CanDeployStarPower},
    {"is_deploying", &Player::IsDeployingRovuEnergy},
    {"deploy_if_possible", &Player::DeployRovuEnergyIfPossible},
    {"force_deploy",
     [](Player& p) {
         if (!p.mDeploying) p.LocalDeployRovuEnergy();
     }},
    {"set_permanent_overdrive", [](Player&) {}},
    {"forget_streak",
     [](Player& p) {
         p.EndStreak();
         p.Hud().BreakStreak(true);
     }},

    // The coda
    {"has_won_coda", &Player::HasWonCoda},

    // The enabled state
    {"enabled_state", &Player::GetEnabledState},
    {"enable_time", &Player::GetEnableMs},
    {"disconnected_at_start", &Player::WasDisconnectedAtStart},
    {"get_times_failed", [](Player& p) { return p.mTimesFailed; }},
    {"get_deploy_failed", [](Player& p) { return p.mStats.mFailedDeploy; }},
    {"get_saved_count", [](Player& p) { return p.mStats.mSavedCount; }},
    {"fail", [](Player& p) { p.SetEnabledState(kPlayerFailed, p.mUser); }},

    // Control
    {"enter_coda", &Player::EnterCoda},
    {"in_freestyle_section", &Player::InFreestyleSection},
    {"enable_swings", &Player::EnableSwings},
    {"update_lefty_flip", &Player::UpdateLeftyFlip},
    {"update_vocal_style", &Player::UpdateVocalStyle},
    {"reset_controller", &Player::ResetController},
    {"popup_help", &Player::PopupHelp},
    {"clear_score_histories", &Player::ClearScoreHistories},

    // To the other machines: an opcode, whether it must arrive, and up to three numbers
    {"send_net_gameplay_msg", [](Player& p, Args args) { return p.SendNetGameplayMsg(args, 0, nullptr); }},
    {"send_net_gameplay_msg_to_player",
     [](Player& p, Args args) {
         User* to = args.Obj<User>(0);
         return to ? p.SendNetGameplayMsg(args, 1, to) : DataNode(1);
     }},

    // From the other machines
    {"remote_deploy", &Player::RemoteDeploy},
    {"remote_hit_last_unison_gem",
     [](Player& p, Args args) { p.RemoteUnison(args, &CommonPhraseCapturer::LocalHitLastGem); }},
    {"remote_fail_unison_phrase",
     [](Player& p, Args args) { p.RemoteUnison(args, &CommonPhraseCapturer::LocalFail); }},
    {"remote_update_energy", &Player::SetEnergyFromNet},
    {"remote_enabled_state", &Player::RemoteEnabledState},
    {"remote_already_saved", &Player::RemoteAlreadySaved},
    {"remote_user_left", &Player::OnRemoteUserLeft},
};
const Properties<Player> Player::kProperties;

PlayerParams::PlayerParams(TrackType track) {
    const DataArray& crowd = ScoringBlock("crowd");
    const DataArray& energy = ScoringBlock("rovu_energy");
    const char* returnKey =
        track == kTrackVocals ? "vocals_to_return_from_brink" : "time_to_return_from_brink";
    mSaveLevel = crowd.FindFloat("save_level");
    mReturnMs = 1000 * crowd.FindFloat(returnKey);
    mCrowdLoss = crowd.FindFloat("crowd_loss_per_sec") / 1000;
    mDrainABeat = 1 / std::max(energy.FindFloat("deploy_beats"), 1.0f);
    mPhraseEnergy = energy.FindFloat("spotlight_phrase");
    mDeployThreshold = energy.FindFloat("deploy_threshold");
    mSaveEnergy = energy.FindFloat("save_energy");
}

Player::Player(RovuUser* user, BeatMaster* conductor, Ruza* band, int track)
    : Performer(user, band), mParams(user->GetTrackType()), mMixer(*conductor->GetAudio()), mUser(user),
      mTrackType(user->GetTrackType()), mTrack(track), mNet(!user->IsLocal()) {
    if (MsgSource* session = TheSession->GetSource()) session->AddSink(this, RemoteUserLeft());
}

DataNode Player::Handle(DataArray* message, bool warn) {
    static const Symbol sAlreadySaved("remote_already_saved"); // the answer to a player of this machine
    const Symbol name = message->Sym(1);
    if (!mNet && strncmp(name.Str(), "remote_", 7) == 0 && name != sAlreadySaved && name != RemoteUserLeft())
        return DataNode(0);
    return Yrn::Object::Handle(message, warn);
}

RovuPerformer* Player::GetRovuPerformer() const { return mBand->MainPerformer(); }

int Player::GetNumNotes() const {
    if (mTrackType != kTrackVocals) return TheSongDB->GetTotalGems(mTrack);
    const VocalNoteList* lead = TheSongDB->GetVocalNoteList(0);
    return lead ? static_cast<int>(lead->Notes().size()) : 0;
}

TrackDisplay& Player::GetTrackDisplay() const {
    static TrackDisplay sNone;
    return mUser->GetTrack() ? *mUser->GetTrack() : sNone;
}

TrackHud& Player::Hud() const {
    static TrackHud sNone;
    TrackHud* hud = GetTrackDisplay().GetHud();
    return hud ? *hud : sNone;
}

// ---- The life of a song

void Player::Poll(float ms, const SongPos& position) {
    if (const int multiplier = GetIndividualMultiplier();
        multiplier != 1 && TheGameMode->Has("enable_streak"))
        Hud().SetMultiplier(multiplier);
    if (ms < TheSongDB->GetSongDurationMs()) PollEnabledState();
    UpdateEnergy(position);
    Performer::Poll(ms, position);
    constexpr float kResendMs = 2000;
    if (!mNet && !IsFinished() && ms >= mEnergySentMs + kResendMs) SendEnergy(ms);
}

void Player::Restart() {
    mDisconnectedAtStart = mEnabledState == kPlayerDisconnected;
    if (mDisconnectedAtStart) {
        SetEnabledState(kPlayerDisconnected, mUser);
        SetAutoplay(true);
    } else {
        mEnabledState = kPlayerEnabled;
    }
    mTimesFailed = mBonusCount = mSavesOfDeploy = 0;
    if (mDeploying) TheVenue->OnDeploy(false);
    mInCoda = mDeploying = mSavePending = mCompletedFullUnison = false;
    mEnergy = mScoreSentMs = mEnergySentMs = mEnableMs = 0;
    mSentScore = 0;
    mDisabledExtents.clear();
    Performer::Restart();
    if (!mNet) mStats.SetFinalized(true);
    if (mDisconnectedAtStart) mCrowd.SetDisplayValue(0);
    ReopenCoda();
    GetTrackDisplay().RefreshPlayerHUD();
}

void Player::SetMusicSpeed(float speed) {
    if (Stream* stream = mMixer.GetStream()) stream->SetSpeed(speed);
}

float Player::GetSongMs() const { return mMixer.GetTime(); }

// The delay is the player's own, and at half the speed half as much of the song goes by in it.
float Player::GetSyncOffset() const {
    return TheProfiles->GetSyncOffset(mUser->GetPad()) * TheGame->GetMusicSpeed();
}

void Player::SavePersistentData(PersistentPlayerData& data) const {
    data = {mEnergy, GetCrowdRating(), GetCurrentStreak(), mUser};
}

void Player::LoadPersistentData(const PersistentPlayerData& data) {
    if (mDisconnectedAtStart) return;
    SetEnergyAutomatically(data.mEnergy);
    mCrowd.SetValue(data.mCrowdRating);
    mStats.SetCurrentStreak(data.mCurrentStreak);
    GetTrackDisplay().RefreshPlayerHUD();
}

void Player::PlayCue(const char* format) const {
    if (TheSynth) TheSynth->Play(MakeString(format, mUser->GetTrackSym()));
}

// ---- Score and stars

float Player::NormalizationFactor() const {
    return TheGameMode->InMode("h2h") ? TheSongDB->GetScoreNormalizationFactor(GetSlot()) : 1;
}

void Player::AddPoints(float points, bool multiplied, bool individual, bool normalize) {
    if (mNet) return;
    if (normalize) points *= NormalizationFactor();
    Performer::AddPoints(points, multiplied, individual, normalize);
    BroadcastScore();
}

void Player::AddBonusPoints(int points) {
    TheGame->AddBonusPoints(mUser, static_cast<int>(static_cast<float>(points) * NormalizationFactor()),
                            mBonusCount++);
}

// A rise is worth a message when it is large or some time has passed; a fall always is.
void Player::BroadcastScore() {
    constexpr int kLargeRise = 20;
    constexpr float kPeriodMs = 250;
    if (!mSendScore) return;
    const int rise = GetScore() - mSentScore;
    if (rise == 0 || (rise > 0 && rise < kLargeRise && PollMs() - mScoreSentMs < kPeriodMs)) return;
    HandleType(Message("send_update_score"));
    mSentScore = GetScore();
    mScoreSentMs = PollMs();
}

int Player::GetMultiplier(bool individual) const {
    if (!GetMultiplierActive()) return 1;
    return (individual ? GetIndividualMultiplier() : 1) * mBand->EnergyMultiplier();
}

int Player::GetIndividualMultiplier() const {
    if (!GetMultiplierActive()) return 1;
    return std::min(TheScoring->GetStreakMult(GetCurrentStreak(), mBehavior.mStreakType),
                    mBehavior.mMaxMultiplier);
}

void Player::SetMultiplierActive(bool active) {
    Performer::SetMultiplierActive(active);
    if (active) return;
    SetEnergy(0);
    Hud().BreakStreak(false);
}

void Player::Hit() {
    if (Yrn::Object* panel = ThePlayScreen->GetPanel())
        panel->HandleType(Message(MakeString("p%d_hit", GetSlot())));
    Performer::Hit();
}

int Player::GetNumStars() const { return static_cast<int>(GetNumStarsFloat(true)); }

float Player::GetNumStarsFloat(bool gated) const {
    return TheScoring->GetNumStarsFloat(GetScore(), mBand->GetInstrumentBitfield(), GetBaseMaxPoints(),
                                        GetBaseBonusPoints(), gated);
}

void Player::GetNumStarsFloatStore(bool) {
    TheScoring->GetNumStarsFloatStore(mBand->GetInstrumentBitfield(), mStars);
}

float Player::GetNumStarsFloatFast(bool gated) const {
    return Scoring::GetNumStarsFloatFast(GetScore(), GetBaseMaxPoints(), GetBaseBonusPoints(), gated, mStars);
}

int Player::GetScoreForStars(int stars) const {
    return TheScoring->GetScoreForStars(stars, mBand->GetInstrumentBitfield(), GetBaseMaxPoints());
}

// ---- Band energy

void Player::SetEnergy(float energy) {
    constexpr float kPeriodMs = 100;
    if (mNet || TheSetlist->GetNoOverdrive() || !TheGameMode->Has("enable_star_power")) return;
    const bool rose = energy > mEnergy;
    SetEnergyAutomatically(energy);
    if (rose || PollMs() - mEnergySentMs >= kPeriodMs || mEnergy == 0) SendEnergy(PollMs());
    if (TheGameMode->InMode("tutorial")) Offer(Message("set_energy", energy));
}

void Player::SendEnergy(float now) {
    Offer(Message("send_update_energy"));
    mEnergySentMs = now;
}

void Player::SetEnergyAutomatically(float energy) {
    const bool wasReady = CanDeployStarPower();
    mEnergy = energy;
    const bool ready = CanDeployStarPower();
    if (Yrn::Object* meter = Hud().EnergyMeter()) {
        const char* state = mDeploying ? "deploying" : ready ? "ready" : "none";
        meter->Offer(Message("set_energy", energy, Symbol(state), mUser->GetTrackSym()));
    }
    if (mTrackType == kTrackDrum && ready != wasReady) EnableDrumFills(ready);
    if (ready != wasReady) GetTrackDisplay().SetCanDeploy(ready);
}

void Player::SetEnergyFromNet(float energy, bool deploying) {
    SetEnergyAutomatically(std::clamp(energy, 0.0f, 1.0f));
    if (mDeploying && !deploying) StopDeployingRovuEnergy(false);
}

bool Player::ShouldDrainEnergy() const {
    return !TheGameMode->Has("separate_parts") || TheSongDB->IsActive(PollMs(), mTrack, GetSlot());
}

void Player::UpdateEnergy(const SongPos& position) {
    if (!mDeploying || !TheGameMode->Has("enable_star_power")) return;
    if (ShouldDrainEnergy()) {
        const float beats =
            TickToBeat(WholeTick(position.mTotalTick)) - TickToBeat(WholeTick(GetSongPos().mTotalTick));
        SubtractEnergy(std::max(beats, 0.0f) * mParams.mDrainABeat);
    }
    if (mEnergy == 0) StopDeployingRovuEnergy(false);
}

// ---- Deploying

bool Player::CanDeployStarPower() const {
    return mEnergy >= mParams.mDeployThreshold && !mDeploying && TheGameMode->Has("enable_star_power");
}

bool Player::DeployRovuEnergyIfPossible() {
    if (mNet || !IsEnabled() || ReachedEnd() || mBand->MainPerformer()->IsGameOverReported() ||
        !TheGameMode->Has("enable_star_power"))
        return false;
    if (mDeploying && !mBand->AnyoneSaveable()) return false;
    if (mEnergy < mParams.mDeployThreshold) {
        mStats.mFailedDeploy = true;
        return false;
    }
    const int slots = mBand->SaveableSlots();
    mSavesOfDeploy = LocalDeployRovuEnergy();
    HandleType(Message("send_deploy", mSavesOfDeploy, slots));
    mStats.mDeployed = true;
    return true;
}

int Player::LocalDeployRovuEnergy() {
    const int saved = mBand->DeployRovuEnergy(mUser);
    mStats.mSavedCount += saved;
    ++mStats.mDeployCount;
    PerformDeployRovuEnergy(saved);
    if (saved > 0) TheGame->BranchToMovie("player_saved");
    return saved;
}

// Those whom it has saved are known by their slots.
void Player::RemoteDeploy(int saved, int slots) {
    for (Player* player : mBand->GetActivePlayers())
        if (const int slot = player->GetSlot(); slot >= 0 && slots >> slot & 1) player->Save(mUser);
    PerformDeployRovuEnergy(std::clamp<int>(saved, 0, RovuUserMgr::kNumSlots));
}

// Energy that saved somebody is spent at once.
void Player::PerformDeployRovuEnergy(int saved) {
    if (saved > 0) return SubtractEnergy(mParams.mSaveEnergy);
    mDeploying = true;
    mBand->UpdateBonusLevel(PollMs());
    Deploy();
}

void Player::Deploy() {
    PlayCue("rp_deployed_%s.cue");
    Hud().Deploy();
    PopupHelp("deploy", false);
    if (mTrackType == kTrackDrum && !mInCoda) EnableDrumFills(false);
    if (TheGameMode->InMode("tutorial")) Offer(Message("deploy"));
    TheVenue->OnDeploy(true);
    if (!mDeploying) TheVenue->OnDeploy(false); // the last shout of a song gets its cheer, and is over
}

void Player::StopDeployingRovuEnergy(bool silent) {
    mDeploying = false;
    mBand->UpdateBonusLevel(PollMs());
    if (!silent) PlayCue("rp_depleted_%s.cue");
    Hud().StopDeploy();
    SetEnergyAutomatically(mEnergy);
    if (CanDeployStarPower()) {
        GetTrackDisplay().SetCanDeploy(true);
        if (mTrackType == kTrackDrum) EnableDrumFills(true);
    }
    TheVenue->OnDeploy(false);
}

// The energy spent on saving players who all were back already is given back.
void Player::RemoteAlreadySaved() {
    if (mSavesOfDeploy > 0 && --mSavesOfDeploy == 0) AddEnergy(mParams.mSaveEnergy);
}

// ---- Energy phrases

void Player::CompleteCommonPhrase(bool unison, bool everyInstrument) {
    AddEnergy(mPhraseBonus ? mParams.mPhraseEnergy : 0);
    if (!unison) return;
    mStats.mCompletedUnisonPhrase = true;
    if (everyInstrument) mCompletedFullUnison = true;
}

void Player::UnisonHit() {
    Hud().SpotlightPhraseSuccess();
    const char* cue = MakeString("rp_captured_%s.cue", mUser->GetTrackSym());
    if (TheSynth) TheTaskMgr.Start(new MessageTask(TheSynth, Message("play", cue)), kTaskSeconds, 0);
    if (TheGameMode->InMode("tutorial")) Offer(Message("unison_hit"));
}

void Player::UnisonMiss(int phrase, bool unison) {
    GetTrackDisplay().OnMissPhrase(phrase);
    if (unison) mStats.mMissedUnisonPhrase = true;
}

void Player::RemoteUnison(Args args, void (CommonPhraseCapturer::*operation)(Player*, int, int)) {
    const int phrase = args.Int(0), track = args.Int(1);
    const int phrases = static_cast<int>(TheSongDB->GetSpotlightPhraseInfo().size());
    if (phrase < 0 || phrase >= phrases || track != mTrack) return;
    (mBand->GetCapturer().*operation)(this, phrase, track);
}

// ---- The enabled state

void Player::SetEnabledState(EnabledState state, RovuUser* by) {
    if (mNet) {
        // The player's own machine decides. Until it answers, nobody saves the player a second time.
        mSavePending |= state == kPlayerSaved;
        return;
    }
    const int tick = WholeTick(MsToTick(GetSongMs()));
    LocalSetEnabledState(state, tick, by);
    HandleType(Message("send_enabled_state", static_cast<int>(state), tick, by ? by->GetSlot() : -1));
    if (state == kPlayerFailed) Offer(Message("fail_player"));
}

void Player::RemoteEnabledState(Args args) {
    const int state = args.Int(0);
    if (state < kPlayerEnabled || state > kPlayerDisconnected) return;
    // That somebody has gone is known here already, but since when counts for all alike.
    if (state == kPlayerDisconnected && mEnabledState == state && !mDisabledExtents.empty()) {
        mDisabledExtents.back().start = args.Int(1);
        GetRovuPerformer()->GetNumStarsFloatStore(true);
        return;
    }
    LocalSetEnabledState(static_cast<EnabledState>(state), args.Int(1),
                         TheRovuUserMgr->GetUserFromSlot(args.Int(2)));
}

void Player::LocalSetEnabledState(EnabledState state, int tick, RovuUser* by) {
    mSavePending = false;
    if (state == kPlayerEnabled && mEnabledState == kPlayerFailed) mCrowd.SetDisplayValue(mParams.mSaveLevel);
    mFailedAtStart = mFailedAtStart && state == kPlayerFailed;
    mEnabledState = state;
    switch (state) {
    case kPlayerEnabled:
        Export(Message("enable_player"), false);
        for (Extent& extent : mDisabledExtents)
            if (extent.end == -1) extent.end = tick;
        break;
    case kPlayerFailed:
        BeginDisabled(tick);
        break;
    case kPlayerDisconnected:
        mCrowd.SetDisplayValue(0);
        SetAutoOn(true); // the song goes on with that part,
        BeginDisabled(tick);
        GetRovuPerformer()->GetNumStarsFloatStore(true); // and less is asked of a smaller band
        break;
    case kPlayerSaved:
        BeginReturn(by);
        break;
    }
}

// A failure ends the energy of the whole band. Whoever leaves takes only their own along.
void Player::BeginDisabled(int tick) {
    SetEnergy(0);
    if (!ThePlayScreen->IsLoaded()) return;
    const bool fails = mEnabledState == kPlayerFailed;
    if (mFailedAtStart) {
        mTimesFailed = 0;
    } else {
        for (Player* player : mBand->GetActivePlayers())
            if (player->mDeploying && (fails || player == this)) player->StopDeployingRovuEnergy(true);
        ++mTimesFailed;
    }
    mFailMs = PollMs();
    DisablePlayer();
    mDisabledExtents.push_back({tick, -1});
    if (fails) TheSetlist->SetPlayerFailed();
}

void Player::DisablePlayer() {
    if (!mFailedAtStart && TheSynth) {
        const char* cue = MakeString("%s_died.cue", mUser->GetTrackSym());
        if (!TheRovuUserMgr->IsMultiplayerGame())
            TheSynth->Play(cue);
        else if (Sequence* sound = TheSynth->TryFind<Sequence>(cue))
            sound->Play(0, GetSlot() % 2 ? 1.0f : -1.0f, 0);
    }
    Hud().DisablePlayer(mTimesFailed);
    if (Yrn::Object* world = TheVenue->GetWorld(); world && mEnabledState == kPlayerFailed)
        world->HandleType(Message("player_failed", mUser->GetTrackSym()));
    Export(Message("disable_player", mTimesFailed), false);
}

// An energy phrase whose beginning will have gone by when the player is back counts as missed.
void Player::BeginReturn(RovuUser* by) {
    mCrowd.SetDisplayValue(mParams.mSaveLevel);
    mEnableMs = PollMs() + mParams.mReturnMs;
    const int tick = WholeTick(MsToTick(mEnableMs));
    const int phrase = mTrackType == kTrackVocals ? -1 : TheSongDB->GetCommonPhraseID(mTrack, tick);
    if (phrase != -1) {
        const GameGemList& gems = TheSongDB->GetGemList(mTrack);
        const int next = gems.ClosestMarkerIdxAtOrAfterTick(tick);
        const int last = next == -1 ? gems.NumGems() - 1 : next - 1;
        Extent extent;
        if (last >= 0 && TheSongDB->GetCommonPhraseExtent(mTrack, phrase, extent) &&
            gems.GetGem(last).mTick >= extent.start)
            GetTrackDisplay().OnMissPhrase(phrase);
    }
    Hud().SavePlayer();
    HandleType(Message("save_player", static_cast<Yrn::Object*>(by)));
}

void Player::PollEnabledState() {
    switch (mEnabledState) {
    case kPlayerEnabled:
    case kPlayerDisconnected: // the crowd judges those who are still there
        break;
    case kPlayerFailed:
        // The meter sinks below the fail line, the faster the more there are who could have helped.
        if (!TheSetlist->GetNoCrowdMeter()) {
            const auto others =
                std::ranges::count_if(TheGame->GetActivePlayers(), [this](const Player* each) {
                    return each != this && each->mEnabledState != kPlayerDisconnected;
                });
            mCrowd.SetDisplayValue(-mParams.mCrowdLoss * static_cast<float>(others) * (PollMs() - mFailMs));
        }
        break;
    case kPlayerSaved:
        if (PollMs() >= mEnableMs) SetEnabledState(kPlayerEnabled, mUser);
        break;
    }
}

// Two at different machines may save the same player: the later one is told, and gets the energy back.
void Player::Save(RovuUser* by) {
    if (mNet || Saveable()) return SetEnabledState(kPlayerSaved, by);
    HandleType(Message("send_already_saved", static_cast<Yrn::Object*>(by)));
}

bool Player::Saveable() const {
    return mEnabledState == kPlayerFailed && mTimesFailed < kTimesToFail && !mSavePending &&
           !TheSetlist->GetNoBackFromBrink();
}

EnabledState Player::GetEnabledStateAt(float ms) const {
    if (mEnabledState == kPlayerSaved && ms >= mEnableMs) return kPlayerEnabled;
    if (mEnabledState == kPlayerDisconnected) return kPlayerDisconnected;
    const int tick = WholeTick(MsToTick(ms));
    const bool disabled =
        std::any_of(mDisabledExtents.begin(), mDisabledExtents.end(), [tick](const Extent& extent) {
            return extent.start <= tick && (extent.end < 0 || tick < extent.end);
        });
    return disabled ? kPlayerFailed : mEnabledState;
}

void Player::CheckCrowdFailure() {
    if (!IsEnabled() || !mCrowd.IsBelowLoseLevel() || !TheGameMode->Has("is_rovu_arrangement")) return;
    if (mCrowd.CantFailYet() || mUser->GetDifficulty() == kDifficultyEasy || TheSetlist->IsNoFailActive() ||
        mBand->MainPerformer()->IsGameOverReported())
        return mCrowd.SetDisplayValue(0);
    if (!mBand->AnyoneDisabled() && mBand->NumActivePlayers() > 1) TheGame->BranchToMovie("player_failed");
    SetEnabledState(kPlayerFailed, mUser);
}

// ---- Users who leave

float Player::GetShareOfSong() const {
    if (mEnabledState != kPlayerDisconnected) return 1;
    if (mDisconnectedAtStart || mDisabledExtents.empty()) return 0;
    const float leftMs = TickToMs(static_cast<float>(mDisabledExtents.back().start));
    const float songMs = TheSongDB->GetSongDurationMs(); // 0 before the song is loaded
    return leftMs > 0 && songMs > 0 ? std::min(leftMs / songMs, 1.0f) : 0;
}

DataNode Player::OnRemoteUserLeft(Args args) {
    if (!TheGameMode->InMode("h2h") && args.Obj<User>(0) == mUser) EnterDisconnectedState();
    return DataNode(1);
}

// The leader's machine goes on with the player, and tells the others since when. A machine that still loads
// doesn't hear it, so each marks for itself who has gone.
void Player::EnterDisconnectedState() {
    RovuUser* leader = TheSession->GetLeaderUser();
    if (leader && TheSession->HasUser(leader) && leader->IsLocal()) {
        mNet = false;
        if (leader->GetPlayer() && leader->GetPlayer()->IsFinished()) {
            WinGame(0);
            FinalizeStats();
        }
        SetEnabledState(kPlayerDisconnected, mUser);
    } else if (mEnabledState != kPlayerDisconnected) {
        LocalSetEnabledState(kPlayerDisconnected, WholeTick(MsToTick(GetSongMs())), mUser);
    }
}

DataNode Player::SendNetGameplayMsg(Args args, int first, User* to) {
    if (const DataNode code = args.Value(first); code.Type() != kDataInt) {
        ReportSlip("%s is no code for other consoles: see gameplay_codes.dta", code.ForceSym().Str());
        return DataNode(0);
    }
    TheSession->SendGameplay(to, *mUser, args.Bool(first + 1), args.Int(first), args.Int(first + 2),
                             args.Int(first + 3), args.Int(first + 4));
    return DataNode(1);
}

// ---- The coda

void Player::EnterCoda() {
    if (mEnabledState == kPlayerFailed || mEnabledState == kPlayerSaved) {
        mEnableMs = PollMs();
        GetTrackDisplay().SetGemsEnabledByPlayer();
        SetEnabledState(kPlayerEnabled, mUser);
    }
    mInCoda = true;
}
