// Films read the same whether they are enciphered or not.
#include "render/FilmFile.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/DataFile.h"
#include "synth/SongKey.h"
#include "tests/MemoryFile.h"

#include <gtest/gtest.h>

namespace {

std::string ReadFrom(File& file, int place) {
    std::string bytes(1000, 0);
    file.Seek(place, File::kSeekBegin);
    bytes.resize(file.Read(bytes.data(), int(bytes.size())));
    return bytes;
}

TEST(FilmFile, IsDecipheredWithTheDiscsKey) {
    const DataArrayPtr config(
        DataReadString("(synth (song_key \"0102030405060708090a0b0c0d0e0f10\"))", ScriptTrust::kDisc));
    SetSystemConfig(config);
    const std::string film = "OggS, and more bytes than the head of an enciphered film has, by some blocks";
    const auto bytes = EncipherFilm(std::vector<uint8_t>(film.begin(), film.end()), *SongKey());
    const std::string enciphered(bytes.begin(), bytes.end());
    EXPECT_EQ(enciphered.size(), 56 + film.size());
    EXPECT_EQ(enciphered.find("OggS"), std::string::npos);

    for (const std::string& stored : {film, enciphered}) {
        const MemoryFile disc(stored);
        const auto file = OpenFilm("a.ogv");
        EXPECT_EQ(file->Tell(), 0);
        EXPECT_EQ(file->Size(), int(film.size()));
        for (int place : {37, 0}) EXPECT_EQ(ReadFrom(*file, place), film.substr(place));
    }
    SetSystemConfig(nullptr);
    const MemoryFile disc(enciphered);
    EXPECT_FALSE(OpenFilm("a.ogv")) << "there is no key";
}

} // namespace
