#pragma once
// Finds the phrases that several tracks play together and numbers them. The song database feeds it every
// track's energy phrases, analyzes once after loading, and reads the results.

#include <vector>

struct RawPhrase {
    int mTrack;
    int mStartTick;
    int mEndTick;
    bool mSeparate; // never joined with other tracks' phrases
    int mID = -1;   // of the common phrase it belongs to, its place in PhraseAnalyzer::GetPhrases
};

class PhraseAnalyzer {
public:
    explicit PhraseAnalyzer(int toleranceTicks = 480) : mTolerance(toleranceTicks) {}

    void AddInfo(int track, int startTick, int endTick, bool separate);
    void Analyze();

    // Per common phrase the mask of its tracks; and all phrases by start, once analyzed.
    const std::vector<int>& GetPhrases() const { return mPhrases; }
    const std::vector<RawPhrase>& GetRawPhrases() const { return mRawPhrases; }

private:
    void SetPhraseIDs(int first, int end, int mask);

    int mTolerance;
    std::vector<int> mPhrases;
    std::vector<RawPhrase> mRawPhrases;
};
