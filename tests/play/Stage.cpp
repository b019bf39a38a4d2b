#include "Stage.h"

#include "../TempFolder.h"
#include "beatmatch/MidiParser.h"
#include "core/Task.h"
#include "game/ContentMgr.h"
#include "game/GameInit.h"
#include "game/SongMgr.h"
#include "platform/Clock.h"
#include "synth/Synth.h"
#include "system/System.h"

#include <gtest/gtest.h>

#include <cstdlib>

static void StartOnce() {
    setenv("FALWEN_DISC", FALWEN_BINARY_DIR "/disc", 1);
    static const TempFolder sFolder;
    setenv("FALWEN_STORAGE", (sFolder.Path() / "storage").c_str(), 1);
    setenv("FALWEN_SOUND", (sFolder.Path() / "sound.wav").c_str(), 1);
    setenv("FALWEN_VIDEO", "offscreen", 1);
    ClockSetStepped(true);
    static char program[] = "test_play";
    char* arguments[] = {program, nullptr};
    ASSERT_TRUE(SystemPreInit(1, arguments, "config/falwen_preinit.dta"));
    SystemInit("config/falwen.dta");
    Synth::Init();
    BeatMatchInit();
    GameInit();
}

void StartGame() {
    static const bool sStarted = (StartOnce(), true);
    static_cast<void>(sStarted);
}

void NextFrame() {
    SystemPoll();
    TheSynth->Poll();
    TheContentMgr->PollRefresh();
    TheTaskMgr.Poll();
    ClockNextFrame();
}

// Names from before the start mean nothing afterwards.
static Symbol StartedName(const char* name) {
    StartGame();
    return name;
}

Stage::Stage(const char* song, Difficulty difficulty, const std::vector<Part>& band)
    : mSong(StartedName(song)) {
    TheSetlist.Provide(this);
    for (size_t i = 0; i < band.size(); ++i) {
        RovuUser* user = TheRovuUserMgr->GetRovuUsers()[i];
        user->SetSlot(static_cast<int>(i));
        user->SetTrack(&mTracks[i]);
        user->SetTrackType(Symbol(band[i].mTrack));
        user->SetControllerType(TrackTypeToControllerType(user->GetTrackType()));
        user->SetDifficulty(difficulty);
        user->SetAutoplay(band[i].mAutoplay);
    }
    mScreen.StartLoadSong();
    while (!mScreen.IsSongReady() && !mScreen.HasSongFailed()) Frame();
}

Stage::~Stage() {
    mScreen.UnloadSong();
    TheRovuUserMgr->ResetSlots();
    TheSetlist.Provide(nullptr);
}

void Stage::Frame() {
    NextFrame();
    mScreen.Poll();
}

void Stage::Play(const std::function<void()>& frame) {
    ASSERT_TRUE(mScreen.IsSongReady());
    mScreen.StartGame();
    while (mScreen.GetState() != PlayScreen::kGameOver) {
        if (frame) frame();
        Frame();
    }
}

void Stage::PlayTo(float ms) {
    while (GetGame().GetSongMs() < ms) Frame();
}
