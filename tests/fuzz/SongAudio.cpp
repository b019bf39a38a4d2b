// Song audio and the sound of films, as streams read them.
#include "synth/VorbisReader.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Sounds.h"

static std::string Text(const std::vector<uint8_t>& bytes) { return {bytes.begin(), bytes.end()}; }

std::vector<std::string> FuzzSeeds() {
    MoggWriter::Options options;
    options.granularityMs = 20;
    const std::vector<uint8_t> plain = MakeMogg(Sweeps(2, 9600), kRate, options);
    options.key = kKey;
    MoggHeader head;
    head.Read(plain, plain.size());
    return {Text(plain), Text(MakeMogg(Sweeps(3, 9600), kRate, options)),
            Text(plain).substr(head.dataOffset)};
}

void FuzzRead(const std::string& input) {
    const std::string mended = WithOggChecksums(input);
    const std::vector<uint8_t> bytes(mended.begin(), mended.end());
    ReadAbout(*VorbisReader::OpenMogg(InMemory(bytes), kKey));
    ReadAbout(*VorbisReader::OpenOgg(InMemory(bytes)));
}
