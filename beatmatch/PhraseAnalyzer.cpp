#include "beatmatch/PhraseAnalyzer.h"

#include "core/MemMgr.h"

#include <algorithm>
#include <cstdlib>

void PhraseAnalyzer::AddInfo(int track, int startTick, int endTick, bool separate) {
    MemDoTempAllocations temporary;
    mRawPhrases.push_back({track, startTick, endTick, separate});
}

// Phrases belong together when they begin close to the first of their group; where they end does not matter.
void PhraseAnalyzer::Analyze() {
    constexpr int kLongBeforeTheSong = -1000;
    std::stable_sort(mRawPhrases.begin(), mRawPhrases.end(),
                     [](const RawPhrase& a, const RawPhrase& b) { return a.mStartTick < b.mStartTick; });
    int groupStart = kLongBeforeTheSong, groupFirst = 0, groupMask = 0;
    const int count = static_cast<int>(mRawPhrases.size());
    for (int i = 0; i < count; ++i) {
        const RawPhrase& phrase = mRawPhrases[i];
        const int track = 1 << phrase.mTrack;
        if (phrase.mSeparate) {
            SetPhraseIDs(i, i + 1, track);
        } else if (std::abs(phrase.mStartTick - groupStart) < mTolerance) {
            groupMask |= track;
        } else {
            if (groupMask != 0) SetPhraseIDs(groupFirst, i, groupMask);
            groupStart = phrase.mStartTick;
            groupFirst = i;
            groupMask = track;
        }
    }
    SetPhraseIDs(groupFirst, count, groupMask);
    mRawPhrases = std::vector<RawPhrase>(mRawPhrases);
}

void PhraseAnalyzer::SetPhraseIDs(int first, int end, int mask) {
    const int id = static_cast<int>(mPhrases.size());
    for (int i = first; i < end; ++i)
        if (mRawPhrases[i].mID == -1) mRawPhrases[i].mID = id;
    mPhrases.push_back(mask);
}
