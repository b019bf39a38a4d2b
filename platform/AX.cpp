#include "platform/AX.h"

#include "platform/OS.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <memory>
#include <tuple>
#include <vector>

namespace {

constexpr double kMaxRatio = 16;
constexpr float kKnee = 0.9f; // louder than this the sum is bent instead of cut off
constexpr int kTaps = 4;      // samples the interpolation looks at: one before the position, two after it
// Positions and ratios are counted in parts of a sample. A loop's position only grows: in parts as fine as
// these it lasts for months.
constexpr int kFractionBits = 24;
constexpr int64_t kOne = int64_t(1) << kFractionBits;
constexpr int kTailSamples = 10 * kAXSampleRate; // an effect without input is left alone after this long

struct Block {
    std::array<float, kAXBlock> mLeft;
    std::array<float, kAXBlock> mRight;
};

struct Send {
    AXBus* mBus = nullptr;
    float mLeft = 0, mRight = 0;     // as of the end of the last block
    float mToLeft = 0, mToRight = 0; // to be reached by the end of the next
};

enum class Stage { Attack, Decay, Sustain, Release };

} // namespace

struct AXBus {
    AXEffect mEffect;
    AXBus* mOutput = nullptr;
    float mGain = 1;
    int mDepth = 0; // buses between this one and the speakers
    int mSilence = kTailSamples;
    bool mFed = false;
    Block mSum;
};

struct AXVoice {
    bool mInUse = false;
    bool mPlaying = false;
    bool mFresh = true;   // nothing played yet, so gains need not glide
    bool mFading = false; // paused since the last block, and still to die away
    int mPriority = 0;
    unsigned mAge = 0; // voices acquired before this one
    AXDropCallback mDropped = nullptr;
    void* mOwner = nullptr;

    AXSamples mSamples;
    int64_t mLimit = 0;
    int64_t mPosition = 0; // from the beginning, over every round of the loop, in parts of a sample
    int64_t mHeard = 0;    // position at the start of the last mix
    int64_t mRatio = kOne;
    std::array<Send, kAXSends> mSends;

    AXEnvelope mEnvelope;
    Stage mStage = Stage::Sustain;
    float mLevel = 1;
};

namespace {

struct Mixer {
    std::array<AXVoice, kAXVoices> mVoices;
    AXBus mMain;
    std::vector<std::unique_ptr<AXBus>> mBuses; // farthest from the speakers first
    int64_t mHeardFrom = 0;
    int mMixed = 0; // samples in the last mix
    unsigned mAcquired = 0;
    float mVolume = 1;
    bool mMono = false;
};

Mixer& TheMixer() {
    static Mixer mixer;
    return mixer;
}

// ---- Buses

int DepthOf(const AXBus* bus) {
    int depth = 0;
    for (; bus && depth < 64; bus = bus->mOutput) depth++;
    return depth;
}

void SortBuses() {
    std::vector<std::unique_ptr<AXBus>>& buses = TheMixer().mBuses;
    for (const auto& bus : buses) bus->mDepth = DepthOf(bus.get());
    std::stable_sort(buses.begin(), buses.end(),
                     [](const auto& a, const auto& b) { return a->mDepth > b->mDepth; });
}

// An effect goes on after its input ends, until its tail has surely died away.
bool RunEffect(AXBus& bus, int count) {
    bus.mSilence = bus.mFed ? 0 : std::min(bus.mSilence + count, kTailSamples);
    bus.mFed = false;
    if (bus.mSilence == kTailSamples) return false;
    if (bus.mEffect) bus.mEffect(bus.mSum.mLeft.data(), bus.mSum.mRight.data(), count);
    return true;
}

void FlowOut(AXBus& bus, int count) {
    if (!RunEffect(bus, count)) return;
    if (bus.mOutput) {
        Block& to = bus.mOutput->mSum;
        for (int i = 0; i < count; i++) to.mLeft[i] += bus.mGain * bus.mSum.mLeft[i];
        for (int i = 0; i < count; i++) to.mRight[i] += bus.mGain * bus.mSum.mRight[i];
        bus.mOutput->mFed = true;
    }
    bus.mSum = {};
}

// ---- Reading sample memory

// The place in memory of a sample counted over every round of the loop, and how many follow it in one run.
struct Run {
    int mIndex;
    int mLength;
};

bool Loops(const AXSamples& samples) { return samples.mLoopEnd > samples.mLoopStart; }

Run FindRun(const AXSamples& samples, int64_t sample) {
    if (sample < 0) return {0, 0};
    if (!Loops(samples)) {
        const int64_t left = samples.mLength - sample;
        return left > 0 ? Run{int(sample), int(left)} : Run{0, 0};
    }
    if (sample >= samples.mLoopEnd) {
        const int64_t round = samples.mLoopEnd - samples.mLoopStart;
        sample = samples.mLoopStart + (sample - samples.mLoopStart) % round;
    }
    return {int(sample), samples.mLoopEnd - int(sample)};
}

// Past the end there is silence.
void Fetch(const AXSamples& samples, int64_t from, float* to, int count) {
    while (count > 0) {
        const Run run = FindRun(samples, from);
        const int step = run.mLength ? std::min(run.mLength, count) : from < 0 ? 1 : count;
        if (!run.mLength)
            std::fill_n(to, step, 0.0f);
        else if (samples.mFloat)
            std::copy_n(samples.mFloat + run.mIndex, step, to);
        else
            for (int i = 0; i < step; i++) to[i] = samples.mPcm[run.mIndex + i] * (1.0f / 32768);
        from += step;
        to += step;
        count -= step;
    }
}

// Catmull-Rom: the curve through the middle two of four samples.
float Interpolate(const float* s, float t) {
    const float a = s[3] - s[0] + 3 * (s[1] - s[2]);
    const float b = 2 * s[0] - 5 * s[1] + 4 * s[2] - s[3];
    const float c = s[2] - s[0];
    return s[1] + 0.5f * t * (c + t * (b + t * a));
}

// ---- Voices

// How many samples of output the voice can give before it reaches its limit or its end.
int Available(const AXVoice& voice, int count) {
    int64_t end = voice.mLimit;
    if (!Loops(voice.mSamples)) end = std::min<int64_t>(end, voice.mSamples.mLength);
    if (end > (std::numeric_limits<int64_t>::max() >> kFractionBits)) return count;
    const int64_t left = (end << kFractionBits) - voice.mPosition;
    return left <= 0 ? 0 : int(std::min<int64_t>(count, (left + voice.mRatio - 1) / voice.mRatio));
}

bool IsUnbent(const AXVoice& voice) { return voice.mRatio == kOne && (voice.mPosition & (kOne - 1)) == 0; }

void ReadVoice(AXVoice& voice, float* out, int count) {
    const int64_t first = voice.mPosition >> kFractionBits;
    if (IsUnbent(voice)) {
        Fetch(voice.mSamples, first, out, count);
    } else {
        static float sSource[int(kMaxRatio) * kAXBlock + kTaps + 1];
        int64_t at = voice.mPosition & (kOne - 1);
        Fetch(voice.mSamples, first - 1, sSource,
              int((at + voice.mRatio * (count - 1)) >> kFractionBits) + kTaps);
        for (int i = 0; i < count; i++, at += voice.mRatio)
            out[i] =
                Interpolate(sSource + (at >> kFractionBits), float(at & (kOne - 1)) * (1.0f / float(kOne)));
    }
    voice.mPosition += voice.mRatio * count;
}

float StepOf(float milliseconds) {
    return milliseconds > 0 ? 1000.0f / (milliseconds * kAXSampleRate) : 1.0f;
}

// Moves the level towards `target` over the samples; true when it got there before their end.
bool Glide(AXVoice& voice, float target, float step, float*& out, int& count) {
    while (count > 0) {
        const float distance = target - voice.mLevel;
        if (std::abs(distance) <= step) {
            voice.mLevel = target;
            return true;
        }
        voice.mLevel += distance > 0 ? step : -step;
        *out++ *= voice.mLevel;
        count--;
    }
    return false;
}

void ApplyEnvelope(AXVoice& voice, float* out, int count) {
    const AXEnvelope& envelope = voice.mEnvelope;
    if (voice.mStage == Stage::Attack && Glide(voice, 1, StepOf(envelope.mAttack), out, count))
        voice.mStage = Stage::Decay;
    if (voice.mStage == Stage::Decay && Glide(voice, envelope.mSustain, StepOf(envelope.mDecay), out, count))
        voice.mStage = Stage::Sustain;
    if (voice.mStage == Stage::Sustain && voice.mLevel != 1)
        for (int i = 0; i < count; i++) out[i] *= voice.mLevel;
    if (voice.mStage == Stage::Release && Glide(voice, 0, StepOf(envelope.mRelease), out, count)) {
        std::fill_n(out, count, 0.0f);
        voice.mPlaying = false;
    }
}

void AddGliding(float* to, const float* from, int count, float gain, float toGain) {
    if (gain == toGain) {
        for (int i = 0; i < count; i++) to[i] += gain * from[i];
        return;
    }
    const float step = (toGain - gain) / float(count);
    for (int i = 0; i < count; i++) to[i] += (gain + step * float(i)) * from[i];
}

void MixSend(Send& send, const float* samples, int count, bool fresh) {
    if (fresh) {
        send.mLeft = send.mToLeft;
        send.mRight = send.mToRight;
    }
    if (send.mLeft != 0 || send.mToLeft != 0)
        AddGliding(send.mBus->mSum.mLeft.data(), samples, count, send.mLeft, send.mToLeft);
    if (send.mRight != 0 || send.mToRight != 0)
        AddGliding(send.mBus->mSum.mRight.data(), samples, count, send.mRight, send.mToRight);
    send.mLeft = send.mToLeft;
    send.mRight = send.mToRight;
    send.mBus->mFed = true;
}

// The usual case of a song's channels: the samples are mixed from where they lie.
const float* SamplesInPlace(AXVoice& voice, int count) {
    const bool unchanged = voice.mStage == Stage::Sustain && voice.mLevel == 1 && IsUnbent(voice);
    const Run run = FindRun(voice.mSamples, voice.mPosition >> kFractionBits);
    if (!unchanged || !voice.mSamples.mFloat || run.mLength < count) return nullptr;
    voice.mPosition += kOne * count;
    return voice.mSamples.mFloat + run.mIndex;
}

void MixVoice(AXVoice& voice, int count) {
    static float sSamples[kAXBlock];
    const int available = Available(voice, count);
    if (available > 0) {
        const float* samples = SamplesInPlace(voice, available);
        if (!samples) {
            ReadVoice(voice, sSamples, available);
            ApplyEnvelope(voice, sSamples, available);
            samples = sSamples;
        }
        for (Send& send : voice.mSends)
            if (send.mBus) MixSend(send, samples, available, voice.mFresh);
        voice.mFresh = false;
    }
    const bool ended = !Loops(voice.mSamples) && (voice.mPosition >> kFractionBits) >= voice.mSamples.mLength;
    const bool waits = available == 0;
    if (ended || (waits && voice.mStage == Stage::Release)) voice.mPlaying = false;
}

// A paused voice dies away in one block, as a sudden end would click. It will go on from where it was paused,
// and swell as fast.
void FadeOut(AXVoice& voice, int count) {
    const int64_t position = voice.mPosition;
    const std::array<Send, kAXSends> sends = voice.mSends;
    for (Send& send : voice.mSends) send.mToLeft = send.mToRight = 0;
    MixVoice(voice, count);
    for (int i = 0; i < kAXSends; i++) {
        const Send& before = sends[size_t(i)];
        voice.mSends[size_t(i)] = {before.mBus, 0, 0, before.mToLeft, before.mToRight};
    }
    voice.mPosition = position;
    voice.mFading = false;
}

float Bend(float sample) {
    const float over = std::abs(sample) - kKnee;
    return over <= 0 ? sample : std::copysign(kKnee + (1 - kKnee) * std::tanh(over / (1 - kKnee)), sample);
}

void MixBlock(float* stereo, int count) {
    Mixer& mixer = TheMixer();
    for (AXVoice& voice : mixer.mVoices) {
        if (voice.mPlaying)
            MixVoice(voice, count);
        else if (voice.mFading)
            FadeOut(voice, count);
    }
    for (const auto& bus : mixer.mBuses) FlowOut(*bus, count);
    const float own = mixer.mVolume * (mixer.mMono ? 0.5f : 1.0f), other = mixer.mMono ? own : 0.0f;
    const Block& sum = mixer.mMain.mSum;
    for (int i = 0; i < count; i++) {
        stereo[2 * i] = Bend(own * sum.mLeft[i] + other * sum.mRight[i]);
        stereo[2 * i + 1] = Bend(own * sum.mRight[i] + other * sum.mLeft[i]);
    }
    mixer.mMain.mSum = {};
}

} // namespace

AXBus* AXMainBus() { return &TheMixer().mMain; }

AXBus* AXCreateBus(AXEffect effect) {
    OSInterruptLock lock;
    auto bus = std::make_unique<AXBus>();
    bus->mEffect = std::move(effect);
    bus->mOutput = AXMainBus();
    AXBus* result = bus.get();
    TheMixer().mBuses.push_back(std::move(bus));
    SortBuses();
    return result;
}

void AXDestroyBus(AXBus* bus) {
    if (!bus) return;
    OSInterruptLock lock;
    Mixer& mixer = TheMixer();
    for (AXVoice& voice : mixer.mVoices)
        for (Send& send : voice.mSends)
            if (send.mBus == bus) send = {};
    for (const auto& other : mixer.mBuses)
        if (other->mOutput == bus) other->mOutput = bus->mOutput;
    std::erase_if(mixer.mBuses, [&](const auto& other) { return other.get() == bus; });
    SortBuses();
}

void AXSetBusOutput(AXBus* bus, AXBus* output, float gain) {
    OSInterruptLock lock;
    bus->mGain = gain;
    if (bus->mOutput == output) return;
    bus->mOutput = output;
    SortBuses();
}

AXVoice* AXAcquireVoice(int priority, AXDropCallback dropped, void* owner) {
    OSInterruptLock lock;
    Mixer& mixer = TheMixer();
    const auto lessWorth = [](const AXVoice& a, const AXVoice& b) {
        return std::tie(a.mInUse, a.mPriority, a.mAge) < std::tie(b.mInUse, b.mPriority, b.mAge);
    };
    AXVoice& voice = *std::min_element(mixer.mVoices.begin(), mixer.mVoices.end(), lessWorth);
    if (voice.mInUse) {
        if (voice.mPriority > priority) return nullptr;
        voice.mPlaying = false;
        if (voice.mDropped) voice.mDropped(&voice, voice.mOwner);
    }
    voice = AXVoice();
    voice.mInUse = true;
    voice.mPriority = priority;
    voice.mAge = mixer.mAcquired++;
    voice.mDropped = dropped;
    voice.mOwner = owner;
    voice.mLimit = std::numeric_limits<int64_t>::max();
    return &voice;
}

void AXFreeVoice(AXVoice* voice) {
    if (!voice) return;
    OSInterruptLock lock;
    *voice = AXVoice();
}

void AXSetVoiceSamples(AXVoice* voice, const AXSamples& samples) {
    if (!voice) return;
    OSInterruptLock lock;
    voice->mFading = false;
    voice->mSamples = samples;
    voice->mPosition = voice->mHeard = 0;
}

void AXSetVoiceLimit(AXVoice* voice, int64_t samples) {
    if (!voice) return;
    OSInterruptLock lock;
    voice->mLimit = samples;
}

void AXSetVoicePosition(AXVoice* voice, int64_t sample) {
    if (!voice) return;
    OSInterruptLock lock;
    voice->mFading = false;
    voice->mPosition = voice->mHeard = sample << kFractionBits;
}

void AXAlignVoice(AXVoice* voice, const AXVoice* other, int64_t offset) {
    if (!voice || !other) return;
    OSInterruptLock lock;
    voice->mFading = false;
    voice->mPosition = other->mPosition + (offset << kFractionBits);
    voice->mHeard = other->mHeard + (offset << kFractionBits);
}

double AXGetVoicePosition(const AXVoice* voice) {
    if (!voice) return 0;
    OSInterruptLock lock;
    const Mixer& mixer = TheMixer();
    const double length = double(mixer.mMixed) * kOSTicksPerSecond / kAXSampleRate;
    const double heard =
        length > 0 ? std::clamp(double(OSGetTime() - mixer.mHeardFrom) / length, 0.0, 1.0) : 1;
    return (double(voice->mHeard) + heard * double(voice->mPosition - voice->mHeard)) / double(kOne);
}

int64_t AXGetVoiceConsumed(const AXVoice* voice) {
    if (!voice) return 0;
    OSInterruptLock lock;
    return voice->mPosition >> kFractionBits;
}

// At the ratio 1 the position drops its fraction, so that samples pass unchanged again.
void AXSetVoiceRatio(AXVoice* voice, double ratio) {
    if (!voice) return;
    OSInterruptLock lock;
    voice->mRatio = std::max<int64_t>(1, std::llround(std::min(ratio, kMaxRatio) * double(kOne)));
    if (voice->mRatio == kOne) voice->mPosition &= ~(kOne - 1);
}

void AXSetVoiceSend(AXVoice* voice, int index, AXBus* bus, float left, float right) {
    if (!voice) return;
    OSInterruptLock lock;
    Send& send = voice->mSends[index];
    if (send.mBus != bus) send = {bus, 0, 0, 0, 0};
    send.mToLeft = left;
    send.mToRight = right;
}

void AXSetVoiceEnvelope(AXVoice* voice, const AXEnvelope& envelope) {
    if (!voice) return;
    OSInterruptLock lock;
    voice->mEnvelope = envelope;
    voice->mStage = Stage::Attack;
    voice->mLevel = envelope.mAttack > 0 ? 0 : 1;
}

void AXStartVoice(AXVoice* voice) {
    if (!voice) return;
    OSInterruptLock lock;
    voice->mPlaying = true;
    voice->mFading = false;
}

void AXPauseVoice(AXVoice* voice) {
    if (!voice) return;
    OSInterruptLock lock;
    voice->mFading = voice->mPlaying && !voice->mFresh;
    voice->mPlaying = false;
    voice->mHeard = voice->mPosition;
}

void AXReleaseVoice(AXVoice* voice) {
    if (!voice) return;
    OSInterruptLock lock;
    voice->mStage = Stage::Release;
}

bool AXIsVoicePlaying(const AXVoice* voice) {
    if (!voice) return false;
    OSInterruptLock lock;
    return voice->mPlaying;
}

void AXSetVolume(float gain) {
    OSInterruptLock lock;
    TheMixer().mVolume = gain;
}

void AXSetMono(bool mono) {
    OSInterruptLock lock;
    TheMixer().mMono = mono;
}

void AXMix(float* stereo, int count, int64_t heardFrom) {
    OSInterruptLock lock;
    Mixer& mixer = TheMixer();
    mixer.mHeardFrom = heardFrom;
    mixer.mMixed = count;
    for (AXVoice& voice : mixer.mVoices) voice.mHeard = voice.mPosition;
    for (int done = 0; done < count; done += kAXBlock)
        MixBlock(stereo + 2 * done, std::min(kAXBlock, count - done));
}
