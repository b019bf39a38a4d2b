#pragma once

// The music behind the menus: one file, looped, faded in when it is loaded and out when it is stopped. Its
// owner polls it once a frame.

#include "core/Object.h"
#include "synth/Faders.h"

#include <memory>

class Stream;

class MetaMusic : public virtual Yrn::Object {
    OBJECT_CLASS(MetaMusic, "MetaMusic");

public:
    MetaMusic();
    ~MetaMusic() override;

    // Reads the settings from the configuration (`synth` `metamusic`) and starts to buffer the file.
    void Load(const char* path, bool loop);
    bool Loaded() const;
    void Poll();

    void Start(); // Load does it too
    void Stop();  // fades out first
    bool IsPlaying() const;
    bool IsFading() const { return mFade.IsFading(); }

    void Mute();
    void UnMute();
    void AddFader(Fader* fader) { mFaders.Add(fader); }

private:
    std::unique_ptr<Stream> mStream;
    FaderGroup mFaders;
    Fader mFade;
    Fader mMute;
    float mVolume = 0; // dB
    float mFadeMs = 1000;
    float mMuteMs = 300;
    bool mWanted = false; // between Start and Stop
};
