#include "core/Primes.h"

#include <algorithm>
#include <iterator>

// Each about a fifth above the one before. Slot order is visible to scripts and files: do not change them.
static constexpr int kPrimes[] = {
    29,     37,     41,     47,     53,     67,     79,     97,     107,    131,    157,    181,    223,
    257,    307,    367,    431,    521,    613,    727,    863,    1031,   1217,   1451,   1723,   2053,
    2437,   2897,   3449,   4099,   4871,   5801,   6899,   8209,   9743,   11587,  13781,  16411,  19483,
    23173,  27581,  32771,  38971,  46349,  55109,  65537,  77951,  92681,  110221, 131101, 155887, 185363,
    220447, 262147, 311743, 370759, 440893, 524309, 623521, 741457, 881743,
};

int NextHashPrime(int n) {
    const int* prime = std::lower_bound(std::begin(kPrimes), std::end(kPrimes), n);
    return prime != std::end(kPrimes) ? *prime : n;
}
