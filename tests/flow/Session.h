#pragma once
// The whole program, started from its disc in stepped time and run frame by frame. The program starts once in
// a process, so each test of this folder gets a process of its own (Main.cpp), and makes one session.
//
// Drawing is what takes time: frames are only drawn where a test says so. When FALWEN_TEST_PICTURES names a
// folder, the pictures that tests take are left in it for people to look at.
//
// A notice fails the test, and so does a slip in the disc's scripts and scenes: a name that finds nothing.

#include "core/TextStream.h"
#include "game/TrackType.h"
#include "platform/Pads.h"
#include "platform/VI.h"
#include "system/App.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

class RovuUser;

class Session : private TextStream {
public:
    struct Machine {
        bool mWidescreen = true;
        std::string mMicrophones = {};              // as in FALWEN_MIC
        std::string mAddress = {};                  // that others reach it at
        bool mInRealTime = false;
        std::vector<const char*> mSongOptions = {}; // "-song" and so on: the session begins in that song
        std::string mStorage = {};                  // one that stays: the session begins with the film
    };
    struct Member {
        const char* mPart; // "guitar", "bass", "drum" or "vocals"
        Difficulty mDifficulty = kDifficultyExpert;
        bool mAutoplay = true;
        std::function<void(RovuUser&)> mChoose = {}; // whatever else this player chooses
    };

    Session() : Session(Machine()) {}
    explicit Session(const Machine& machine);
    ~Session() override;

    bool mExpectsNotices = false;

    // Time. Waiting for what doesn't come within some minutes of the game's time fails and ends the test.
    void Frames(int count = 1);
    void DrawnFrames(int count = 1); // just as the main loop has them: each is shown during the next
    void Until(const std::string& what, const std::function<bool()>& hasCome);
    void UntilScreen(const std::string& name);
    void UntilSongMs(float ms);

    // Draws the next frame, and shows it at once.
    VIPicture TakePicture(const std::string& name);

    // The screen that has come to rest, or nothing.
    std::string Screen() const;

    // Input. A tap takes two frames, and a strum four.
    void Tap(int pad, JoypadButton button);

    // Past the menus into the song's intro. The first member has the first pad and slot, and so on.
    void Play(const char* song, const std::vector<Member>& band, const char* mode = nullptr);
    void StartLoading(const char* song, const std::vector<Member>& band, const char* mode = nullptr);
    // The lobby's work alone, and whatever screen the band goes to then.
    void StartBand(const std::vector<Member>& band);
    void GotoScreen(const char* name);

private:
    void Print(const char* text) override;
    void CheckStartUp() const;
    void PassNotice();

    std::filesystem::path mStorage;
    bool mStorageStays;
    std::vector<const char*> mArguments;
    std::optional<App> mApp;
    TextStream* mLog;
    std::string mStartUp; // what was said until then
};
