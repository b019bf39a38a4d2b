// Wave files: as a stream plays them, and as a recording of a singer is read.
#include "synth/WavReader.h"
#include "system/WaveFile.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Sounds.h"
#include "tests/fuzz/driver/Streams.h"

static std::string Seed(uint16_t channels, const char* extraChunk) {
    MemStream file(kLittleEndian);
    file.Write("RIFF\0\0\0\0WAVEfmt ", 16);
    file << 16 << uint16_t(1) << channels << 48000 << 96000 * channels << uint16_t(2 * channels)
         << uint16_t(16);
    if (extraChunk) {
        file.Write(extraChunk, 4);
        file << 4 << 0;
    }
    file.Write("data", 4);
    file << 120;
    return BytesOf(file) + std::string(120, 'a');
}

std::vector<std::string> FuzzSeeds() { return {Seed(1, nullptr), Seed(2, "LIST")}; }

void FuzzRead(const std::string& input) {
    WavReader reader(InMemory({input.begin(), input.end()}));
    ReadAbout(reader);

    const auto stream = StreamOf(input, kLittleEndian);
    WaveFile file(*stream);
    if (!file.Fail()) WaveFileData(file).ReadChannel(file.Channels() - 1);
}
