#pragma once

// Long sounds as objects of a sound bank: crowd loops, spoken lines, backing music. A clip plays its file as
// a stream, from the disc or, with "preload", from memory. The kinds differ in the file they play.

#include "core/FilePath.h"
#include "core/ObjPtrList.h"
#include "synth/Faders.h"
#include "synth/Pollable.h"

#include <map>
#include <memory>
#include <vector>

class FileLoader;
class Stream;

class StreamClip : public virtual Yrn::Object, public SynthPollable {
    OBJECT_MIXIN(StreamClip, "StreamClip");

public:
    StreamClip();
    ~StreamClip() override;

    // An empty name drops the file. With "preload" the whole of it is read in the background at once.
    void SetFile(const char* file);
    bool IsReadyToPlay() const;
    void UnloadWhenFinishedPlaying(bool unload) { mUnloadWhenFinished = unload; }

    void Play(); // from the beginning
    void Stop();
    void Pause(bool pause);
    bool IsPlaying() const { return mStream != nullptr; } // until its end or Stop
    bool IsStreaming() const;                             // sound is coming

    void SetVolume(float db) { mVolume = db; }
    void SetPan(int channel, float pan);
    void AddFader(Fader* fader) { mFaders.Add(fader); }
    void RemoveFader(Fader* fader) { mFaders.Remove(fader); }
    const FaderGroup& Faders() const { return mFaders; }
    void FadeOut(float ms); // its own fader, to silence; the next Play starts at full volume
    void SetFadeOutMode(Fader::Mode mode) { mFadeOut.SetMode(mode); }

    void SynthPoll() override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void LoadIfPreloaded();
    void TakeLoaded();
    void Unload();

    FilePath mFile;
    bool mPreload = false;
    bool mLoop = false;
    bool mUnloadWhenFinished = false;
    float mVolume = 0; // dB
    std::map<int, float> mPans;
    FaderGroup mFaders;
    Fader mFadeOut;

    std::unique_ptr<FileLoader> mLoader;
    std::shared_ptr<const std::vector<char>> mData; // a preloaded file
    std::unique_ptr<Stream> mStream;
    bool mPaused = false;
};

// Song audio (".mogg"), the sound of films (".bik") and wave files (".wav").
class MoggClip : public StreamClip {
    OBJECT_CLASS(MoggClip, "MoggClip", StreamClip);
};
class BinkClip : public StreamClip {
    OBJECT_CLASS(BinkClip, "BinkClip", StreamClip);
};
class WavClip : public StreamClip {
    OBJECT_CLASS(WavClip, "WavClip", StreamClip);
};
