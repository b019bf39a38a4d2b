#include "tests/fuzz/driver/Coverage.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

constexpr uintptr_t kSteps = 1 << 18;

static uint8_t sTaken[kSteps]; // how often, by the present input
static uint8_t sKnown[kSteps]; // a bit for each power of two that any input has reached
static thread_local uintptr_t sLastPlace;
static thread_local bool sCounting; // only the thread that reads the input

extern "C" void __sanitizer_cov_trace_pc() {
    if (!sCounting) return;
    const uintptr_t place = uintptr_t(__builtin_return_address(0)) * 0x9E3779B97F4A7C15 >> 40;
    uint8_t& taken = sTaken[(place ^ sLastPlace) % kSteps];
    taken += taken != 255;
    sLastPlace = place >> 1;
}

void CoverageBegin() {
    std::memset(sTaken, 0, sizeof(sTaken));
    sLastPlace = 0;
    sCounting = true;
}

bool CoverageGrew() {
    sCounting = false;
    bool grew = false;
    for (uintptr_t first = 0; first < kSteps; first += sizeof(uint64_t)) {
        uint64_t any;
        std::memcpy(&any, &sTaken[first], sizeof(any));
        for (uintptr_t i = first; any != 0 && i < first + sizeof(any); ++i) {
            const uint8_t often = std::bit_floor(sTaken[i]);
            grew |= (often & ~sKnown[i]) != 0;
            sKnown[i] |= often;
        }
    }
    return grew;
}

int CoverageWays() { return int(kSteps - std::count(sKnown, sKnown + kSteps, 0)); }
