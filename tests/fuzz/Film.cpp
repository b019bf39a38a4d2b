// Films, frame by frame.
#include "platform/Film.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Streams.h"

#include <algorithm>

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

void FuzzRead(const std::string& input) {
    const auto bytes = StreamOf(WithOggChecksums(input));
    FilmReader film;
    const bool opened = film.Open([&](void* target, int most) {
        const int count = std::min(most, bytes->Size() - bytes->Tell());
        bytes->Read(target, count);
        return count;
    });
    if (!opened) return;
    std::vector<GXColor> pixels(size_t(film.Width()) * film.Height());
    do film.GetPixels(pixels.data());
    while (film.NextFrame());
}
