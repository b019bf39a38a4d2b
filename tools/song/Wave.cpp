#include "tools/song/Wave.h"

#include "tools/song/Text.h"

#include <algorithm>
#include <cmath>

namespace song {

namespace {

void AppendLittle(std::string& bytes, uint32_t value, int size) {
    for (int i = 0; i < size; ++i) bytes += char(value >> 8 * i);
}

} // namespace

void WriteWave(const std::string& fileName, const std::vector<const Buffer*>& channels) {
    const uint32_t count = uint32_t(channels.size()), frames = uint32_t(channels.at(0)->size());
    const uint32_t size = frames * count * 2;
    std::string bytes = "RIFF";
    bytes.reserve(size + 64);
    AppendLittle(bytes, size + 36, 4);
    bytes += "WAVEfmt ";
    AppendLittle(bytes, 16, 4);
    AppendLittle(bytes, 1, 2); // whole numbers
    AppendLittle(bytes, count, 2);
    AppendLittle(bytes, uint32_t(kRate), 4);
    AppendLittle(bytes, uint32_t(kRate) * count * 2, 4);
    AppendLittle(bytes, count * 2, 2);
    AppendLittle(bytes, 16, 2);
    bytes += "data";
    AppendLittle(bytes, size, 4);
    for (uint32_t frame = 0; frame < frames; ++frame) {
        for (const Buffer* channel : channels)
            AppendLittle(bytes, uint32_t(std::lround(std::clamp((*channel)[frame], -1.0f, 1.0f) * 32767)), 2);
    }
    WriteFile(fileName, bytes);
}

} // namespace song
