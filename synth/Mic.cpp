#include "synth/Mic.h"

#include "core/Decibels.h"
#include "platform/AX.h"
#include "platform/Mic.h"
#include "synth/WiiFX.h"

#include <algorithm>
#include <cmath>
#include <utility>

static constexpr int kMostHeard = 8192; // what nobody asks for is forgotten
static constexpr int kMicPriority = 90;
static constexpr int kMicCore = kFXCore0;

// The voice trails the microphone by this much, so that a late frame does not tear it.
static constexpr int kMicRing = 16384;
static constexpr float kTrailSeconds = 0.03f;
static constexpr float kMostTrailSeconds = 0.1f;

Mic::~Mic() {
    StopPlayback();
    Stop();
}

bool Mic::MicConnected(int socket) { return ::MicConnected(socket); }
Symbol Mic::GetName() const { return MicConnected() ? Symbol("usb_mic") : Symbol("no_mic"); }
int Mic::GetSampleRate() const { return MicSampleRate(mSocket); }

// ---- Capturing

void Mic::Start() {
    if (mRunning) return;
    mHeard.clear();
    mRunning = MicStart(mSocket);
}

void Mic::Stop() {
    if (mRunning) MicStop(mSocket);
    mRunning = false;
}

const int16_t* Mic::GetBuf(int& count) {
    if (!std::exchange(mAskedFor, true)) {
        mGiven.swap(mHeard);
        mHeard.clear();
    }
    count = int(mGiven.size());
    return mGiven.data();
}

int Mic::GetDroppedSamples() { return MicTakeDropped(mSocket); }

void Mic::SynthPoll() {
    mAskedFor = false;
    if (mRunning && !MicConnected()) Stop();
    if (!mRunning) return;
    std::vector<int16_t> samples(kMostHeard);
    samples.resize(size_t(MicRead(mSocket, samples)));
    const float gain = mMute ? 0 : mGain;
    for (int16_t& sample : samples)
        sample = int16_t(std::lround(std::clamp(gain * float(sample), -32768.0f, 32767.0f)));
    mHeard.insert(mHeard.end(), samples.begin(), samples.end());
    if (mHeard.size() > kMostHeard) mHeard.erase(mHeard.begin(), mHeard.end() - kMostHeard);
    if (mVoice) FeedPlayback(samples);
}

// ---- Over the speakers

void Mic::StartPlayback() {
    if (mVoice) return;
    mRing.assign(kMicRing, 0);
    mWritten = 0;
    mVoice = AXAcquireVoice(
        kMicPriority, [](AXVoice*, void* mic) { static_cast<Mic*>(mic)->mVoice = nullptr; }, this);
    AXSetVoiceSamples(mVoice, {nullptr, mRing.data(), kMicRing, 0, kMicRing});
    AXSetVoiceLimit(mVoice, 0);
    AXSetVoiceRatio(mVoice, double(GetSampleRate()) / kAXSampleRate);
    AXStartVoice(mVoice);
}

void Mic::StopPlayback() {
    AXFreeVoice(mVoice);
    mVoice = nullptr;
}

void Mic::FeedPlayback(const std::vector<int16_t>& samples) {
    for (int16_t sample : samples) mRing[size_t(mWritten++ % kMicRing)] = float(sample) * (1.0f / 32768);

    const int rate = GetSampleRate();
    const int64_t trail = mWritten - AXGetVoiceConsumed(mVoice);
    OSInterruptLock lock;
    if (trail <= 0 || trail > int64_t(kMostTrailSeconds * float(rate)))
        AXSetVoicePosition(mVoice, mWritten - int64_t(kTrailSeconds * float(rate)));
    AXSetVoiceLimit(mVoice, mWritten - 2); // resampling looks a little ahead

    const PanGains gains = GainsOf(mVolume, 0);
    const float gain = mPlaybackMute ? 0 : mOutputGain;
    AXSetVoiceSend(mVoice, 0, SendBus(mSend), gain * gains.left, gain * gains.right);
    AXBus* effect = mFX ? TheWiiFX.CoreBus(kMicCore) : nullptr;
    AXSetVoiceSend(mVoice, 1, effect, gain * gains.left, gain * gains.right);
}
