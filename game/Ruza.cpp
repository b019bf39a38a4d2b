#include "game/Ruza.h"

#include "beatmatch/TimeConversion.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/TempoMap.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/SongDB.h"
#include "game/TrackDisplay.h"
#include "game/VocalPlayer.h"

#include <algorithm>

const Messages<Ruza> Ruza::kMessages = {
    {"rovu_performer", &Ruza::MainPerformer},
    {"main_performer", &Ruza::MainPerformer},
    {"num_active_players", &Ruza::NumActivePlayers},
    {"active_player", &Ruza::GetActivePlayer},
    {"get_multiplier_active", [](Ruza& band) { return band.mMultiplierActive; }},
    {"set_multiplier_active", &Ruza::SetMultiplierActive},
    {"set_crowd_meter_active", &Ruza::SetCrowdMeterActive},
    {"multiplier", &Ruza::EnergyMultiplier},
    {"max_multiplier", &Ruza::GetMaxMultiplier},
    {"longest_multiplier_ms", &Ruza::GetLongestMultiplierMs},
    {"longest_streak", &Ruza::GetLongestStreak},
};
const Properties<Ruza> Ruza::kProperties;

Ruza::Ruza(bool separate, int index, RovuUser* user, BeatMaster* conductor)
    : mBonuses(ScoringBlock("bonuses")) {
    SetName(MakeString("rovu_%i", index), ObjectDir::sMainDir);
    mPerformer = std::make_unique<RovuPerformer>(this);
    for (RovuUser* member : TheRovuUserMgr->GetParticipatingRovuUsers()) {
        if (separate && member != user) continue;
        mPlayers.push_back(NewPlayer(conductor, member));
        Player& player = *mPlayers.back();
        mActivePlayers.push_back(&player);
        member->SetPlayer(&player);
        NamePlayer(player, *member);
        player.GetCrowd().SetLoseLevel(mPerformer->GetCrowd().GetLoseLevel());
    }
    for (Player* player : mActivePlayers) player->ConfigureBehavior();
}

Ruza::~Ruza() {
    for (const Player* player : mActivePlayers) {
        RovuUser* const user = player->GetUser();
        user->SetPlayer(nullptr);
        const bool hasLeft = !user->IsLocal() && !TheSession->HasUser(user);
        if (hasLeft) user->SetSlot(-1); // or they would play the next song of a set
    }
}

std::unique_ptr<Player> Ruza::NewPlayer(BeatMaster* conductor, RovuUser* user) {
    const int track = TheGameConfig->GetTrackNum(user->GetUserGuid());
    if (user->GetTrackType() != kTrackVocals)
        return std::make_unique<GemPlayer>(user, conductor, this, track);
    const int singers = TheGameMode->InMode("h2h") ? 1 : TheGameConfig->GetTrackConfig().NumSingers();
    return std::make_unique<VocalPlayer>(user, conductor, this, track, singers);
}

// Two users may go by the same name, and one of them may sit at another machine: the second gets the slot
// too.
void Ruza::NamePlayer(Player& player, RovuUser& user) const {
    String name = MakeString("player_%s", user.UserName());
    if (ObjectDir::sMainDir->FindObject(name.c_str())) name += MakeString("_%d", user.GetSlot());
    player.SetName(name.c_str(), ObjectDir::sMainDir);
}

Player* Ruza::GetActivePlayer(int i) const {
    return i >= 0 && i < NumActivePlayers() ? mActivePlayers[i] : nullptr;
}

bool Ruza::HasPlayer(const Player* player) const { return player && player->GetRovu() == this; }

int Ruza::GetInstrumentBitfield() const {
    int instruments = 0;
    for (const Player* player : mActivePlayers) instruments |= 1 << player->GetTrackType();
    return instruments;
}

void Ruza::Poll(float ms, const SongPos& position) {
    for (Player* player : mActivePlayers) player->Poll(ms, position);
    ShowRescueHelp();
    mPerformer->Poll(ms, position);
    CheckCoda(position);
    UpdateBonusLevel(ms);
}

void Ruza::Restart() {
    for (Player* player : mActivePlayers) player->Restart();
    mPerformer->Restart();
    mMaxMultiplier = 1;
    mLongestMultiplierMs = mDeployStartMs = 0;
    mResultsSent = false;
    ReopenCoda();
    mCapturer.Reset();
    UpdateBonusLevel(0);
}

void Ruza::Jump(float ms, bool matcherToo) {
    for (Player* player : mActivePlayers) player->Jump(ms, matcherToo);
    if (MsToTick(ms) <= static_cast<float>(TheSongDB->GetCodaStartTick())) ReopenCoda();
    mCapturer.Reopen();
}

// ---- Band energy

void Ruza::UpdateBonusLevel(float ms) {
    if (!mMultiplierActive) return;
    const int level =
        static_cast<int>(std::count_if(mActivePlayers.begin(), mActivePlayers.end(),
                                       [](const Player* p) { return p->IsDeployingRovuEnergy(); }));
    if (level != mBonusLevel) {
        if (mBonusLevel == 0) mDeployStartMs = ms;
        mBonusLevel = level;
        const DataArray* multipliers = mBonuses.FindArray("multiplier");
        const DataArray* values = multipliers ? multipliers->Array(1) : nullptr;
        mMultiplier = values && level < values->Size() ? values->Int(level) : 1;
        mMaxMultiplier = std::max(mMaxMultiplier, mMultiplier);
    }
    if (level > 0) mLongestMultiplierMs = std::max(mLongestMultiplierMs, ms - mDeployStartMs);
}

int Ruza::EnergyCrowdBoost() const {
    const DataArray* boosts = mBonuses.FindArray("crowd_boost");
    const DataArray* values = boosts ? boosts->Array(1) : nullptr;
    return values && mBonusLevel < values->Size() ? values->Int(mBonusLevel) : 1;
}

void Ruza::SetMultiplierActive(bool active) {
    mMultiplierActive = active;
    if (!active) {
        mMaxMultiplier = 1;
        mLongestMultiplierMs = mDeployStartMs = 0;
    }
    for (Player* player : mActivePlayers) player->SetMultiplierActive(active);
    mPerformer->SetMultiplierActive(active);
    UpdateBonusLevel(mPerformer->PollMs()); // whoever deployed may have stopped meanwhile
}

bool Ruza::AnyoneDisabled() const {
    return std::any_of(mActivePlayers.begin(), mActivePlayers.end(),
                       [](const Player* player) { return player->GetEnabledState() == kPlayerFailed; });
}

bool Ruza::AnyoneSaveable() const { return !mPerformer->IsGameOverReported() && SaveableSlots() != 0; }

int Ruza::SaveableSlots() const {
    int slots = 0;
    for (const Player* player : mActivePlayers)
        if (player->Saveable()) slots |= 1 << player->GetSlot();
    return slots;
}

// Whoever has the energy is told how to bring a band mate back. One track tells them all.
void Ruza::ShowRescueHelp() const {
    if (mActivePlayers.empty()) return;
    TrackHud& hud = mActivePlayers[0]->Hud();
    AnyoneSaveable() ? hud.PlayerDisabled() : hud.PlayerSaved();
}

int Ruza::DeployRovuEnergy(RovuUser* user) {
    int saved = 0;
    for (Player* player : mActivePlayers) {
        if (!player->Saveable()) continue;
        player->Save(user);
        ++saved;
    }
    return saved;
}

// ---- The coda

// There is none for a singer alone.
bool Ruza::HasCodaBegun(const SongPos& position) const {
    const int start = TheSongDB->GetCodaStartTick();
    return start > 0 && WholeTick(position.mTotalTick) > start &&
           (NumActivePlayers() != 1 || mActivePlayers[0]->GetTrackType() != kTrackVocals);
}

void Ruza::CheckCoda(const SongPos& position) {
    if (mCodaDone || !HasCodaBegun(position) || !IsEndOfCoda(WholeTick(position.mTotalTick))) return;

    const auto singer = std::find_if(mActivePlayers.begin(), mActivePlayers.end(), [](const Player* player) {
        return player->GetTrackType() == kTrackVocals;
    });
    if (singer != mActivePlayers.end() && !(*singer)->IsCodaDecided()) // nobody has heard the scream
        (*singer)->AutoplaysCoda() ? FinishedCoda(*singer) : BlowCoda(*singer);
    if (!std::all_of(mActivePlayers.begin(), mActivePlayers.end(),
                     [](const Player* player) { return player->IsCodaDecided(); }))
        return;
    if (EveryoneFinishedCoda()) WinCoda();
    if (TheGameMode->Has("has_track")) TheTrackPanel->CodaEnd();
    mCodaDone = true;
}

bool Ruza::IsEndOfCoda(int tick) const {
    int last = 0;
    for (const Player* player : mActivePlayers) {
        const int track = player->GetTrackNum();
        const int gems = TheSongDB->GetTotalGems(track);
        if (gems > 0) last = std::max(last, TheSongDB->GetGem(track, gems - 1).mTick);
    }
    return tick >= last;
}

void Ruza::DealWithCodaGem(Player* player, bool hit, bool last) {
    if (!hit)
        BlowCoda(player);
    else if (last)
        FinishedCoda(player);
}

void Ruza::BlowCoda(Player* player) {
    if (player->IsNet() || player->IsCodaFinished()) return;
    LocalBlowCoda(player);
    player->Offer(Message("send_blow_coda"));
}

void Ruza::LocalBlowCoda(Player* player) {
    if (player->IsCodaBlown()) return;
    TellScreen("coda_blown");
    for (Player* other : mActivePlayers) {
        other->Hud().CodaFail(other == player);
        other->ResetCodaPoints();
        if (TheGameMode->InMode("tutorial")) other->Offer(Message("coda_blown"));
    }
    player->SetCodaBlown();
    mCodaState = kCodaBlown;
}

void Ruza::FinishedCoda(Player* player) {
    if (player->IsNet()) return;
    LocalFinishedCoda(player);
    player->Offer(Message("send_hit_last_coda_gem", player->GetCodaPoints()));
}

void Ruza::LocalFinishedCoda(Player* player) {
    if (player->IsCodaBlown()) return;
    player->SetCodaFinished();
    if (TheGameMode->Has("has_track")) TheTrackPanel->UnisonPlayerSuccess(player);
}

bool Ruza::EveryoneFinishedCoda() const {
    return mCodaState != kCodaBlown &&
           std::all_of(mActivePlayers.begin(), mActivePlayers.end(),
                       [](const Player* player) { return player->IsCodaFinished(); });
}

void Ruza::WinCoda() {
    TellScreen("coda_success");
    for (Player* player : mActivePlayers) {
        player->Hud().CodaSuccess();
        player->AddCodaPoints();
        if (TheGameMode->InMode("tutorial")) player->Offer(Message("coda_success"));
    }
    mCodaState = kCodaWon;
}

// It lies ahead again.
void Ruza::ReopenCoda() {
    for (Player* player : mActivePlayers) player->ReopenCoda();
    mCodaDone = false;
    mCodaState = kCodaOpen;
}

void Ruza::EndCoda(const SongPos& position) {
    if (mCodaState != kCodaOpen || !HasCodaBegun(position)) return;
    for (Player* player : mActivePlayers)
        if (!player->IsCodaDecided()) BlowCoda(player);
    CheckCoda(position);
}

bool Ruza::SettleResults(const SongPos& position) {
    if (mCodaState == kCodaOpen && HasCodaBegun(position) && !mPerformer->IsLost()) return false;
    if (!mResultsSent) {
        mResultsSent = true;
        for (Player* player : mActivePlayers) {
            if (player->IsNet()) continue;
            player->FinalizeStats();
            player->SendRemoteStats(player->GetUser());
        }
    }
    const auto isKnown = [](Player* player) {
        return !player->IsNet() || player->GetStats().mFinalized ||
               player->GetEnabledState() == kPlayerDisconnected;
    };
    if (!std::all_of(mActivePlayers.begin(), mActivePlayers.end(), isKnown)) return false;
    mPerformer->FinalizeStats();
    return true;
}

void Ruza::TellScreen(Symbol message) const {
    if (Yrn::Object* panel = ThePlayScreen->GetPanel()) panel->Offer(Message(message));
}

// ---- The rest

int Ruza::GetLongestStreak() const {
    int longest = mLongestStreak;
    for (const Player* player : mActivePlayers) longest = std::max(longest, player->GetLongestStreak());
    return longest;
}

void Ruza::SetCrowdMeterActive(bool active) {
    for (Player* player : mActivePlayers) player->SetCrowdMeterActive(active);
    mPerformer->SetCrowdMeterActive(active);
}

void Ruza::ForceStars(int stars) {
    for (Player* player : mActivePlayers) player->ForceStars(stars);
}
