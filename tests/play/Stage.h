// The whole game without its pictures, started once from its disc: stepped time, and the sound into a file.
#pragma once
#include "core/Dir.h"
#include "game/Game.h"
#include "game/GameHost.h"
#include "game/PlayScreen.h"
#include "game/RovuUserMgr.h"
#include "game/TrackDisplay.h"

#include <functional>
#include <memory>
#include <vector>

class Stage : SetlistHost {
public:
    struct Part {
        const char* mTrack;
        bool mAutoplay = true;
    };

    Stage(const char* song, Difficulty difficulty, const std::vector<Part>& band);
    ~Stage() override;

    // Until the game is over. Every frame may bring input.
    void Play(const std::function<void()>& frame = {});
    void PlayTo(float ms); // of the song's clock
    void Frame();

    PlayScreen& Screen() { return mScreen; }
    Game& GetGame() { return *mScreen.GetGame(); }

    PersistentGameData* mSetlistData = nullptr;

private:
    PersistentGameData* GetPersistentGameData() override { return mSetlistData; }
    Symbol Song() const override { return mSong; }
    bool GetNoOverdrive() const override { return true; } // energy would multiply the scores

    const Symbol mSong;
    TrackDisplay mTracks[RovuUserMgr::kNumSlots];
    PlayScreen mScreen;
};

void StartGame(); // the stage does it too
void NextFrame();
