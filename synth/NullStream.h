#pragma once

// Stands for a stream whose file is missing: silent, but its time goes on, so that whoever plays along is not
// stuck. Fail() tells that it is one.

#include "synth/Stream.h"

#include <map>

class NullStream : public Stream {
public:
    explicit NullStream(float startMs) : mTime(startMs) {}

    bool Fail() const override { return true; }
    bool IsReady() const override { return true; }
    bool IsPlaying() const override { return mPlaying; }
    bool IsPaused() const override { return false; }
    bool IsFinished() const override { return false; }
    int GetFilePos() const override { return 0; }

    void Play() override;
    void Stop() override;
    void Resync(float ms) override;
    float GetTime() const override;
    void SetSpeed(float speed) override;
    float GetSpeed() const override { return mSpeed; }
    void SetJump(float, float, const char*) override {}

    int GetNumChanParams() const override { return 0; }
    void AddVirtualChannels(int) override {}
    void RemapChannel(int, int) override {}
    using Stream::SetVolume;
    void SetVolume(int, float) override {}
    void SetPan(int, float) override {}
    void SetFX(int, bool) override {}
    void SetFXCore(int, FXCore) override {}
    void SetFXSend(int, FxSend*) override {}
    FaderGroup& ChannelFaders(int channel) override { return mChannelFaders[channel]; }

    void EnableSlipStreaming(int) override {}
    void SetSlipOffset(int, float) override {}
    void SetSlipSpeed(int, float) override {}
    float GetSlipOffset(int) const override { return 0; }
    void SlipPlay(int) override {}
    void SlipStop(int) override {}

private:
    std::map<int, FaderGroup> mChannelFaders;
    float mTime; // when it was last started or stopped
    int64_t mStarted = 0;
    float mSpeed = 1;
    bool mPlaying = false;
};
