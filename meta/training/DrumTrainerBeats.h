#pragma once
// The beats of the drum trainer: stretches of its chart, which also says what each is called, how fast it
// goes and what its drums are. The patterns are the chart's second track.

#include "core/Symbol.h"

#include <array>
#include <vector>

class DataEventList;

constexpr int kNumDrumSlots = 8;

struct BeatData {
    // Calls Finalize once the whole beat has been read.
    void Finalize();

    int Length() const { return mEndTick - mStartTick; } // ticks
    bool HasFill() const { return mFillStart > 0; }
    bool HasTwoTabColumns() const;

    Symbol mName = "XXX";
    int mStartTick = -1, mEndTick = -1; // of the chart
    float mTrackSpeed = 52;             // more than what the tempo gives
    int mFillStart = -1, mFillEnd = -1; // of the chart, and from Finalize on of the beat
    int mNoteCount = -1, mFillNoteCount = -1;
    bool mDiscoBeat = false; // the cymbal's pad is the first
    bool mTomBeat = false;   // toms take the place of cymbals
    int mDefaultBPM = 120;
    int mNumerator = 4, mDenominator = 4;
    std::array<Symbol, kNumDrumSlots> mSamples, mFillSamples;
};

// Those that make sense; the others are named in a notice.
std::vector<BeatData> InitBeatData(const DataEventList& events);

// Fills in their note counts.
void GetNoteCount(std::vector<BeatData>& beats);

constexpr int kPlayedTrack = 0, kAuthoredTrack = 1;
