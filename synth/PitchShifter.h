#pragma once

// Shifts the pitch of a running stereo sound without changing its pace; some 50 ms late. For effect sends and
// for microphones.

#include <memory>

class PitchShifter {
public:
    explicit PitchShifter(int sampleRate);
    ~PitchShifter();

    void SetRatio(float ratio);                         // 0.25 to 4; 1 passes the sound on as it is, at once
    void Process(float* left, float* right, int count); // at most kAXBlock samples

private:
    struct State;
    std::unique_ptr<State> mState;
    float mRatio = 1;
};
