#pragma once
// How well a singer has matched one vocal part over the last second or so. The sum decides which part is
// being sung; the part that the singer is on gets a bias.

#include <array>
#include <cstddef>

class VocalScoreHistory {
public:
    void AddScore(float now, float score); // one in 50 ms counts
    void BiasLastScore(float bias);        // once for each score
    float CalculateSum() const;
    void Reset() { *this = VocalScoreHistory(); }

    // By how many octaves the singer is off the part.
    int GetOctaveOffset() const { return mOctaveOffset; }
    void SetOctaveOffset(int octaves) { mOctaveOffset = octaves; }

private:
    std::array<float, 20> mScores{};
    size_t mNext = 0;
    float mLastMs = 0;
    int mOctaveOffset = 0;
    bool mBiasPending = false;
};
