#include "core/KeylessHash.h"

#include <cstdint>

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
