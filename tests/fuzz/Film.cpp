// Films, frame by frame.
#include "platform/Film.h"
#include "tests/fuzz/Driver.h"

#include <algorithm>
#include <cstring>

std::vector<std::string> FuzzSeeds() {
    std::string film;
    {
        FilmWriter writer(
            [&](const void* data, int size) { film.append(static_cast<const char*>(data), size); }, 36, 20,
            30, 20);
        for (int i = 0; i < 4; ++i)
            writer.AddFrame(std::vector<GXColor>(36 * 20, {uint8_t(50 * i), 90, 9, 255}).data(), i == 3);
    }
    return {film};
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    FilmReader film;
    const bool opened = film.Open([&](void* target, int most) {
        const int count = int(std::min<size_t>(most, size));
        std::memcpy(target, data, count);
        data += count;
        size -= count;
        return count;
    });
    if (!opened || int64_t(film.Width()) * film.Height() > 1 << 22) return 0;
    std::vector<GXColor> pixels(size_t(film.Width()) * film.Height());
    do film.GetPixels(pixels.data());
    while (film.NextFrame());
    return 0;
}
