#include "game/PlayScreen.h"

#include "beatmatch/MasterAudio.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"

#include <algorithm>

PlayScreen::PlayScreen() { ThePlayScreen.Provide(this); }

PlayScreen::~PlayScreen() {
    UnloadSong();
    ThePlayScreen.Provide(nullptr);
}

// ---- A song

void PlayScreen::StartLoadSong() {
    UnloadSong();
    mGame = std::make_unique<Game>();
    mGame->Load(false);
}

void PlayScreen::UnloadSong() {
    mGame.reset();
    mState = kLoading;
}

bool PlayScreen::IsSongReady() const { return mGame && mGame->IsReady(); }
bool PlayScreen::HasSongFailed() const { return mGame && mGame->Failed(); }

float PlayScreen::GetStartMs() const {
    float introMs = 0;
    if (!TheGameMode->Has("is_practice"))
        if (const DataArray* game = SystemConfig("game")) game->FindData("intro_ms", introMs, false);
    return -introMs;
}

void PlayScreen::StartGame() {
    if (IsSongReady()) Begin(&Game::Start);
}

void PlayScreen::Restart() {
    if (mGame && !mGame->IsWaiting()) Begin(&Game::Restart);
}

void PlayScreen::Begin(void (Game::*start)(float)) {
    mState = kIntro;
    mClock.Reset();
    mTrackIntroEndMs = GetStartMs();
    (*mGame.*start)(GetStartMs());
    if (const PersistentGameData* data = TheSetlist->GetPersistentGameData())
        mGame->LoadPersistentGameData(*data);
    SetClock();
}

void PlayScreen::SetPaused(bool paused) {
    if (mGame && mState != kGameOver) mGame->SetPaused(paused);
}

// ---- A frame

void PlayScreen::Poll() {
    if (!mGame) return;
    mGame->PollLoading();
    if (mGame->IsWaiting() || mGame->IsPaused()) return;
    mGame->Poll();
    if (mState == kIntro && mGame->HasSongStarted()) mState = kPlaying;
    SetClock();
}

void PlayScreen::SetClock() {
    if (!mDrivesClock) return;
    const float ms = mClock.DeJitter(mGame->GetSongMs() + mGame->GetSongToTaskMgrMs());
    TheTaskMgr.SetSeconds(ms / 1000, false);
}

void PlayScreen::SetPlayingTrackIntroUntil(float ms) { mTrackIntroEndMs = std::max(mTrackIntroEndMs, ms); }
bool PlayScreen::IsPlayingTrackIntro() const { return mGame && mGame->GetSongMs() < mTrackIntroEndMs; }

// ---- The end

void PlayScreen::SetGameOver(bool won) {
    if (mState == kGameOver) return;
    mState = kGameOver;
    mGame->FinishStats();
    const int result = mGame->GetResult(won);
    if (!TheSession->EndGame(result)) OnGameEnded(result);
}

void PlayScreen::OnGameEnded(int result) {
    static const char* const kMessages[] = {
        nullptr, "game_lost", "game_won", "first_rovu_won", "second_rovu_won", "game_tied", "finale_won",
    };
    mState = kGameOver;
    if (result == kGameLost) mGame->GetAudio()->SetPaused(true); // nobody wants to hear the rest
    for (Player* player : mGame->GetActivePlayers()) player->Handle(Message("on_game_over"), false);
    PersistentGameData* data = TheSetlist->GetPersistentGameData();
    if (data && result != kGameLost) mGame->SavePersistentGameData(*data);
    const bool known = result > 0 && result < static_cast<int>(std::size(kMessages));
    if (Yrn::Object* panel = known ? GetPanel() : nullptr) panel->Handle(Message(kMessages[result]), false);
}
