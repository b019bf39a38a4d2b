#pragma once

// A sound played from a file while it is read: song audio, menu music, spoken lines. Every channel of the
// file has its own volume, pan, effects and faders. Synth::NewStream makes them; StandardStream plays a file,
// NullStream is the silence that stands for a missing one.

#include "synth/Faders.h"

class FxSend;

// The effect processor that a channel can be assigned to.
enum FXCore { kFXCoreNone = -1, kFXCore0, kFXCore1, kNumFXCores };

class Stream {
public:
    // As a place to jump from: the end of the file.
    static constexpr float kStreamEnd = -1;

    virtual ~Stream() = default;

    // State
    virtual bool Fail() const = 0;
    virtual bool IsReady() const = 0; // enough is buffered to play
    virtual bool IsPlaying() const = 0;
    virtual bool IsPaused() const = 0; // stopped on the way
    virtual bool IsFinished() const = 0;
    virtual int GetFilePos() const = 0;     // bytes read so far
    int GetFileLength() const { return 0; } // unknown: no reader measures its file

    // Transport. Times are milliseconds of the file.
    virtual void Play() = 0;
    virtual void Stop() = 0;
    virtual void Resync(float ms) = 0; // stops, and buffers from there
    virtual float GetTime() const = 0; // what is being heard
    virtual void SetSpeed(float speed) = 0;
    virtual float GetSpeed() const = 0;
    // When the sound reaches `from`, it goes on at `to`, every time. `file` is null: it stays in its own.
    virtual void SetJump(float from, float to, const char* file) = 0;

    // Channels. A number that the file does not have is nobody's channel: settings go nowhere.
    virtual int GetNumChanParams() const = 0;
    virtual void AddVirtualChannels(int count) = 0;
    virtual void RemapChannel(int source, int channel) = 0; // `channel` plays the audio of `source`
    virtual void SetVolume(int channel, float db) = 0;
    virtual void SetPan(int channel, float pan) = 0; // -1 left to 1 right
    virtual void SetFX(int channel, bool on) = 0;
    virtual void SetFXCore(int channel, FXCore core) = 0;
    virtual void SetFXSend(int channel, FxSend* send) = 0;
    virtual FaderGroup& ChannelFaders(int channel) = 0;

    // The whole stream
    void SetVolume(float db) { mVolume = db; }
    float GetVolume() const { return mVolume; }
    FaderGroup& Faders() { return mFaders; }

    // Slipping: a channel that plays apart from the others, by an offset and a speed of its own. See
    // SlipTrack.
    virtual void EnableSlipStreaming(int channel) = 0;
    virtual void SetSlipOffset(int channel, float ms) = 0;
    virtual void SetSlipSpeed(int channel, float speed) = 0;
    virtual float GetSlipOffset(int channel) const = 0;
    virtual void SlipPlay(int channel) = 0;
    virtual void SlipStop(int channel) = 0; // silent until the next offset

protected:
    float mVolume = 0;
    FaderGroup mFaders;
};
