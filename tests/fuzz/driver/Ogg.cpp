#include "tests/fuzz/driver/Driver.h"

#include <ogg/ogg.h>

#include <numeric>

std::string WithOggChecksums(std::string bytes) {
    constexpr size_t kFixedHead = 27; // its last byte counts the segments, whose lengths follow
    for (size_t at = bytes.find("OggS"); at != std::string::npos; at = bytes.find("OggS", at + 1)) {
        auto* const head = reinterpret_cast<unsigned char*>(&bytes[at]);
        const long left = long(bytes.size() - at);
        if (left < long(kFixedHead)) break;
        const long headSize = kFixedHead + head[kFixedHead - 1];
        if (left < headSize) continue;
        ogg_page page = {head, headSize, head + headSize,
                         std::accumulate(head + kFixedHead, head + headSize, 0)};
        if (left >= headSize + page.body_len) ogg_page_checksum_set(&page);
    }
    return bytes;
}
