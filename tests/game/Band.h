#pragma once
// A band on a small stage for the tests: users with instruments, the game's own rules, a chart that the test
// writes, and nobody else. The song has 120 beats a minute, so a beat of 480 ticks lasts 500 ms.
#include "../beatmatch/Song.h"
#include "core/DataFunc.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "game/Scoring.h"
#include "game/SongMgr.h"
#include "game/VocalPlayer.h"
#include "tests/Script.h"

// The configuration as the disc has it.
class GameRules {
public:
    GameRules() {
        DataInitFuncs();
        SetSystemConfig(DataArrayPtr());
        for (const char* file :
             {"defs", "objects", "beatmatcher", "scoring", "gamemode", "gameplay_codes", "player", "net"})
            AddConfig(file);
    }
    ~GameRules() { SetSystemConfig(nullptr); }
};

// Where the game's objects have their names.
struct MainDir {
    MainDir() : mPrevious(std::exchange(ObjectDir::sMainDir, &mDir)) {}
    ~MainDir() { ObjectDir::sMainDir = mPrevious; }
    ObjectDir mDir;
    ObjectDir* mPrevious;
};

constexpr float kBeatMs = 500;

class Band : SetlistHost {
public:
    // Instruments in the order of the slots, at expert difficulty. Those with a dash are played at another
    // machine.
    explicit Band(std::initializer_list<const char*> instruments, const char* mode = "qp_coop") {
        TheSetlist.Provide(this);
        mChart.Track("tempo").Tempo(0, 500000).TimeSig(0, 4, 2);
        mMode.SetMode(mode);
        for (const char* instrument : instruments) {
            const bool remote = *instrument == '-';
            std::unique_ptr<RovuUser> user;
            if (remote)
                user = std::make_unique<RemoteRovuUser>();
            else
                user = std::make_unique<LocalRovuUser>();
            const int slot = static_cast<int>(mUsers.size());
            user->SetUserGuid(::Song::User(slot + 1));
            user->SetTrackType(SymToTrackType(instrument + remote));
            user->SetControllerType(TrackTypeToControllerType(user->GetTrackType()));
            user->SetDifficulty(kDifficultyExpert);
            user->SetSlot(slot);
            user->SetTrack(&mTracks[slot]);
            mUsers.push_back(user.get());
            mUserMgr.AddUser(std::move(user));
        }
    }

    ~Band() override { TheSetlist.Provide(nullptr); }

    // Before Load. Gems are on the guitar, bass or drum track begun last, by their beats.
    MidiWriter& Chart() { return mChart; }
    Band& Gem(float beat, int lane = 0, float beats = 0.25f) {
        mChart.Note(Tick(beat), Tick(beat + beats), 96 + lane);
        return *this;
    }
    Band& Phrase(float beat, float beats, int note = 116) { // 116 energy, 103 solo
        mChart.Note(Tick(beat), Tick(beat + beats), note);
        return *this;
    }

    Band& Marker(float beat, const char* name) {
        mMarkers.emplace_back(Tick(beat), "[" + std::string(name) + "]");
        return *this;
    }

    void Load() {
        mChart.Track("EVENTS");
        for (const auto& [tick, text] : mMarkers) mChart.Text(tick, text.c_str());
        Load(mChart.File());
    }
    void Load(const std::string& chart) {
        mFolder.Write("songs/test/test.mid", chart);
        const std::string entry = kSong + mMoreOfTheEntry + ")";
        mSongs.AddSongs(DataArrayPtr(DataReadString(entry.c_str(), ScriptTrust::kOutside)), Symbol());
        mGame = std::make_unique<Game>();
        mGame->Load(true);
        mGame->Start(0);
        mGame->Poll();
    }

    Player& GetPlayer(int i) { return *mGame->GetActivePlayers()[i]; }
    GemPlayer& Gems(int i = 0) { return dynamic_cast<GemPlayer&>(GetPlayer(i)); }
    VocalPlayer& Vocals(int i = 0) { return dynamic_cast<VocalPlayer&>(GetPlayer(i)); }
    Ruza& Rovu() { return *mGame->GetRovu(0); }

    // Everybody plays perfectly, or nobody plays at all.
    void Autoplay(std::initializer_list<bool> plays) {
        int i = 0;
        for (bool play : plays) GetPlayer(i++).SetAutoplay(play);
    }

    // Frames of a sixtieth of a second, up to the beat.
    void PlayTo(float beat) {
        for (; mMs < beat * kBeatMs; mMs += 1000.0f / 60) Frame(mMs);
    }
    void Frame(float ms) { mGame->PollAt(ms); }

    static int Tick(float beat) { return static_cast<int>(beat * 480); }

    MainDir mMainDir;
    GameRules mRules;
    TempFolder mFolder;
    MidiWriter mChart;
    std::string mMoreOfTheEntry; // in the catalogue
    GameMode mMode;
    GameConfig mConfig;
    SongMgr mSongs;
    RovuUserMgr mUserMgr;
    std::vector<RovuUser*> mUsers;
    TrackDisplay mTracks[4];
    Scoring mScoring;
    std::unique_ptr<Game> mGame;
    float mMs = 0;

private:
    static constexpr char kSong[] = R"(
        (test (name "Test") (song_id 1)
            (song
                (name "songs/test/test")
                (tracks ((drum (0 1 2 3)) (bass (4)) (guitar (5 6)) (vocals (7))))
                (pans (0 0 0 0 0 -1 1 0 0 0)) (vols (0 0 0 0 0 0 0 -3 0 0)) (cores (-1 -1 -1 -1 1 1 1 -1 -1 -1))
                (crowd_channels (9)) (vocal_parts 3)))";

    Symbol Song() const override { return "test"; }

    std::vector<std::pair<int, std::string>> mMarkers;
};
