#include "game/VocalScoreHistory.h"

#include <numeric>

void VocalScoreHistory::AddScore(float now, float score) {
    constexpr float kPeriodMs = 50;
    if (now < mLastMs + kPeriodMs) return;
    mScores[mNext] = score;
    mNext = (mNext + 1) % mScores.size();
    mLastMs = now;
    mBiasPending = true;
}

void VocalScoreHistory::BiasLastScore(float bias) {
    if (!mBiasPending) return;
    mScores[(mNext + mScores.size() - 1) % mScores.size()] *= bias;
    mBiasPending = false;
}

float VocalScoreHistory::CalculateSum() const {
    return std::accumulate(mScores.begin(), mScores.end(), 0.0f);
}
