#include "beatmatch/MeasureMap.h"

#include "core/TempoMap.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <limits>

namespace {
constexpr int kTicksPerWholeNote = 4 * kTicksPerBeat;
}

MeasureMap::MeasureMap() : mChanges{{0, 4, 4, 0}} {}

int MeasureMap::TicksPerMeasure(int numerator, int denominator) {
    return denominator > 0 ? numerator * kTicksPerWholeNote / denominator : 0;
}

bool MeasureMap::AddTimeSignature(int measure, int numerator, int denominator, bool force) {
    if (TicksPerMeasure(numerator, denominator) <= 0) return false;
    if (measure == 0) {
        if (mChanges.size() > 1 && !force) return false;
        mChanges.back() = {0, numerator, denominator, 0};
        return true;
    }
    const TimeSigChange& last = mChanges.back();
    const int measures = measure - last.mMeasure;
    if (measures <= 0 && !force) return false;
    const int64_t tick =
        last.mTick + int64_t(measures) * last.mNumerator * kTicksPerWholeNote / last.mDenominator;
    if (tick > std::numeric_limits<int>::max()) return false;
    mChanges.push_back({measure, numerator, denominator, static_cast<int>(tick)});
    return true;
}

const MeasureMap::TimeSigChange& MeasureMap::ChangeAt(int tick) const {
    const auto after = std::upper_bound(mChanges.begin(), mChanges.end(), tick,
                                        [](int t, const TimeSigChange& change) { return t < change.mTick; });
    return after == mChanges.begin() ? *after : *(after - 1);
}

void MeasureMap::TickToMeasureBeatTick(int tick, int& measure, int& beat, int& tickInBeat,
                                       int& beatsPerMeasure) const {
    const TimeSigChange& change = ChangeAt(tick);
    const int ticksPerMeasure = TicksPerMeasure(change.mNumerator, change.mDenominator);
    const int ticksIn = tick - change.mTick;
    measure = change.mMeasure + ticksIn / ticksPerMeasure;
    beat = ticksIn % ticksPerMeasure / kTicksPerBeat;
    tickInBeat = ticksIn % ticksPerMeasure % kTicksPerBeat;
    beatsPerMeasure = ticksPerMeasure / kTicksPerBeat;
}

void MeasureMap::TickToMeasureBeatTick(int tick, int& measure, int& beat, int& tickInBeat) const {
    int beatsPerMeasure;
    TickToMeasureBeatTick(tick, measure, beat, tickInBeat, beatsPerMeasure);
}

String TickFormat(int tick, const MeasureMap& measures) {
    if (tick < 0) return "negative tick";
    int measure, beat, tickInBeat;
    measures.TickToMeasureBeatTick(tick, measure, beat, tickInBeat);
    char text[48];
    snprintf(text, sizeof text, "%d:%d:%03d", measure + 1, beat + 1, tickInBeat);
    return text;
}
