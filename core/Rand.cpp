#include "core/Rand.h"

#include <cmath>

constinit Rand gRand(666);

int Rand::Int() {
    const unsigned value = mWords[mFirst] ^= mWords[mSecond];
    if (++mFirst == kPeriod) mFirst = 0;
    if (++mSecond == kPeriod) mSecond = 0;
    return static_cast<int>(value);
}

int Rand::Int(int lo, int hi) {
    const long long range = static_cast<long long>(hi) - lo;
    return range != 0 ? static_cast<int>(lo + Int() % range) : lo;
}

float Rand::Float(float lo, float hi) { return lo + (hi - lo) * ((Int() & 0xFFFF) / 65536.0f); }

// The polar method: a point drawn evenly from the unit disc gives two independent values, so every other
// call has one in store.
float Rand::Gaussian() {
    if (mHasSpareGaussian) {
        mHasSpareGaussian = false;
        return mSpareGaussian;
    }
    float u, v, square;
    do {
        u = Float(-1, 1);
        v = Float(-1, 1);
        square = u * u + v * v;
    } while (square >= 1 || square == 0);
    const float factor = std::sqrt(-2 * std::log(square) / square);
    mSpareGaussian = u * factor;
    mHasSpareGaussian = true;
    return v * factor;
}

void SeedRand(int seed) { gRand.Seed(seed); }
int RandomInt() { return gRand.Int(); }
int RandomInt(int lo, int hi) { return gRand.Int(lo, hi); }
float RandomFloat() { return gRand.Float(0, 1); }
float RandomFloat(float lo, float hi) { return gRand.Float(lo, hi); }
