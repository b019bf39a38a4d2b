#include "track/TrackPanel.h"

#include "beatmatch/MasterAudio.h"
#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"
#include "core/Timer.h"
#include "core/Trig.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "game/Scoring.h"
#include "track/SongTime.h"
#include "track/VocalTrack.h"

#include <algorithm>
#include <cmath>

const Messages<TrackPanel> TrackPanel::kMessages = {
    {"toggle_score_debug", &TrackPanel::ToggleScoreDebug},
    {"set_smasher_glowing", &TrackPanel::SetSmasherGlowing},
    {"pop_smasher", &TrackPanel::PopSmasher},
    {"track_reset", &TrackPanel::Reset},
    {"reload",
     [](TrackPanel& panel) {
         panel.Reload();
         panel.HookUpPlayers();
     }},
    {"get_first_track", &TrackPanel::GetTrack},
    {"rovu_to_slot",
     [](TrackPanel&, Args args) {
         const Ruza* const band = TheGame ? TheGame->GetRovu(args.Int(0)) : nullptr;
         const Player* const player = band ? band->GetActivePlayer(0) : nullptr;
         return player ? player->GetSlot() : -1;
     }},
    {"toggle_cam_tweaking", &TrackPanel::ToggleCamTweaking},
    {"foreach_track", &TrackPanel::ForEachTrack},
};
const Properties<TrackPanel> TrackPanel::kProperties = {};

TrackPanel::TrackPanel() = default;
TrackPanel::~TrackPanel() { TrackPanel::Unload(); }

TrackPanel* GetTrackPanel() {
    static const Symbol kTrackPanel("track_panel");
    const DataNode* const name = TheGameMode ? TheGameMode->TryProperty(kTrackPanel) : nullptr;
    return name ? ObjectDir::sMainDir->TryFind<TrackPanel>(name->ForceSym().Str()) : nullptr;
}

TrackPanelScene* GetTrackPanelDir() {
    const TrackPanel* const panel = GetTrackPanel();
    return panel ? panel->GetScene() : nullptr;
}

int TrackPanel::GetTrackNum(const Player* player) const {
    for (size_t i = 0; i < mTracks.size(); ++i)
        if (mTracks[i]->GetPlayer() == player) return static_cast<int>(i);
    return 0;
}

// ---- Coming and going

bool TrackPanel::IsLoaded() {
    if (!UIPanel::IsLoaded()) return false;
    if (TrackPanelScene* const scene = GetScene()) scene->SetTrackPanel(this);
    return true;
}

void TrackPanel::Enter() {
    Reload();
    UIPanel::Enter();
    TheTrackPanel.Provide(this);
    HookUpPlayers(); // a singer's scene is reset by that, so the intro must wait for it
    HandleType(Message("on_players_hooked_up"));
}

void TrackPanel::Exit() {
    CleanUpTracks();
    TheTrackPanel.Provide(nullptr);
    UIPanel::Exit();
}

void TrackPanel::Unload() {
    CleanUpTracks();
    if (IsEntered()) TheTrackPanel.Provide(nullptr);
    if (TrackPanelScene* const scene = GetScene()) scene->SetTrackPanel(nullptr);
    UIPanel::Unload();
}

// ---- Tracks

void TrackPanel::CreateTracks() {
    for (RovuUser* user : TheRovuUserMgr->GetParticipatingRovuUsers()) {
        auto track = NewTrack(user);
        track->SetName(MakeString("track%d", static_cast<int>(mTracks.size())), ObjectDir::sMainDir);
        user->SetTrack(track.get());
        mTracks.push_back(std::move(track));
    }
}

void TrackPanel::CleanUpTracks() {
    for (const auto& track : mTracks) {
        track->GetRovuUser()->SetTrack(nullptr);
        if (Player* const player = track->GetPlayer()) player->UnHookTrack();
    }
    mTracks.clear();
    mSides.clear();
}

void TrackPanel::Reload() {
    CleanUpTracks();
    CreateTracks();
    if (TrackPanelScene* const scene = GetScene()) scene->ResetPlayers();
    for (size_t i = 0; i < mTracks.size(); ++i) GiveScene(*mTracks[i], static_cast<int>(i));
    FindSides();
}

// In a band everybody has the scene of the instrument, otherwise that of the place.
void TrackPanel::GiveScene(Track& track, int i) {
    PanelDir* const scene = LoadedDir();
    const Symbol type = track.GetRovuUser()->GetTrackSym();
    const bool band = TheGameMode->Has("is_rovu_arrangement");
    if (!scene) return;
    if (band) scene->SetProperty(type, DataNode(1));
    const bool vocals = track.GetRovuUser()->GetTrackType() == kTrackVocals;
    const char* const name = band ? type.Str() : MakeString(vocals ? "track_%d_vox" : "track_%d", i);
    auto* const dir = scene->TryFind<RndDir>(name);
    track.SetDir(dir);
    if (!dir) return;
    dir->SetProperty("instrument", DataNode(type));
    dir->Offer(Message("init", DataNode(static_cast<Yrn::Object*>(&track))));
}

void TrackPanel::HookUpPlayers() {
    for (const auto& track : mTracks)
        if (Player* const player = track->GetPlayer()) player->HookupTrack();
}

void TrackPanel::ForEachTrack(Args args) {
    std::vector<ObjectId> tracks;
    for (const auto& track : mTracks) tracks.emplace_back(track.get());
    args.ExecuteForEach(0, tracks);
}

// ---- Bands and their displays

void TrackPanel::FindSides() {
    if (!TheGame || !LoadedDir()) return;
    if (TheGame->NumBands() > 1) {
        const Player *first = TheGame->GetRovu(0)->GetActivePlayer(0),
                     *second = TheGame->GetRovu(1)->GetActivePlayer(0);
        mSwapped = first && second && first->GetSlot() > second->GetSlot();
        mSides = {FindSide(0), FindSide(1)};
    } else {
        for (const char* board : {"scoreboard", "star_meter"})
            mSides.push_back({LoadedDir()->FindObject(board), nullptr, TheGame->GetMainPerformer()});
    }
    if (!TheGameMode->Has("show_stars")) return;
    for (const Side& side : mSides)
        if (side.mPerformer) side.mPerformer->GetNumStarsFloatStore(true);
}

// A band whose player has left shows nothing.
TrackPanel::Side TrackPanel::FindSide(int band) const {
    const Ruza& ruza = *TheGame->GetRovu(band);
    const Player* const player = ruza.GetActivePlayer(0);
    if (!player || player->GetSlot() == -1) return {nullptr, nullptr, ruza.MainPerformer()};
    const int place = (mSwapped ? 1 - band : band) + 1;
    Side side;
    side.mPerformer = ruza.MainPerformer();
    side.mBand = band;
    side.mBoard = LoadedDir()->FindObject(MakeString("scoreboard_p0%d", place));
    if (side.mBoard) side.mBoard->HandleType(Message("reset"));
    if (!GetScene() || !GetScene()->IsH2HVocalGame())
        side.mBonus =
            dynamic_cast<EndingBonusScene*>(LoadedDir()->FindObject(MakeString("ending_bonus_p0%d", place)));
    return side;
}

// ---- Running

void TrackPanel::Reset() {
    const bool practises = TheGameMode->Has("has_song_sections"); // and may have chosen others
    for (const auto& track : mTracks) {
        if (practises)
            track->SetupGems(0);
        else
            track->Jump(1000 * SongSeconds());
    }
    HandleType(Message("on_reset"));
    TrackPanelScene* const scene = GetScene();
    if (scene) scene->ConfigureTracks();
    if (TheSetlist->GetNoOverdrive())
        for (const auto& track : mTracks) track->SetNoOverdrive();
    if (scene) scene->Reset();
    mDrawEnabled = true;
    mPulsesStarted = false;
}

void TrackPanel::Poll() {
    if (!TheSongDB || TheSongDB->GetNumTracks() == 0 || !TheGame || TheGame->IsWaiting()) return;
    const float songMs = 1000 * SongSeconds();
    if (songMs > 0) StartPulseAnims();
    mCamTweaker.PollCameraParameters(LoadedDir(), TheTaskMgr.DeltaUISeconds());
    for (const auto& track : mTracks) track->Poll(songMs);
    PollBand(songMs);
    UIPanel::Poll();
}

void TrackPanel::PollBand(float songMs) {
    ShowScores();
    const RovuPerformer* const performer = TheGame->GetMainPerformer();
    TrackPanelScene* const scene = GetScene();
    if (!scene || !performer) return;
    if (TheGameConfig->IsMultiplayerVs()) ShowScoreDifference();
    if (performer->GetRovu()) scene->SetMultiplier(performer->GetRovu()->EnergyMultiplier());
    if (TheSongDB->IsInCoda(static_cast<int>(MsToTick(songMs)))) ShowCoda();
    scene->SetCrowdRating(performer->GetCrowd().GetDisplayValue());
}

void TrackPanel::ShowScores() {
    mScoreFrame = !mScoreFrame;
    if (!mScoreFrame && !TheGameMode->Has("show_stars")) return;
    for (const Side& side : mSides) {
        if (!side.mBoard || !side.mPerformer) continue;
        Message& message = mScoreFrame ? mSetScore : mSetStars;
        message.Arg(0) = mScoreFrame ? GetShownScore(side) : side.mPerformer->GetNumStarsFloatFast(true);
        side.mBoard->Offer(message);
    }
}

// What the setlist is won by. Points include the bonuses that a contest keeps apart, since they decide it.
DataNode TrackPanel::GetShownScore(const Side& side) const {
    const RovuPerformer& performer = *side.mPerformer;
    const SetlistHost::WinMetric metric = TheSetlist->GetWinMetric();
    if (metric == SetlistHost::kWinByStreak) return performer.GetRovu()->GetLongestStreak();
    if (metric == SetlistHost::kWinByStars) return performer.GetTotalStars();
    const int bonuses = side.mBand == -1 ? 0 : TheGame->GetContestScore(side.mBand) - performer.GetScore();
    return performer.GetAccumulatedScore() + bonuses;
}

void TrackPanel::ShowScoreDifference() {
    if (TheGame->NumBands() < 2) return;
    const int difference = TheGame->GetContestScore(1) - TheGame->GetContestScore(0);
    GetScene()->SetScoreDiff(ApplyDeltaCurve(mSwapped ? -difference : difference), nullptr);
}

int ApplyDeltaCurve(int difference) {
    constexpr int kWide = 10000; // from here on as they are
    if (std::abs(difference) >= kWide) return difference;
    return static_cast<int>(kWide * std::sin(double(kPi) / 2 * difference / kWide));
}

void TrackPanel::ShowCoda() {
    if (!TheGameConfig->IsMultiplayerVs() || GetScene()->IsH2HVocalGame())
        return GetScene()->SetCodaScore(TheGame->GetMainPerformer()->CodaScore());
    for (const Side& side : mSides)
        if (side.mBonus) side.mBonus->SetScore(side.mPerformer->CodaScore());
}

// With the next beat, as it will be seen a frame from now.
void TrackPanel::StartPulseAnims() {
    constexpr float kFrameMs = 16.7f;
    if (mPulsesStarted) return;
    float beat = MsToBeat(BeatToMs(TheTaskMgr.Beat()) + kFrameMs), offset = 0;
    if (SystemConfig("track_graphics")->FindData("pulse_offset", offset)) beat += offset;
    const float delay = std::floor(beat) + 1 - beat;
    if (TrackPanelScene* const scene = GetScene()) scene->StartPulseAnims(delay);
    for (const auto& track : mTracks) track->StartPulseAnims(delay);
    mPulsesStarted = true;
}

void TrackPanel::Draw() {
    static const Symbol kTimer("hud_track_draw");
    const AutoTimer timer(kTimer);
    if (mDrawEnabled) UIPanel::Draw();
}

void TrackPanel::StartPauseCountIn() {
    if (TrackPanelScene* const scene = GetScene()) scene->StartPauseCountIn();
}

void TrackPanel::ResetPauseCountIn() {
    if (TrackPanelScene* const scene = GetScene()) scene->ResetPauseCountIn();
}

void TrackPanel::SetSmasherGlowing(int slot, bool on) {
    for (const auto& track : mTracks) track->SetSmasherGlowing(slot, on);
}

void TrackPanel::PopSmasher(int slot) {
    for (const auto& track : mTracks) track->PopSmasher(slot);
}

void TrackPanel::ToggleScoreDebug() {
    for (const auto& track : mTracks)
        if (auto* vocals = dynamic_cast<VocalTrack*>(track.get())) vocals->ToggleScoreDebug();
}

// ---- For the players

void TrackPanel::UnisonStart() {
    if (TrackPanelScene* const scene = GetScene()) scene->UnisonStart();
}
void TrackPanel::UnisonEnd() {
    if (TrackPanelScene* const scene = GetScene()) scene->UnisonEnd();
}
void TrackPanel::UnisonSucceed() {
    if (TrackPanelScene* const scene = GetScene()) scene->UnisonSucceed();
}
void TrackPanel::CodaEnd() {
    if (TrackPanelScene* const scene = GetScene()) scene->CodaEnd();
}
void TrackPanel::SoloEnd(TrackHud& hud, int bonus, Symbol award) {
    if (TrackPanelScene* const scene = GetScene()) scene->SoloEnd(hud, bonus, award);
}

void TrackPanel::UnisonPlayerSuccess(Player* player) {
    EndingBonusScene* const bonus = GetScene() ? GetScene()->GetEndingBonus() : nullptr;
    if (player && bonus) bonus->PlayerSuccess(GetTrackInstrument(player->GetUser()->GetTrackSym()));
}
void TrackPanel::UnisonPlayerFailure(Player* player) {
    EndingBonusScene* const bonus = GetScene() ? GetScene()->GetEndingBonus() : nullptr;
    if (player && bonus) bonus->PlayerFailure(GetTrackInstrument(player->GetUser()->GetTrackSym()));
}

// ---- For the scene

bool TrackPanel::InGame() const { return TheGame != nullptr; }
int TrackPanel::GetNumPlayers() const { return TheRovuUserMgr->GetNumParticipants(); }
std::vector<TrackInstrument> TrackPanel::GetTrackOrder(bool gemsOnly) const {
    return TheGameConfig->GetInstrumentTrackOrder(gemsOnly);
}
bool TrackPanel::ShouldUpdateScrollSpeed() const { return !TheGameMode->InMode("drum_trainer"); }
int TrackPanel::GetGameExcitement() const { return TheGame ? TheGame->GetCrowdExcitement() : 0; }
int TrackPanel::MaxDeltaPoints() const { return TheGame ? TheGame->GetMaxDelta() : 0; }
int TrackPanel::GetTieWindow() const { return TheGame ? TheGame->GetTieWindow() : 0; }

float TrackPanel::CrowdRatingDefaultVal(Symbol difficulty) const {
    const Difficulty known = SymToDifficulty(difficulty);
    return TheScoring->GetCrowdConfig(known == kNumDifficulties ? kDifficultyEasy : known, nullptr)
        .FindFloat("initial_display_level");
}

void TrackPanel::PushCrowdReaction(bool on) {
    MasterAudio* const audio = TheGame ? TheGame->GetAudio() : nullptr;
    if (audio && TheGameMode->Has("crowd_reacts")) audio->SetCrowdFader(on ? 0.0f : -96.0f);
}

void TrackPanel::SetWinningGlow(int winner, RndDir* first, RndDir* second) const {
    constexpr int kFirst = 3, kSecond = 4; // as the meter's script says it
    if (first) first->Offer(Message("set_glowing", DataNode(int(winner == kFirst))));
    if (second) second->Offer(Message("set_glowing", DataNode(int(winner == kSecond))));
}
