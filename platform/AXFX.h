#pragma once

// The console's own effects for the buses of platform/AX.h: reverb, chorus and delay. Each gives back only
// what it adds (the wet sound); change its settings under an OSInterruptLock.

#include "platform/AX.h"

#include <array>
#include <cstddef>
#include <vector>

// A ring of past samples.
class AXDelayLine {
public:
    explicit AXDelayLine(float maxMilliseconds);

    void Push(float sample);
    float Tap(int samplesAgo) const;   // 1: the last one pushed
    float Tap(float samplesAgo) const; // between two samples

private:
    std::vector<float> mRing; // a power of two long
    size_t mNext = 0;
};

// A room: combs of unrelated lengths make the echoes, all-pass filters smear them.
class AXReverb {
public:
    float mTime = 2.0f;    // seconds until the sound has fallen by 60 dB
    float mDamping = 0.3f; // how much faster the treble dies: 0 to 1

    AXReverb();
    void Process(float* left, float* right, int count);

private:
    struct Comb {
        AXDelayLine mLine;
        int mLength;
        float mDamped = 0;
    };
    struct AllPass {
        AXDelayLine mLine;
        int mLength;
    };
    struct Side {
        std::vector<Comb> mCombs;
        std::vector<AllPass> mAllPasses;
    };

    void ProcessSide(Side& side, const float* in, float* out, int count);

    std::array<Side, 2> mSides;
};

// A second player, never quite in time or in tune. With feedback it becomes a flanger.
class AXChorus {
public:
    float mDelay = 15;   // milliseconds
    float mDepth = 3;    // milliseconds the delay swings either way, at most mDelay
    float mRate = 0.8f;  // swings a second
    float mFeedback = 0; // -0.95 to 0.95

    static constexpr float kMaxDelay = 50;

    AXChorus();
    void Process(float* left, float* right, int count);

private:
    std::array<AXDelayLine, 2> mLines;
    float mPhase = 0; // 0 to 1
};

// Echoes.
class AXDelay {
public:
    float mTime = 300;      // milliseconds
    float mFeedback = 0.4f; // 0 to 0.95
    bool mPingPong = false; // echoes change sides

    static constexpr float kMaxTime = 2000;

    AXDelay();
    void Process(float* left, float* right, int count);

private:
    std::array<AXDelayLine, 2> mLines;
};
