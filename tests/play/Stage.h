#pragma once
// The whole game without its pictures, started once from its disc: stepped time, and the sound into a file.
#include "../TempFolder.h"
#include "app/Falwen.h"
#include "core/Debug.h"
#include "core/Task.h"
#include "game/ContentMgr.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/PlayScreen.h"
#include "game/RovuUserMgr.h"
#include "game/TrackDisplay.h"
#include "platform/Clock.h"
#include "platform/PadSources.h"

#include <cstdlib>
#include <functional>
#include <limits>
#include <optional>
#include <vector>

#include <gtest/gtest.h>

inline const std::filesystem::path& StageFolder() {
    static const TempFolder sFolder;
    return sFolder.Path();
}
inline std::filesystem::path SoundPath() { return StageFolder() / "sound.wav"; }

inline std::optional<App> sApp;

// Ends what was started once the last test is over.
class GameEnd : public testing::Environment {
    void TearDown() override {
        if (sApp) TheDebug.Exit(EXIT_SUCCESS, false);
    }
};
inline testing::Environment* const kGameEnd = testing::AddGlobalTestEnvironment(new GameEnd);

inline App& StartGame() {
    if (sApp) return *sApp;
    setenv("FALWEN_DISC", FALWEN_BINARY_DIR "/disc", 1);
    setenv("FALWEN_STORAGE", (StageFolder() / "storage").c_str(), 1);
    setenv("FALWEN_SOUND", SoundPath().c_str(), 1);
    setenv("FALWEN_VIDEO", "offscreen", 1);
    setenv("FALWEN_CLOCK", "step", 1);
    static char program[] = "stage";
    char* arguments[] = {program, nullptr};
    sApp = StartFalwen(1, arguments, "network");
    return *sApp;
}

inline void NextFrame() {
    StartGame().Poll();
    TheTaskMgr.Poll();
    ClockNextFrame();
}

// Puts the mode back for the next test.
class Mode {
public:
    explicit Mode(const char* mode) {
        StartGame();
        TheGameMode->SetMode(mode);
    }
    ~Mode() { TheGameMode->SetMode("qp_coop"); }
};

class Stage : SetlistHost {
public:
    struct Part {
        const char* mTrack;
        bool mAutoplay = true; // or else the player has a pad, that of the same number
        bool mHarmony = false;
    };

    // With the song loaded, or refused.
    Stage(const char* song, Difficulty difficulty, const std::vector<Part>& band) : mSong(StartFor(song)) {
        TheSetlist.Provide(this);
        for (size_t i = 0; i < band.size(); ++i) {
            RovuUser* user = TheRovuUserMgr->GetRovuUsers()[i];
            user->SetSlot(static_cast<int>(i));
            user->SetTrack(&mTracks[i]);
            user->SetTrackType(Symbol(band[i].mTrack));
            user->SetControllerType(TrackTypeToControllerType(user->GetTrackType()));
            user->SetDifficulty(difficulty);
            user->SetAutoplay(band[i].mAutoplay);
            user->SetPreferredScoreType(band[i].mHarmony ? kScoreHarmony : kScoreVocals);
            if (!band[i].mAutoplay) HandOut(static_cast<int>(i), user->GetControllerType());
        }
        NextFrame();
        mScreen.StartLoadSong();
        while (!mScreen.IsSongReady() && !mScreen.HasSongFailed()) Frame();
    }

    ~Stage() override {
        mScreen.UnloadSong();
        TheRovuUserMgr->ResetSlots();
        for (RovuUser* user : TheRovuUserMgr->GetRovuUsers()) user->SetTrack(nullptr);
        TheSetlist.Provide(nullptr);
    }

    void Frame() {
        NextFrame();
        mScreen.Poll();
    }

    // Until the game is over. Every frame may bring input.
    void Play(const std::function<void()>& input = {}) {
        mScreen.StartGame();
        PlayOn(input);
    }
    void PlayOn(const std::function<void()>& input = {}) { PlayTo(std::numeric_limits<float>::max(), input); }

    void PlayTo(float ms, const std::function<void()>& input = {}) {
        while (GetGame().GetSongMs() < ms && !mScreen.IsGameOver()) {
            if (input) input();
            Frame();
        }
    }

    PlayScreen& Screen() { return mScreen; }
    Game& GetGame() { return *mScreen.GetGame(); }

    PersistentGameData* mSetlistData = nullptr;
    bool mEnergy = false; // which multiplies the scores

private:
    PersistentGameData* GetPersistentGameData() override { return mSetlistData; }
    Symbol Song() const override { return mSong; }
    bool GetNoOverdrive() const override { return !mEnergy; }

    static void HandOut(int pad, ControllerType type) {
        const PadKind kind = type == kControllerDrum     ? PadKind::Drums
                             : type == kControllerGuitar ? PadKind::Guitar
                                                         : PadKind::Plain;
        while (PadsKind(pad) == PadKind::None) PadsConnect(kind, PadSource::Keyboard);
        if (PadsKind(pad) != kind) PadsSetKind(pad, kind);
    }

    // The screen is made next, and needs the configuration.
    static Symbol StartFor(const char* name) {
        StartGame();
        return name;
    }

    const Symbol mSong;
    TrackDisplay mTracks[RovuUserMgr::kNumSlots];
    PlayScreen mScreen;
};
