#pragma once
// What the play screen does with a song: makes the game, brings the song in, keeps the clock that everything
// on the screen goes by, pauses, and ends the game once. The screen's panel is built around it and adds the
// pictures; it hears what happens as messages ("game_won", "game_lost" ...). "results_settled" follows, once
// scores and statistics will change no more.

#include "core/Timer.h"
#include "game/GameHost.h"
#include "game/PersistentGameData.h"
#include "game/Scoring.h"
#include "game/SongClock.h"

#include <memory>
#include <optional>

class Game;

class PlayScreen : public PlayScreenHost {
public:
    // The numbers belong to the HUD.
    enum State { kLoading = 0, kIntro = 1, kPlaying = 2, kGameOver = 3 };

    PlayScreen();
    ~PlayScreen() override;

    // A song. The setlist says which; what its earlier songs brought goes into it, and comes out at its end.
    void StartLoadSong();
    bool IsSongReady() const;
    bool HasSongFailed() const;
    void StartGame(); // the intro, and after it the song; at once in practice
    void LengthenIntro(float ms) { mOpeningMs = ms; } // of the next start, by what the venue shows first
    void Restart();
    void UnloadSong();
    Game* GetGame() const { return mGame.get(); }

    void Poll(); // once a frame
    void SetPaused(bool paused);
    State GetState() const { return mState; }

    void SetGameOver(bool won) override;
    bool IsGameOver() const override { return mState == kGameOver; }
    // The session ends the game for everybody; without one, this screen does.
    void OnGameEnded(int result);

    // The song's clock for everything shown. While somebody else drives it, the game leaves it alone.
    bool DrivesClock() const { return mDrivesClock; }
    void SetDrivesClock(bool drives) { mDrivesClock = drives; }
    void OnJump() override;
    float DeJitter(float ms) { return mClock.DeJitter(ms); }

    // Tracks say until when they show who plays; the latest counts.
    void SetPlayingTrackIntroUntil(float ms) override;
    bool IsPlayingTrackIntro() const;

private:
    void Begin(void (Game::*start)(float), float ms);
    float GetStartMs() const;
    void HoldClock();
    float ShownMs(); // of this frame
    void SettleResults();

    Scoring mScoring;
    std::unique_ptr<Game> mGame;
    std::optional<PersistentGameData> mCarriedOver; // from the songs before; a restart begins with it again
    State mState = kLoading;
    int mResult = 0;       // of the game that has ended, as OnGameEnded takes it
    bool mSettled = false; // and it is final
    Timer mSinceEnd;
    float mOpeningMs = 0;
    SongClock mClock;
    bool mDrivesClock = true;
    float mTrackIntroEndMs = 0;
};
