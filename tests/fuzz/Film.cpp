// Films, plain and enciphered, frame by frame.
#include "platform/Film.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/DataFile.h"
#include "render/FilmFile.h"
#include "synth/SongKey.h"
#include "tests/MemoryFile.h"
#include "tests/fuzz/driver/Driver.h"

std::vector<std::string> FuzzSeeds() {
    SetSystemConfig(DataArrayPtr(
        DataReadString("(synth (song_key \"0102030405060708090a0b0c0d0e0f10\"))", ScriptTrust::kDisc)));
    std::string film;
    {
        FilmWriter writer(
            [&](const void* data, int size) { film.append(static_cast<const char*>(data), size); }, 36, 20,
            30, 20);
        for (int i = 0; i < 4; ++i)
            writer.AddFrame(std::vector<GXColor>(36 * 20, {uint8_t(50 * i), 90, 9, 255}).data(), i == 3);
    }
    const auto enciphered = EncipherFilm(std::vector<uint8_t>(film.begin(), film.end()), *SongKey());
    return {film, {enciphered.begin(), enciphered.end()}};
}

void FuzzRead(const std::string& input) {
    const MemoryFile disc(WithOggChecksums(input));
    const auto file = OpenFilm("a.ogv");
    FilmReader film;
    if (!film.Open([&](void* target, int most) { return file->Read(target, most); })) return;
    std::vector<GXColor> pixels(size_t(film.Width()) * film.Height());
    do film.GetPixels(pixels.data());
    while (film.NextFrame());
}
