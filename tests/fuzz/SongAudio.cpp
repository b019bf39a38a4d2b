// Song audio, the sound of films and wave files, as streams read them.
#include "synth/VorbisReader.h"
#include "synth/WavReader.h"
#include "tests/fuzz/Driver.h"
#include "tests/synth/Sound.h"

static std::string Text(const std::vector<uint8_t>& bytes) { return {bytes.begin(), bytes.end()}; }

// 16-bit samples of one channel, a tenth of a second.
static std::string Wave() {
    std::string file("RIFF\0\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x80\xBB\0\0\0\x77\1\0\2\0\x10\0data\x80\x25\0\0",
                     44);
    return file + std::string(9600, 'a');
}

std::vector<std::string> FuzzSeeds() {
    MoggWriter::Options options;
    options.granularityMs = 20;
    const std::vector<uint8_t> plain = MakeMogg(Sweeps(2, 9600), kRate, options);
    options.key = kKey;
    MoggHeader head;
    head.Read(plain, plain.size());
    return {Text(plain), Text(MakeMogg(Sweeps(3, 9600), kRate, options)), Text(plain).substr(head.dataOffset),
            Wave()};
}

static void ReadAbout(StreamReader& reader) {
    std::vector<std::vector<float>> sound(size_t(reader.Channels()), std::vector<float>(1000));
    std::vector<float*> channels;
    for (auto& channel : sound) channels.push_back(channel.data());
    for (int start : {0, 5000, 0x7FFFFFFF}) {
        reader.Seek(start);
        for (int reads = 0; reads < 20 && !reader.Ended(); reads++) reader.Read(channels, 0, 1000);
    }
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::vector<uint8_t> bytes(data, data + size);
    ReadAbout(*VorbisReader::OpenMogg(InMemory(bytes), kKey));
    ReadAbout(*VorbisReader::OpenOgg(InMemory(bytes)));
    WavReader wave(InMemory(bytes));
    ReadAbout(wave);
    return 0;
}
