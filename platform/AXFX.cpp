#include "platform/AXFX.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

static constexpr float kSamplesPerMs = kAXSampleRate / 1000.0f;

// Keeps what circulates in a feedback loop from sinking into denormal numbers, which are slow.
static constexpr float kHush = 1e-18f;

AXDelayLine::AXDelayLine(float maxMilliseconds)
    : mRing(std::bit_ceil(size_t(maxMilliseconds * kSamplesPerMs) + 4)) {}

void AXDelayLine::Push(float sample) { mRing[mNext++ & (mRing.size() - 1)] = sample; }

float AXDelayLine::Tap(int samplesAgo) const {
    return mRing[(mNext - size_t(samplesAgo)) & (mRing.size() - 1)];
}

float AXDelayLine::Tap(float samplesAgo) const {
    const int whole = int(samplesAgo);
    const float near = Tap(whole);
    return near + (samplesAgo - float(whole)) * (Tap(whole + 1) - near);
}

// ---- Reverb

// The two sides differ by a few samples, which is what makes the room wide.
AXReverb::AXReverb() {
    for (int side = 0; side < 2; side++) {
        const int spread = side * 25;
        for (int length : {1214, 1293, 1390, 1476, 1548, 1623, 1695, 1760})
            mSides[side].mCombs.push_back({AXDelayLine(40), length + spread});
        for (int length : {605, 480, 371, 245})
            mSides[side].mAllPasses.push_back({AXDelayLine(15), length + spread});
    }
}

void AXReverb::ProcessSide(Side& side, const float* in, float* out, int count) {
    std::fill_n(out, count, 0.0f);
    for (Comb& comb : side.mCombs) {
        const float feedback =
            std::pow(10.0f, -3 * float(comb.mLength) / (std::max(mTime, 0.05f) * kAXSampleRate));
        for (int i = 0; i < count; i++) {
            const float echo = comb.mLine.Tap(comb.mLength);
            comb.mDamped = echo + mDamping * (comb.mDamped - echo);
            comb.mLine.Push(in[i] + feedback * comb.mDamped + kHush);
            out[i] += echo;
        }
    }
    for (AllPass& pass : side.mAllPasses) {
        for (int i = 0; i < count; i++) {
            const float echo = pass.mLine.Tap(pass.mLength);
            const float next = out[i] + 0.5f * echo;
            pass.mLine.Push(next);
            out[i] = echo - 0.5f * next;
        }
    }
}

void AXReverb::Process(float* left, float* right, int count) {
    float in[kAXBlock];
    for (int i = 0; i < count; i++) in[i] = 0.08f * (left[i] + right[i]);
    ProcessSide(mSides[0], in, left, count);
    ProcessSide(mSides[1], in, right, count);
}

// ---- Chorus

AXChorus::AXChorus() : mLines{AXDelayLine(2 * kMaxDelay), AXDelayLine(2 * kMaxDelay)} {}

void AXChorus::Process(float* left, float* right, int count) {
    const float delay = std::clamp(mDelay, 0.1f, kMaxDelay) * kSamplesPerMs;
    const float depth = std::min(std::abs(mDepth) * kSamplesPerMs, delay - 2);
    const float feedback = std::clamp(mFeedback, -0.95f, 0.95f);
    float* const channels[] = {left, right};
    for (int i = 0; i < count; i++) {
        mPhase += mRate / kAXSampleRate;
        mPhase -= std::floor(mPhase);
        for (int side = 0; side < 2; side++) {
            const float swing = std::sin(2 * std::numbers::pi_v<float> * (mPhase + 0.25f * float(side)));
            const float echo = mLines[side].Tap(delay + depth * swing);
            mLines[side].Push(channels[side][i] + feedback * echo + kHush);
            channels[side][i] = echo;
        }
    }
}

// ---- Delay

AXDelay::AXDelay() : mLines{AXDelayLine(kMaxTime), AXDelayLine(kMaxTime)} {}

void AXDelay::Process(float* left, float* right, int count) {
    const int length = int(std::clamp(mTime, 1.0f, kMaxTime) * kSamplesPerMs);
    const float feedback = std::clamp(mFeedback, 0.0f, 0.95f);
    for (int i = 0; i < count; i++) {
        const float echoes[] = {mLines[0].Tap(length), mLines[1].Tap(length)};
        // A ping-pong echo begins on the left whatever side the sound is on.
        const float in[] = {mPingPong ? left[i] + right[i] : left[i], mPingPong ? 0 : right[i]};
        for (int side = 0; side < 2; side++)
            mLines[side].Push(in[side] + feedback * echoes[mPingPong ? 1 - side : side] + kHush);
        left[i] = echoes[0];
        right[i] = echoes[1];
    }
}
