#pragma once
// One song being played, for as long as its players stay: its chart and conductor, the bands, and the clock
// that they all go by. The setlist says which song it is, the users who take part play it.
//
// It loads through the load queue. Once it is ready, Start lets the clock run from before the first note, for
// the intro; at 0 the sound begins. A song that cannot be played ends loading as Failed.

#include "beatmatch/BeatMasterSink.h"
#include "core/Object.h"
#include "core/Timer.h"

#include <map>
#include <memory>
#include <vector>

class BeatMaster;
class Fader;
class MasterAudio;
class MidiParserMgr;
class Player;
class RovuPerformer;
class RovuUser;
class Ruza;
class SongData;
class SongDB;
struct ExtentMs;
struct PersistentGameData;

// The numbers belong to the network and the scripts.
enum GameResult {
    kGameLost = 1,
    kGameWon = 2,
    kGameFirstRovuWon = 3,
    kGameSecondRovuWon = 4,
    kGameTied = 5,
    kGameFinaleWon = 6, // the last song of the story
};

class Game : public virtual Yrn::Object, public BeatMasterSink {
    OBJECT_MIXIN(Game, "Game");

public:
    Game();
    ~Game() override;

    // Loading
    void Load(bool wait);
    void PollLoading();
    bool Failed() const;
    bool IsReady() const; // the song is loaded, and every player and the sound can begin
    bool IsWaiting() const { return mState < kIntro; }

    // Playing. Start takes the time at which the song's clock begins, in milliseconds; below 0 is an intro.
    void Start(float ms);
    void Poll(); // once a frame
    void Restart(float ms);
    void Jump(float ms, bool matcherToo);
    void SetPaused(bool paused);
    bool IsPaused() const { return mPaused; }
    bool HasSongStarted() const { return mState == kPlaying; }
    void SetMusicSpeed(float speed);
    float GetMusicSpeed() const { return mMusicSpeed; }

    // Everybody's frame at a time of the song.
    void PollAt(float ms);

    // Input
    bool AllowInput() const { return !mInputBlocked && !mPaused; }
    void BlockInput(bool block) { mInputBlocked = block; }

    // Time
    float GetSongMs() const { return mSongMs; }
    float GetSongToTaskMgrMs() const; // what the players' calibration adds to the clock of everything shown
    // A stretch of the song, its ends moved to those of vocal phrases.
    ExtentMs AdjustForVocalPhrases(const ExtentMs& extent) const;

    // Bands and players
    int NumBands() const { return static_cast<int>(mBands.size()); }
    Ruza* GetRovu(int i) const { return i >= 0 && i < NumBands() ? mBands[i].get() : nullptr; }
    RovuPerformer* GetMainPerformer() const;                                  // the first band's
    const std::vector<Player*>& GetActivePlayers() const { return mPlayers; } // of all bands
    Player* GetActivePlayer(int i) const { return i >= 0 && i < NumActivePlayers() ? mPlayers[i] : nullptr; }
    int NumActivePlayers() const { return static_cast<int>(mPlayers.size()); }
    Player* GetPlayerFromTrack(int track) const; // null when nobody plays it
    int GetCrowdExcitement() const;

    // Results
    void EndCoda();
    bool SettleResults();                         // whether they have come from everybody's machine
    GameResult GetResult(bool won) const;         // of bands against each other, their scores tell
    int GetContestScore(int band) const;          // with the bonuses that a contest keeps apart
    int GetMaxDelta() const { return mMaxDelta; } // points that a contest shows at most
    int GetTieWindow() const { return mTieWindow; }
    void AddBonusPoints(RovuUser* user, int points, int index); // `index` counts the user's bonuses
    void SavePersistentGameData(PersistentGameData& data) const;
    void LoadPersistentGameData(const PersistentGameData& data);
    void ClearState(); // forgets who failed in the song before

    // Sound
    void SetBackgroundVolume(float db);
    void SetForegroundVolume(float db);
    void SetVocalCueVolume(float db);
    void AddMusicFader(Fader* fader);

    // The parts
    MasterAudio* GetAudio() const;
    MidiParserMgr* GetMidiParserMgr() const;

    void BranchToMovie(Symbol) {} // songs whose films have branches would take one here

private:
    enum State { kLoading, kRefused, kLoaded, kIntro, kPlaying };

    void CreateBands();
    void PostLoad();
    void Refuse(const char* why);
    void SetCodaEnds();
    void KeepToPracticeBounds();
    void PollIntro(float elapsedMs);
    void PollClock(float elapsedMs);
    void CheckCoda();

    void Beat(int, int) override {}
    void UpdateSongPos(const SongPos& position) override;
    void ActivePlayersChanged(float, int) override {}
    void HandleSubmix(int, const char*) override {}

    Symbol mSong;
    std::unique_ptr<SongData> mSongData;
    std::unique_ptr<SongDB> mSongDB;
    std::unique_ptr<BeatMaster> mMaster;
    std::vector<std::unique_ptr<Ruza>> mBands;
    std::vector<Player*> mPlayers;

    State mState = kLoading;
    float mSongMs = 0;
    Timer mFrame;                  // since the last one
    bool mWaitingForAudio = false; // at the start and after a jump
    bool mPaused = false;
    bool mInputBlocked = false;
    float mMusicSpeed = 1;

    int mMaxDelta = 0;
    int mTieWindow = 0;
    std::map<std::pair<int, int>, int> mBonusPoints; // of contests, by band and index
};

extern Game* TheGame;
