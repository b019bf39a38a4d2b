#pragma once
// Measures of a song: ticks to measure, beat and tick within the beat. A beat here is always a quarter note,
// whatever the time signature says; the beats that players feel are in `BeatMap`.

#include "core/Str.h"

#include <vector>

class MeasureMap {
public:
    MeasureMap();

    // False, and nothing changes, when the signature has no length, when its measure is not after the last
    // change, or when it comes second for measure 0. With `force` only the length counts.
    bool AddTimeSignature(int measure, int numerator, int denominator, bool force);

    void TickToMeasureBeatTick(int tick, int& measure, int& beat, int& tickInBeat) const;
    void TickToMeasureBeatTick(int tick, int& measure, int& beat, int& tickInBeat,
                               int& beatsPerMeasure) const;

    static int TicksPerMeasure(int numerator, int denominator);

private:
    struct TimeSigChange {
        int mMeasure; // counted from 0
        int mNumerator;
        int mDenominator;
        int mTick;
    };
    const TimeSigChange& ChangeAt(int tick) const;

    std::vector<TimeSigChange> mChanges;
};

// "measure:beat:tick" as musicians count, from 1; used in every report about a chart.
String TickFormat(int tick, const MeasureMap& measures);
