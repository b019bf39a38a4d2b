#include "core/KeylessHash.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace {

constexpr int kPrimes[] = {
    29,     37,     41,     47,     53,     67,     79,     97,     107,   131,    157,    181,    223,
    257,    307,    367,    431,    521,    613,    727,    863,    1031,  1217,   1451,   1723,   2053,
    2437,   2897,   3449,   4099,   4871,   5801,   6899,   8209,   9743,  11587,  13781,  16411,  19483,
    23173,  27581,  32771,  38971,  46349,  55109,  65537,  77951,  92681, 110221, 131101, 155887, 185363,
    220447, 262147, 311743, 370759, 440893, 524309, 623521, 741457, 881743};

} // namespace

int HashString(const char* text, int size) {
    // The remainder of hash * 127 + byte after every byte equals the remainder of the whole sum, and four
    // bytes fit in 64 bits before a reduction is due.
    const uint64_t slots = static_cast<uint32_t>(size);
    uint64_t hash = 0;
    for (int pending = 0; *text; ++text) {
        hash = hash * 127 + static_cast<unsigned char>(*text);
        if (++pending == 4) {
            hash %= slots;
            pending = 0;
        }
    }
    return static_cast<int>(hash % slots);
}

int NextHashPrime(int n) {
    const int* prime = std::find_if(std::begin(kPrimes), std::end(kPrimes), [n](int p) { return p >= n; });
    return prime == std::end(kPrimes) ? n : *prime;
}
