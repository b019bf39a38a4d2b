#include "core/TempoMap.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

using Point = MultiTempoTempoMap::TempoInfoPoint;

// What a chart without tempo events plays at: 120 beats a minute.
constexpr Point kNoTempo = {0.0f, 0, 500000};

SimpleTempoMap gDefaultTempoMap(1000.0f);

float TimeFrom(const Point& point, float tick) {
    return point.mTime + point.mTempo * ((tick - point.mTick) / kTicksPerBeat) / 1000.0f;
}

// The last point that is not after `value`, or the first one: its tempo holds before it too.
template <class T>
const Point& PointInForce(const std::vector<Point>& points, float value, T Point::*position) {
    if (points.empty()) return kNoTempo;
    auto after =
        std::upper_bound(points.begin(), points.end(), value, [position](float v, const Point& point) {
            return v < static_cast<float>(point.*position);
        });
    return after == points.begin() ? *after : *(after - 1);
}

} // namespace

TempoMap* TheTempoMap = &gDefaultTempoMap;

void SetTheTempoMap(TempoMap* map) { TheTempoMap = map; }
void ResetTheTempoMap() { TheTempoMap = &gDefaultTempoMap; }

int WholeTick(float tick) {
    constexpr int kLast = std::numeric_limits<int>::max();
    constexpr int kFirst = std::numeric_limits<int>::min();
    if (std::isnan(tick)) return 0;
    if (tick >= static_cast<float>(kLast)) return kLast;
    if (tick <= static_cast<float>(kFirst)) return kFirst;
    return static_cast<int>(tick);
}

void MultiTempoTempoMap::AddTempoInfoPoint(int tick, int microsecondsPerQuarter) {
    const Point fromStart = {0.0f, 0, microsecondsPerQuarter};
    const Point& before = mPoints.empty() ? fromStart : PointAtTick(static_cast<float>(tick));
    mPoints.push_back({TimeFrom(before, static_cast<float>(tick)), tick, microsecondsPerQuarter});
}

void MultiTempoTempoMap::WipeTempoInfoPoints(int fromTick) {
    while (!mPoints.empty() && mPoints.back().mTick >= fromTick) mPoints.pop_back();
}

const Point& MultiTempoTempoMap::PointAtTick(float tick) const {
    return PointInForce(mPoints, tick, &Point::mTick);
}
const Point& MultiTempoTempoMap::PointAtTime(float ms) const {
    return PointInForce(mPoints, ms, &Point::mTime);
}

// Tick 0 is time 0, whatever rounding or a late first tempo would make of it.
float MultiTempoTempoMap::TickToTime(float tick) const {
    return tick == 0.0f ? 0.0f : TimeFrom(PointAtTick(tick), tick);
}

float MultiTempoTempoMap::TimeToTick(float ms) const {
    if (ms == 0.0f) return 0.0f;
    const Point& point = PointAtTime(ms);
    return std::fma(static_cast<float>(kTicksPerBeat), 1000.0f * (ms - point.mTime) / point.mTempo,
                    static_cast<float>(point.mTick));
}

int MultiTempoTempoMap::GetTempoMicroseconds(int tick) const {
    return PointAtTick(static_cast<float>(tick)).mTempo;
}

void MultiTempoTempoMap::Finalize() { mPoints.shrink_to_fit(); }
