#pragma once
// Plays a few seconds of the song that is highlighted in a list. Highlights change faster than files open: a
// song begins once the highlight has rested on it, and the one before fades out meanwhile.
//
// Songs have a clip for this, "name_prev"; others are played from within, as the catalogue says. Scripts can
// choose another stretch, and fade the music or the crowd:
//
//     {song_preview lanterns 30000 45000}
//     {song_preview_music -12.0}

#include "game/ContentMgr.h"
#include "synth/Stream.h"

#include <memory>
#include <optional>

class SongPreview : public ContentMgr::Callback {
public:
    void Init();
    void Terminate();
    void Poll(); // once a frame, while menus are shown

    void Start(Symbol song); // the empty symbol stops
    // A stretch of the song in milliseconds, in place of the catalogue's; from its beginning if it plays
    // already.
    void Start(Symbol song, float startMs, float endMs);
    void RestartGate(); // the highlight has moved: the next song waits for it to rest

    Symbol GetPlaying() const { return mState == kPlaying ? mSong : Symbol(); } // heard now

    void FadeMusic(float db);
    void FadeCrowd(float db);

private:
    enum State { kIdle, kMounting, kPreparing, kPlaying, kFadingOut };
    struct Window {
        float mStartMs, mEndMs;
    };
    // Of the whole, of its music and its crowd; and silence, for channels that should not be heard.
    struct Levels {
        Fader mFade, mMusic, mCrowd, mMute;
    };

    void LeaveOld();
    void Mount();
    void Prepare();
    void OpenSong(const DataArray* audio);
    void SetUpChannels(const DataArray* audio);
    void FadeOut();
    void ContentMounted(const char* pack, const char* folder) override;
    void ContentFailed(const char* pack) override;
    const char* ContentDir() override { return nullptr; }

    std::unique_ptr<Levels> mLevels; // only between Init and Terminate
    std::unique_ptr<Stream> mStream;
    float mAttenuation = 0; // decibels
    float mFadeMs = 0;
    bool mLoopForever = false;

    State mState = kIdle;
    Symbol mSong;         // that is wanted; it may still have to wait for another one to end
    bool mWanted = false; // to be started, or started again
    float mGateTime = 0;  // on the interface's clock
    std::optional<Window> mWindow;
    float mEndMs = 0;
    Symbol mPack; // that is being mounted
    int mMountPolls = 0;
};

extern SongPreview TheSongPreview;
