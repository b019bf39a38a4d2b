#include "game/PlayScreen.h"

#include "beatmatch/MasterAudio.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"

#include <algorithm>

// The one that songs are played on: the first. A script may make others.
static PlayScreen* sInForce = nullptr;

PlayScreen::PlayScreen() {
    if (!sInForce) ThePlayScreen.Provide(sInForce = this);
}

PlayScreen::~PlayScreen() {
    UnloadSong();
    if (sInForce != this) return;
    sInForce = nullptr;
    ThePlayScreen.Provide(nullptr);
}

// ---- A song

void PlayScreen::StartLoadSong() {
    UnloadSong();
    if (TheGame) return; // another screen's, and there can be only one
    mGame = std::make_unique<Game>();
    mGame->Load(false);
}

void PlayScreen::UnloadSong() {
    mGame.reset();
    HoldClock();
    TheTaskMgr.SetAVOffset(0);
    mState = kLoading;
    mOpeningMs = 0;
    mResult = 0;
}

bool PlayScreen::IsSongReady() const { return mGame && mGame->IsReady(); }
bool PlayScreen::HasSongFailed() const { return mGame && mGame->Failed(); }

// Practice has no intro, and begins a few bars before its sections.
float PlayScreen::GetStartMs() const {
    const DataArray* game = SystemConfig("game");
    if (!TheGameMode->Has("is_practice")) return -game->FindFloat("intro_ms");
    const float startMs =
        TheGameMode->Has("has_song_sections") ? TheGameConfig->GetPracticeBounds().start : 0;
    return std::max(startMs - game->FindFloat("practice_lead_ms"), 0.0f);
}

void PlayScreen::StartGame() {
    if (!IsSongReady()) return;
    TheSetlist->OnSongStarts();
    const PersistentGameData* data = TheSetlist->GetPersistentGameData();
    mCarriedOver = data ? std::optional(*data) : std::nullopt;
    Begin(&Game::Start, GetStartMs() - std::exchange(mOpeningMs, 0.0f));
}

void PlayScreen::Restart() {
    if (mGame && !mGame->IsWaiting()) Begin(&Game::Restart, GetStartMs());
}

void PlayScreen::Begin(void (Game::*start)(float), float ms) {
    mState = kIntro;
    mResult = 0;
    mTrackIntroEndMs = GetStartMs();
    (*mGame.*start)(ms);
    if (mCarriedOver) mGame->LoadPersistentGameData(*mCarriedOver);
    OnJump();
}

// Sets the song's clocks and takes along whatever plays on them or waits: a task that was started late in a
// song would otherwise stand still until the next one is as late.
static void MoveSongTo(float seconds) {
    const float oldSeconds = TheTaskMgr.Seconds(TaskMgr::kSet), oldBeat = TheTaskMgr.Beat();
    TheTaskMgr.SetSeconds(seconds, true);
    const float beat = TheTaskMgr.Beat();
    TheTaskMgr.SetSecondsAndBeat(oldSeconds - seconds, oldBeat - beat, true); // how far each goes back,
    TheTaskMgr.ResetTaskTime(0);                                              // and the tasks with it
    TheTaskMgr.SetSecondsAndBeat(seconds, beat, true);
}

void PlayScreen::OnJump() {
    mClock.Reset();
    if (mDrivesClock) MoveSongTo(ShownMs() / 1000);
}

void PlayScreen::SetPaused(bool paused) {
    if (mGame && mState != kGameOver) mGame->SetPaused(paused);
    HoldClock(); // nobody polls a game behind a menu
}

// ---- A frame

void PlayScreen::Poll() {
    if (!mGame) return;
    mGame->PollLoading();
    SettleResults();
    if (mGame->IsWaiting() || mGame->IsPaused()) return HoldClock();
    TheTaskMgr.SetAVOffset(mGame->GetSongToTaskMgrMs() / 1000);
    if (mResult != kGameLost) mGame->Poll(); // nothing of a lost song comes any more
    if (mState == kIntro && mGame->HasSongStarted()) mState = kPlaying;
    if (mDrivesClock) TheTaskMgr.SetSeconds(ShownMs() / 1000, false);
}

// Nothing has passed since the last frame, for whoever moves with the song.
void PlayScreen::HoldClock() {
    if (!mDrivesClock) return;
    for (const TaskUnits clock : {kTaskSeconds, kTaskBeats}) TheTaskMgr.SetDeltaTime(clock, 0);
}

// A lost song's sound stands still, but the crowd that throws the band out does not.
float PlayScreen::ShownMs() {
    const float sinceLossMs = mResult == kGameLost ? mSinceEnd.SplitMs() : 0;
    return DeJitter(mGame->GetSongMs() + mGame->GetSongToTaskMgrMs() + sinceLossMs);
}

void PlayScreen::SetPlayingTrackIntroUntil(float ms) { mTrackIntroEndMs = std::max(mTrackIntroEndMs, ms); }
bool PlayScreen::IsPlayingTrackIntro() const { return mGame && mGame->GetSongMs() < mTrackIntroEndMs; }

// ---- The end

void PlayScreen::SetGameOver(bool won) {
    if (mState == kGameOver) return;
    mState = kGameOver;
    if (won) mGame->EndCoda();
    const int result = mGame->GetResult(won);
    if (!TheSession->EndGame(result)) OnGameEnded(result);
}

void PlayScreen::OnGameEnded(int result) {
    static const char* const kMessages[] = {
        nullptr, "game_lost", "game_won", "first_rovu_won", "second_rovu_won", "game_tied", "finale_won",
    };
    if (mState != kGameOver) { // it has ended at another machine
        if (result != kGameLost) {
            mGame->EndCoda();
        } else {
            for (Player* player : mGame->GetActivePlayers()) player->SetLost();
            mGame->GetMainPerformer()->SetLost();
        }
    }
    mState = kGameOver;
    if (result == kGameLost) mGame->GetAudio()->SetPaused(true); // nobody wants to hear the rest
    for (Player* player : mGame->GetActivePlayers()) player->Offer(Message("on_game_over"));
    const bool known = result > 0 && result < static_cast<int>(std::size(kMessages));
    if (Yrn::Object* panel = known ? GetPanel() : nullptr) panel->Offer(Message(kMessages[result]));
    mResult = result;
    mSettled = false;
    mSinceEnd.Restart();
    SettleResults();
}

// A player whose line is broken, though not to everybody, will never say how it went: what is known here
// counts.
static void StopWaiting(const Game& game) {
    for (Player* player : game.GetActivePlayers()) {
        if (!player->IsNet() || player->GetStats().mFinalized) continue;
        player->Offer(Message("remote_blow_coda"));
        player->FinalizeStats();
    }
}

// On a bad line, what others have to say about their last notes comes some time after the end.
void PlayScreen::SettleResults() {
    constexpr float kPatienceMs = 15000;
    if (mResult == 0 || mSettled) return;
    mSinceEnd.Split();
    if (mSinceEnd.Ms() > kPatienceMs) StopWaiting(*mGame);
    if (!mGame->SettleResults()) return;
    mSettled = true;
    PersistentGameData* data = TheSetlist->GetPersistentGameData();
    if (data && mResult != kGameLost) mGame->SavePersistentGameData(*data);
    if (Yrn::Object* panel = GetPanel()) panel->Offer(Message("results_settled"));
}
