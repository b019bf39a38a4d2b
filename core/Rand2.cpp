#include "core/Rand2.h"

#include <climits>

// The generator lives on 1 to 2^31 - 2: every other seed is moved there, or it would never leave 0.
Rand2::Rand2(int seed) : mSeed(seed == INT_MIN ? 1 : seed < 0 ? -seed : seed) {
    if (mSeed == 0 || mSeed == INT_MAX) mSeed = 1;
}

// seed * 16807 mod 2^31 - 1 by Schrage's method: with m = a * q + r and r < q, no product exceeds 31 bits.
int Rand2::Int() {
    constexpr int a = 16807, m = INT_MAX, q = m / a, r = m % a;
    const int high = mSeed / q;
    const int low = mSeed - high * q;
    const int next = a * low - r * high;
    mSeed = next > 0 ? next : next + m;
    return mSeed;
}
