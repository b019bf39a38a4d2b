#include "track/Track.h"

#include "game/Game.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/Ruza.h"
#include "track/GemTrack.h"
#include "track/TrackPanel.h"
#include "track/TrackWidget.h"
#include "track/VocalTrack.h"
#include "ui/UILabel.h"

const Messages<Track> Track::kMessages = {
    {"get_dir", &Track::GetDir},
    {"get_obj", &Track::GetObj},
    {"get_player_config", &Track::GetRovuUser},
    {"panel", [](Track&) -> Yrn::Object* { return GetTrackPanel(); }},
    {"player", &Track::GetPlayer},
    {"refresh_hud", &Track::RefreshPlayerHUD},
    {"set_playing_intro", &Track::SetPlayingIntro},
};
const Properties<Track> Track::kProperties = {};

DataNode Track::Unanswered(DataArray* message, bool warn) {
    return GetDir() ? GetDir()->Handle(message, warn) : Yrn::Object::Unanswered(message, warn);
}

Yrn::Object* Track::GetObj(Symbol name) const {
    return GetDir() ? GetDir()->FindObject(name.Str()) : nullptr;
}

float TrackInterface::NextKickNoteMs() const { return std::numeric_limits<float>::max(); }

// ---- The player

bool Track::HasLocalPlayer() const { return GetPlayer() && !GetPlayer()->IsNet(); }
bool Track::HasNetPlayer() const { return GetPlayer() && (GetPlayer()->IsNet() || PlayerDisconnected()); }
const char* Track::UserName() const { return GetPlayer() ? GetRovuUser()->UserName() : ""; }
const char* Track::GetPlayerName() const { return GetPlayer() ? GetRovuUser()->IntroName() : ""; }
const char* Track::GetTrackIcon() const { return GetPlayer() ? GetRovuUser()->GetTrackIcon() : ""; }
int Track::GetPlayerDifficulty() const { return GetPlayer() ? GetRovuUser()->GetDifficulty() : 0; }

void Track::SetUserNameLabel(ObjectDir* dir, const char* label) {
    if (UILabel* const found = dir->TryFind<UILabel>(label))
        found->SetDisplayText(GetRovuUser()->IntroName(), true);
}

bool Track::PlayerDisabled() const { return GetPlayer() && GetPlayer()->GetEnabledState() != kPlayerEnabled; }
bool Track::PlayerDisconnected() const {
    return GetPlayer() && GetPlayer()->GetEnabledState() == kPlayerDisconnected;
}
bool Track::FailedAtStart() const { return GetPlayer() && GetPlayer()->HasFailedAtStart(); }
bool Track::IsDeployingOverdrive() const { return GetPlayer() && GetPlayer()->IsDeployingRovuEnergy(); }
int Track::GetRovuMultiplier() const { return GetPlayer() ? GetPlayer()->GetRovu()->EnergyMultiplier() : 1; }

bool Track::ShouldDisablePopupHelp() const {
    return GetPlayer() && (GetPlayerDifficulty() >= kDifficultyHard || GetPlayer()->IsNet());
}

// ---- The game

bool Track::InGame() const { return TheGame != nullptr; }
bool Track::InGameMode(Symbol mode) const { return TheGameMode->InMode(mode); }
bool Track::IsGameOver() const { return ThePlayScreen->IsGameOver(); }
bool Track::IsGamePaused() const { return TheGame && TheGame->IsPaused(); }
bool Track::IsNoFailActive() const { return TheSetlist->IsNoFailActive(); }
bool Track::GetNoBackFromBrink() const { return TheSetlist->GetNoBackFromBrink(); }

void Track::SetPlayingIntro(float durationMs) {
    if (!TheGame) return;
    mIntroEndMs = TheGame->GetSongMs() + durationMs;
    ThePlayScreen->SetPlayingTrackIntroUntil(mIntroEndMs);
}

// A drummer can deploy in a fill, a singer in a freestyle section, and the others at any time.
void Track::DTSPopup(bool show) const {
    if (!TheGame) return;
    for (const Player* player : TheGame->GetActivePlayers()) {
        bool can = player->GetEnabledState() == kPlayerEnabled && player->CanDeployStarPower() &&
                   !player->IsLost() && !GetNoBackFromBrink();
        if (player->GetTrackType() == kTrackDrum) can = can && player->InFill();
        if (player->GetTrackType() == kTrackVocals) can = can && player->InFreestyleSection();
        const bool lefty = player->GetUser()->GetGameplayOptions()->GetLefty();
        player->PopupHelp(lefty ? "deploy_to_save_lefty" : "deploy_to_save", show && can);
    }
}

// ---- The HUD

void Track::RefreshPlayerHUD() {
    TrackScene* const hud = GetRovuTrack();
    const Player* const player = GetPlayer();
    if (!hud || !player) return;
    hud->RefreshStreakMeter(player->GetCurrentStreak(), player->GetIndividualMultiplier(),
                            player->GetNotesPerStreak());
    hud->RefreshOverdrive(player->GetEnergy(), player->CanDeployStarPower());
}

void Track::StartPulseAnims(float delay) {
    if (TrackScene* const hud = GetRovuTrack()) hud->StartPulseAnims(delay);
}

void Track::SetNoOverdrive() {
    if (TrackScene* const hud = GetRovuTrack()) hud->SetNoOverdrive();
}

void Track::RefreshCrowdRating() {
    TrackScene* const hud = GetRovuTrack();
    if (!hud) return;
    if (const Player* const player = GetPlayer()) ShowCrowdRating(*player, *hud);
    hud->RefreshCrowdRating(mCrowdRating, mCrowdState);
}

void Track::Poll(float songMs) {
    Player* const player = GetPlayer();
    TrackScene* const hud = GetRovuTrack();
    if (player && hud) {
        ShowCrowdRating(*player, *hud);
        ShowStreak(*player, *hud);
    }
    if (PlayingIntro() && songMs > mIntroEndMs) mIntroEndMs = kNever;
}

void Track::ShowCrowdRating(const Player& player, TrackScene& hud) {
    const CrowdRating& crowd = player.GetCrowd();
    if (crowd.GetDisplayValue() == mCrowdRating) return;
    mCrowdRating = crowd.GetDisplayValue();
    CrowdMeterState state = crowd.GetExcitement() <= kExcitementBad ? kCrowdMeterFailing : kCrowdMeterNormal;
    if (crowd.IsBelowLoseLevel() && !IsNoFailActive() && GetPlayerDifficulty() != kDifficultyEasy)
        state = kCrowdMeterFailed;
    const bool changed = state != mCrowdState;
    mCrowdState = state;
    hud.SetCrowdRating(mCrowdRating, changed ? state : kCrowdMeterUnchanged);
}

void Track::ShowStreak(const Player& player, TrackScene& hud) {
    const int streak = player.GetCurrentStreak();
    if (streak == mStreak || !TheGameMode->Has("enable_streak")) return;
    if (streak > mStreak)
        hud.SetStreak(streak, player.GetIndividualMultiplier(), player.GetNotesPerStreak(), false);
    else if (mStreak > 0 && !IsGameOver())
        hud.BreakStreak(false);
    mStreak = streak;
}

// ---- Start

std::unique_ptr<Track> NewTrack(RovuUser* user) {
    if (user->GetTrackType() == kTrackVocals) return std::make_unique<VocalTrack>(user);
    return std::make_unique<GemTrack>(user);
}

void TrackInit() {
    Yrn::Object::Register<TrackDir>();
    Yrn::Object::Register<TrackWidget>();
    Yrn::Object::Register<TrackWidgetColored>();
    Yrn::Object::Register<TrackPanel>();
}
