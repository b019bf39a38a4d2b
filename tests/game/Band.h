#pragma once
// A band on a small stage for the tests: users with instruments, the game's own rules, a chart that the test
// writes, and nobody else. The song has 120 beats a minute, so a beat of 480 ticks lasts 500 ms.
#include <fstream>
#include <sstream>

#include "../beatmatch/Song.h"
#include "beatmatch/DataEventList.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "game/Scoring.h"
#include "game/VocalPlayer.h"

// The configuration as the disc has it, with a small `beatmatcher`.
class GameRules {
public:
    GameRules() {
        DataArrayPtr config(DataReadString(Song::kConfig, ScriptTrust::kDisc));
        for (const char* block : {"defs", "scoring", "gamemode", "player"}) {
            std::ifstream file(std::string(FALWEN_SOURCE_DIR "/data/config/") + block + ".dta");
            std::stringstream text;
            text << file.rdbuf();
            const DataArrayPtr read(DataReadString(text.str().c_str(), ScriptTrust::kDisc));
            for (const DataNode& node : *read) config->Insert(0, node);
        }
        SetSystemConfig(config);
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

class Band {
public:
    // Instruments in the order of the slots, at expert difficulty. Those with a dash are played at another
    // machine.
    explicit Band(std::initializer_list<const char*> instruments, const char* mode = "qp_coop") {
        mMode.SetMode(mode);
        for (const char* instrument : instruments) {
            const bool remote = *instrument == '-';
            std::unique_ptr<RovuUser> user;
            if (remote)
                user = std::make_unique<RemoteRovuUser>();
            else
                user = std::make_unique<LocalRovuUser>();
            const int slot = static_cast<int>(mUsers.size());
            user->SetUserGuid(Song::User(slot + 1));
            user->SetTrackType(SymToTrackType(instrument + remote));
            user->SetControllerSym(user->GetTrackType() == kTrackDrum ? "drum" : "guitar");
            user->SetDifficulty(kDifficultyExpert);
            user->SetSlot(slot);
            user->SetTrack(&mTracks[slot]);
            mUsers.push_back(user.get());
            mUserMgr.AddUser(std::move(user));
        }
    }

    // Before Load. Gems are on the guitar, bass or drum track begun last, by their beats.
    MidiWriter& Chart() { return mSong.mChart; }
    Band& Gem(float beat, int lane = 0, float beats = 0.25f) {
        mSong.mChart.Note(Tick(beat), Tick(beat + beats), 96 + lane);
        return *this;
    }
    Band& Phrase(float beat, float beats, int note = 116) { // 116 energy, 103 solo
        mSong.mChart.Note(Tick(beat), Tick(beat + beats), note);
        return *this;
    }

    Band& Marker(float beat, const char* name) {
        mMarkers.InsertEvent(beat, beat, DataArrayPtr(DataNode(0), DataNode(Symbol(name))), mMarkers.Size());
        return *this;
    }

    void Load() {
        mConfig.ConfigureTracks();
        mGame = std::make_unique<Game>(mSong.mMaster.get());
        mGame->CreateBands();
        mSong.mFolder.Write("songs/test/test.mid", mSong.mChart.File());
        mSong.mSong = DataNode::Adopt(DataReadString(mSong.mEntry.c_str(), ScriptTrust::kOutside));
        std::vector<MidiReceiver*> receivers = {mSong.mMaster->GetMidiParserMgr()};
        mSong.mData->Load(mSong.mSong.LiteralArray(), 4, &mConfig.GetTrackConfig(), receivers, true,
                          kSongDataNoValidation, Symbol());
        mDB.PostLoad(&mMarkers);
        mGame->PostLoad();
        mGame->Start();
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
    void Frame(float ms) { mGame->Poll(ms); }

    static int Tick(float beat) { return static_cast<int>(beat * 480); }

    MainDir mMainDir;
    GameMode mMode;
    GameConfig mConfig;
    RovuUserMgr mUserMgr;
    std::vector<RovuUser*> mUsers;
    TrackDisplay mTracks[4];
    Song mSong;
    GameRules mRules; // after the song, which brings a smaller configuration
    Scoring mScoring;
    SongDB mDB{*mSong.mData};
    std::unique_ptr<Game> mGame;
    DataEventList mMarkers;
    float mMs = 0;
};
