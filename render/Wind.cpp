#include "render/Wind.h"

#include "core/Rand.h"
#include "core/Record.h"

#include <cmath>

namespace {

// One period of noise. Each axis reads it at a speed and from a place of its own.
constexpr int kSamples = 1024;
float sWindField[kSamples];
constexpr Vector3 kAxisRates(1, 0.773437f, 1.38484f);
constexpr Vector3 kAxisOffsets(0, 0.3384f, 0.66844f);

// Midpoint displacement between two samples, of which the second is not written.
void SetWind(Rand& rand, int lo, int hi, float valueLo, float valueHi, float deviation) {
    sWindField[lo] = valueLo;
    if (hi - lo < 2) return;
    const int middle = (lo + hi) / 2;
    const float value = (valueLo + valueHi) / 2 + deviation * rand.Gaussian();
    deviation /= std::sqrt(2.0f);
    SetWind(rand, lo, middle, valueLo, value, deviation);
    SetWind(rand, middle, hi, value, valueHi, deviation);
}

float GetWind(float phase) {
    if (!std::isfinite(phase)) return 0;
    const float x = (phase - std::floor(phase)) * kSamples;
    const int i = static_cast<int>(x); // as much as kSamples, when the phase lies just below a whole one
    const float a = sWindField[i % kSamples], b = sWindField[(i + 1) % kSamples];
    return a + (x - i) * (b - a);
}

} // namespace

const Messages<RndWind> RndWind::kMessages = {};

const Properties<RndWind> RndWind::kProperties = {
    {"prevailing", &RndWind::mPrevailing},
    {"random", &RndWind::mRandom},
    {"time_loop", &RndWind::mTimeLoop, &RndWind::SyncLoops},
    {"space_loop", &RndWind::mSpaceLoop, &RndWind::SyncLoops},
};

void RndWind::Init() {
    Yrn::Object::Register<RndWind>();
    Rand rand(0x7FEF8A);
    SetWind(rand, 0, kSamples, 0, 0, 0.5f);
}

void RndWind::GetWind(const Vector3& position, float time, Vector3& wind) const {
    const auto gust = [&](float Vector3::*axis) {
        return mPrevailing.*axis +
               mRandom.*axis *
                   ::GetWind(time * mTimeRate.*axis + position.*axis * mSpaceRate.*axis + kAxisOffsets.*axis);
    };
    wind = {gust(&Vector3::x), gust(&Vector3::y), gust(&Vector3::z)};
}

void RndWind::Zero() {
    mPrevailing.Zero();
    mRandom.Zero();
}

void RndWind::SyncLoops() {
    mTimeRate = kAxisRates * (mTimeLoop != 0 ? 1 / mTimeLoop : 0);
    mSpaceRate = kAxisRates * (mSpaceLoop != 0 ? 1 / mSpaceLoop : 0);
}

void RndWind::SyncRecord(Record& record) {
    int revision = 1; // there has only been one
    record(revision);
    Yrn::Object::SyncRecord(record);
    SyncFields(record, revision);
}

void RndWind::SyncFields(Record& record, int) {
    record(mPrevailing, mRandom, mTimeLoop, mSpaceLoop);
    SyncLoops();
}
