#pragma once

// A microphone as the game sees it: what was sung since the last look, for the pitch detector, and the
// singer's voice over the speakers. The synth owns one for each of the console's sockets.

#include "core/ObjPtr.h"
#include "core/Symbol.h"
#include "synth/FxSend.h"
#include "synth/Pollable.h"

#include <cstdint>
#include <vector>

struct AXVoice;

class Mic : public SynthPollable {
public:
    enum Type { kNoMic, kStandardMic };

    explicit Mic(int socket) : mSocket(socket) {}
    ~Mic() override;

    // The device
    bool MicConnected() const { return MicConnected(mSocket); }
    static bool MicConnected(int socket);
    Type GetType() const { return MicConnected() ? kStandardMic : kNoMic; }
    Symbol GetName() const; // the kind of device, as the configuration's tables call it
    bool IsMultiMicDevice() const { return false; }
    int GetSampleRate() const;

    // Capturing
    void Start();
    void Stop();
    bool IsRunning() const { return mRunning; }
    void SetGain(float ratio) { mGain = ratio; }
    float GetGain() const { return mGain; }
    void SetMute(bool mute) { mMute = mute; } // captures silence
    // Heard since the last frame in which somebody asked; whoever else asks in this one gets the same.
    const int16_t* GetBuf(int& count);
    int GetDroppedSamples(); // lost since the last call

    // Over the speakers
    void StartPlayback();
    void StopPlayback();
    void SetPlaybackMute(bool mute) { mPlaybackMute = mute; }
    void SetOutputGain(float ratio) { mOutputGain = ratio; }
    void SetVolume(float db) { mVolume = db; }
    void SetFxSend(FxSend* send) { mSend = send; }
    void SetFX(bool on) { mFX = on; } // the console's own effect

    void SynthPoll() override;

private:
    void FeedPlayback(const std::vector<int16_t>& samples);

    int mSocket;
    bool mRunning = false;
    bool mMute = false;
    float mGain = 1;
    std::vector<int16_t> mHeard; // and not yet asked for
    std::vector<int16_t> mGiven;
    bool mAskedFor = false; // in this frame

    AXVoice* mVoice = nullptr;
    std::vector<float> mRing;
    int64_t mWritten = 0;
    bool mPlaybackMute = false;
    float mOutputGain = 1;
    float mVolume = 0;
    ObjPtr<FxSend> mSend{nullptr};
    bool mFX = false;
};

// The console has one kind of microphone.
using MicWii = Mic;
