#pragma once

// Plays a sound file through one hardware voice a channel. The file is decoded into rings of samples that the
// voices read; a silent voice that nobody bends keeps the time. Polled by the synth once a frame.

#include "synth/Pollable.h"
#include "synth/Stream.h"

#include <cstdint>
#include <memory>
#include <vector>

class StreamReader;

class StandardStream : public Stream, public SynthPollable {
public:
    static constexpr int kMaxChannels = 48; // half of all voices

    // Starts to buffer from `startMs`. Counts as ready with `bufferSeconds` of sound (0: as much as is
    // usual).
    StandardStream(std::unique_ptr<StreamReader> reader, float startMs, float bufferSeconds);
    ~StandardStream() override;

    bool Fail() const override;
    bool IsReady() const override;
    bool IsPlaying() const override { return mPlaying; }
    bool IsPaused() const override { return !mPlaying && Played() > 0 && !IsFinished(); }
    bool IsFinished() const override;
    int GetFilePos() const override;

    void Play() override;
    void Stop() override;
    void Resync(float ms) override;
    float GetTime() const override;
    void SetSpeed(float speed) override;
    float GetSpeed() const override { return mSpeed; }
    void SetJump(float from, float to, const char* file) override;

    int GetNumChanParams() const override { return int(mChannels.size()); }
    void AddVirtualChannels(int count) override;
    void RemapChannel(int source, int channel) override;
    using Stream::SetVolume;
    void SetVolume(int channel, float db) override;
    void SetPan(int channel, float pan) override;
    void SetFX(int channel, bool on) override;
    void SetFXCore(int channel, FXCore core) override;
    void SetFXSend(int channel, FxSend* send) override;
    FaderGroup& ChannelFaders(int channel) override;

    void EnableSlipStreaming(int channel) override;
    void SetSlipOffset(int channel, float ms) override;
    void SetSlipSpeed(int channel, float speed) override;
    float GetSlipOffset(int channel) const override;
    void SlipPlay(int channel) override;
    void SlipStop(int channel) override;

    void SynthPoll() override;

private:
    struct Channel;

    // A stretch of the file as it stands in the rings: jumps make several.
    struct Stretch {
        int64_t mPlayed; // its first sample, counted over everything played since the last resync
        int mFile;       // the same sample in the file
    };
    struct Jump {
        int mFrom = -1; // sample; -1: none
        int mTo = 0;
        bool AtEnd() const { return mFrom == kAtEnd; }
        static constexpr int kAtEnd = 0x7FFFFFFF;
    };

    int ToSample(float ms) const;
    int64_t Played() const;
    Channel& At(int channel) const;

    void Decode(int limit);
    void JumpNow();
    void TakeBack(int fileSample);
    void SetLimits();
    void ApplySpeeds();
    void ApplyVolumes();
    double ExpectedPosition() const;
    void UpdateTime();

    std::unique_ptr<StreamReader> mReader;
    std::vector<std::vector<float>> mRings; // one for each channel of the file
    std::vector<std::unique_ptr<Channel>> mChannels;
    std::unique_ptr<Channel> mNoChannel; // takes the settings of numbers that do not exist
    std::unique_ptr<Channel> mClock;     // silent, never slips

    std::vector<Stretch> mStretches;
    Jump mJump;
    int64_t mWritten = 0; // samples decoded since the last resync
    int64_t mLength = -1; // all there will be, once the end is decoded
    int mReadyLength;
    float mSpeed = 1;
    bool mPlaying = false;

    double mTimePlayed = 0; // smoothed position in samples, as of mTimeStamp
    int64_t mTimeStamp = 0;
};
