#include "synth/StandardStream.h"

#include "platform/AX.h"
#include "platform/OS.h"
#include "synth/FxSend.h"
#include "synth/StreamReader.h"
#include "synth/WiiFX.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kRing = 65536;   // samples: over a second
constexpr int kBehind = 16384; // of them stay behind the play position, for channels that slip back
constexpr int kAhead = kRing - kBehind;
constexpr int kMaxSlip = kBehind - 1024;
constexpr int kTaps = 4;           // resampling looks a little ahead
constexpr int kPollSamples = 4096; // decoded in one frame, unless frames come late
constexpr int kUsualBuffer = kAhead / 4;
constexpr int kStreamPriority = 100;

constexpr double kSecondsPerTick = 1.0 / kOSTicksPerSecond;

// The device takes sound in bursts: the position runs on by the clock and is drawn towards the one really
// played.
constexpr double kTimePull = 0.1;
constexpr double kMaxTimeError = 0.05; // seconds; beyond it the sound stood still or jumped

} // namespace

// One voice that plays one of the rings.
struct StandardStream::Channel {
    AXVoice* mVoice;
    bool mHasSound = false;
    float mVolume = 0;
    float mPan = 0;
    bool mFX = false;
    FXCore mCore = kFXCoreNone;
    ObjPtr<FxSend> mSend{nullptr};
    FaderGroup mFaders;
    bool mSlips = false;
    bool mSlipPlaying = true;
    float mSlipSpeed = 1;

    explicit Channel(bool exists)
        : mVoice(exists ? AXAcquireVoice(kStreamPriority, Dropped, this) : nullptr) {}
    ~Channel() { AXFreeVoice(mVoice); }
    Channel(const Channel&) = delete;
    Channel& operator=(const Channel&) = delete;

    static void Dropped(AXVoice*, void* channel) { static_cast<Channel*>(channel)->mVoice = nullptr; }

    void SetRing(const std::vector<float>& ring) {
        AXSetVoiceSamples(mVoice, {nullptr, ring.data(), kRing, 0, kRing});
        mHasSound = true;
    }
};

StandardStream::StandardStream(std::unique_ptr<StreamReader> reader, float startMs, float bufferSeconds)
    : mReader(std::move(reader)), mRings(size_t(mReader->Channels()), std::vector<float>(kRing)),
      mNoChannel(std::make_unique<Channel>(false)), mClock(std::make_unique<Channel>(true)),
      mReadyLength(
          std::clamp(int(bufferSeconds * float(mReader->SampleRate())), kUsualBuffer, kAhead - kTaps)) {
    for (const std::vector<float>& ring : mRings) {
        mChannels.push_back(std::make_unique<Channel>(true));
        mChannels.back()->SetRing(ring);
    }
    if (!mRings.empty()) mClock->SetRing(mRings.front());
    ApplySpeeds();
    Resync(startMs);
}

StandardStream::~StandardStream() = default;

StandardStream::Channel& StandardStream::At(int channel) const {
    return channel >= 0 && channel < GetNumChanParams() ? *mChannels[size_t(channel)] : *mNoChannel;
}

// ---- State

bool StandardStream::Fail() const { return mReader->Failed(); }
int StandardStream::GetFilePos() const { return mReader->FilePos(); }
int64_t StandardStream::Played() const { return AXGetVoiceConsumed(mClock->mVoice); }

bool StandardStream::IsReady() const { return mLength >= 0 || mWritten - Played() >= mReadyLength; }
bool StandardStream::IsFinished() const { return mLength >= 0 && Played() >= mLength; }

// ---- Transport

void StandardStream::Play() {
    OSInterruptLock lock; // every channel begins with the same sample
    mPlaying = true;
    ApplyVolumes();
    mTimePlayed = AXGetVoicePosition(mClock->mVoice);
    mTimeStamp = OSGetTime();
    AXStartVoice(mClock->mVoice);
    for (const auto& channel : mChannels)
        if (channel->mHasSound) AXStartVoice(channel->mVoice);
}

void StandardStream::Stop() {
    OSInterruptLock lock;
    mPlaying = false;
    AXPauseVoice(mClock->mVoice);
    for (const auto& channel : mChannels) AXPauseVoice(channel->mVoice);
    mTimePlayed = AXGetVoicePosition(mClock->mVoice);
}

void StandardStream::Resync(float ms) {
    Stop();
    const int sample = ToSample(ms);
    mReader->Seek(sample);
    mStretches = {{0, sample}};
    mWritten = 0;
    mLength = -1;
    mTimePlayed = 0;
    AXSetVoicePosition(mClock->mVoice, 0);
    for (const auto& channel : mChannels) AXAlignVoice(channel->mVoice, mClock->mVoice, 0);
    SetLimits();
}

void StandardStream::SetSpeed(float speed) {
    UpdateTime();
    mSpeed = speed;
    ApplySpeeds();
}

void StandardStream::ApplySpeeds() {
    OSInterruptLock lock;
    const double ratio = double(mSpeed) * mReader->SampleRate() / kAXSampleRate;
    AXSetVoiceRatio(mClock->mVoice, ratio);
    for (const auto& channel : mChannels) AXSetVoiceRatio(channel->mVoice, ratio * channel->mSlipSpeed);
}

// ---- Time

int StandardStream::ToSample(float ms) const {
    return int(std::clamp(double(ms) * mReader->SampleRate() / 1000, 0.0, 2e9));
}

double StandardStream::ExpectedPosition() const {
    if (!mPlaying) return mTimePlayed;
    const double seconds = double(OSGetTime() - mTimeStamp) * kSecondsPerTick;
    return mTimePlayed + seconds * mReader->SampleRate() * mSpeed;
}

void StandardStream::UpdateTime() {
    const double real = AXGetVoicePosition(mClock->mVoice);
    const double expected = ExpectedPosition();
    const double error = real - expected;
    const bool jittered = std::abs(error) > 1 && std::abs(error) < kMaxTimeError * mReader->SampleRate();
    mTimePlayed = jittered && !IsFinished() ? expected + kTimePull * error : real;
    mTimeStamp = OSGetTime();
}

float StandardStream::GetTime() const {
    const double position = std::min(ExpectedPosition(), double(mWritten));
    const Stretch* stretch = &mStretches.front();
    for (const Stretch& later : mStretches)
        if (double(later.mPlayed) <= position) stretch = &later;
    return float((stretch->mFile + position - double(stretch->mPlayed)) * 1000 / mReader->SampleRate());
}

// ---- Decoding

void StandardStream::SetJump(float from, float to, const char* /*file*/) {
    mJump = {from == kStreamEnd ? Jump::kAtEnd : ToSample(from), ToSample(to)};
    TakeBack(mJump.mFrom);
}

// The place to jump from may be decoded already: what lies behind it is given up, unless it is playing.
void StandardStream::TakeBack(int fileSample) {
    const Stretch& last = mStretches.back();
    const int64_t place = last.mPlayed + fileSample - last.mFile;
    if (mJump.AtEnd() && mLength >= 0) {
        mLength = -1;
        JumpNow();
    } else if (place > std::max(last.mPlayed, Played() + kPollSamples) && place < mWritten) {
        mWritten = place;
        mLength = -1;
        JumpNow();
    }
    SetLimits();
}

void StandardStream::JumpNow() {
    mReader->Seek(mJump.mTo);
    mStretches.push_back({mWritten, mJump.mTo});
    const int64_t played = Played();
    while (mStretches.size() > 1 && mStretches[1].mPlayed + kRing < played)
        mStretches.erase(mStretches.begin());
}

void StandardStream::Decode(int limit) {
    std::vector<float*> rings;
    for (std::vector<float>& ring : mRings) rings.push_back(ring.data());
    int64_t wanted = std::min<int64_t>(limit, Played() + kAhead - kTaps - mWritten);
    while (wanted > 0 && mLength < 0) {
        const Stretch& stretch = mStretches.back();
        const int64_t fileSample = stretch.mFile + mWritten - stretch.mPlayed;
        const int place = int(mWritten % kRing);
        int64_t step = std::min<int64_t>(wanted, kRing - place);
        if (mJump.mFrom >= fileSample) step = std::min(step, mJump.mFrom - fileSample);

        const int count = mReader->Read(rings, place, int(step));
        mWritten += count;
        wanted -= count;
        const bool atEnd = mReader->Ended() && count < step;
        const bool atJump = fileSample + count == mJump.mFrom || (atEnd && mJump.AtEnd());
        // A jump that leads straight back to itself ends the sound.
        if (atJump && fileSample + count != mJump.mTo)
            JumpNow();
        else if (atJump || atEnd)
            mLength = mWritten;
        else if (count < step)
            break;
    }
    if (mLength < 0) return;
    for (float* ring : rings)
        for (int i = 0; i < kTaps; i++) ring[(mLength + i) % kRing] = 0;
}

void StandardStream::SetLimits() {
    OSInterruptLock lock;
    const int64_t limit = mLength >= 0 ? mLength : std::max<int64_t>(0, mWritten - kTaps);
    AXSetVoiceLimit(mClock->mVoice, limit);
    for (const auto& channel : mChannels) AXSetVoiceLimit(channel->mVoice, limit);
}

void StandardStream::SynthPoll() {
    // However long the last frame took, the next may take half a second.
    const int64_t missing = kAhead / 2 - (mWritten - Played());
    Decode(mPlaying ? int(std::max<int64_t>(kPollSamples, missing)) : 2 * kPollSamples);
    SetLimits();
    UpdateTime();
    if (mPlaying) ApplyVolumes();
    if (mPlaying && IsFinished()) Stop();
}

// ---- Channels

void StandardStream::AddVirtualChannels(int count) {
    for (int i = 0; i < count; i++) mChannels.push_back(std::make_unique<Channel>(true));
    ApplySpeeds();
    SetLimits();
}

void StandardStream::RemapChannel(int source, int channel) {
    if (source < 0 || source >= int(mRings.size())) return;
    OSInterruptLock lock;
    Channel& target = At(channel);
    target.SetRing(mRings[size_t(source)]);
    AXAlignVoice(target.mVoice, mClock->mVoice, 0);
    if (mPlaying) AXStartVoice(target.mVoice);
}

void StandardStream::SetVolume(int channel, float db) { At(channel).mVolume = db; }
void StandardStream::SetPan(int channel, float pan) { At(channel).mPan = pan; }
void StandardStream::SetFX(int channel, bool on) { At(channel).mFX = on; }
void StandardStream::SetFXCore(int channel, FXCore core) { At(channel).mCore = core; }
void StandardStream::SetFXSend(int channel, FxSend* send) { At(channel).mSend = send; }
FaderGroup& StandardStream::ChannelFaders(int channel) { return At(channel).mFaders; }

void StandardStream::ApplyVolumes() {
    const float whole = mVolume + mFaders.GetVal();
    for (const auto& channel : mChannels) {
        const float db = whole + channel->mVolume + channel->mFaders.GetVal();
        const PanGains gains = GainsOf(channel->mSlipPlaying ? db : kDbSilence, channel->mPan);
        AXSetVoiceSend(channel->mVoice, 0, SendBus(channel->mSend), gains.left, gains.right);
        AXBus* effect = channel->mFX ? TheWiiFX.CoreBus(channel->mCore) : nullptr;
        AXSetVoiceSend(channel->mVoice, 1, effect, gains.left, gains.right);
    }
}

// ---- Slipping

void StandardStream::EnableSlipStreaming(int channel) { At(channel).mSlips = true; }

void StandardStream::SetSlipOffset(int number, float ms) {
    Channel& channel = At(number);
    if (!channel.mSlips) return;
    const double samples = double(ms) * mReader->SampleRate() / 1000;
    AXAlignVoice(channel.mVoice, mClock->mVoice,
                 std::llround(std::clamp(samples, -double(kMaxSlip), double(kMaxSlip))));
    channel.mSlipPlaying = true;
}

void StandardStream::SetSlipSpeed(int number, float speed) {
    Channel& channel = At(number);
    if (!channel.mSlips || speed == channel.mSlipSpeed) return;
    channel.mSlipSpeed = speed;
    ApplySpeeds();
}

float StandardStream::GetSlipOffset(int number) const {
    const Channel& channel = At(number);
    if (!channel.mSlips || !channel.mVoice) return 0;
    OSInterruptLock lock;
    const double samples = AXGetVoicePosition(channel.mVoice) - AXGetVoicePosition(mClock->mVoice);
    return float(samples * 1000 / mReader->SampleRate());
}

void StandardStream::SlipPlay(int channel) { At(channel).mSlipPlaying = true; }

void StandardStream::SlipStop(int channel) {
    if (At(channel).mSlips) At(channel).mSlipPlaying = false;
}
