#include "platform/SoundFile.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <memory>

namespace {

constexpr size_t kHeaderSize = 44;
constexpr int kPcm = 1;
constexpr int kExtensible = 0xFFFE; // the kind of samples stands further on

using FilePtr = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

uint32_t Load(const uint8_t* p, int bytes) {
    uint32_t value = 0;
    for (int i = 0; i < bytes; i++) value |= uint32_t(p[i]) << (8 * i);
    return value;
}

void Store(uint8_t*& p, uint32_t value, int bytes) {
    for (int i = 0; i < bytes; i++) *p++ = uint8_t(value >> (8 * i));
}

std::vector<uint8_t> ReadWhole(const std::string& path) {
    const FilePtr file(std::fopen(path.c_str(), "rb"), std::fclose);
    std::vector<uint8_t> bytes;
    std::array<uint8_t, 65536> part;
    while (file) {
        const size_t got = std::fread(part.data(), 1, part.size(), file.get());
        if (got == 0) break;
        bytes.insert(bytes.end(), part.begin(), part.begin() + std::ptrdiff_t(got));
    }
    return bytes;
}

} // namespace

SoundFile ReadSoundFile(const std::string& path) {
    const std::vector<uint8_t> bytes = ReadWhole(path);
    if (bytes.size() < 12 || std::memcmp(&bytes[0], "RIFF", 4) != 0 || std::memcmp(&bytes[8], "WAVE", 4) != 0)
        return {};
    SoundFile sound;
    for (size_t at = 12; at + 8 <= bytes.size();) {
        const uint8_t* chunk = &bytes[at];
        const size_t size = std::min<size_t>(Load(chunk + 4, 4), bytes.size() - at - 8);
        if (std::memcmp(chunk, "fmt ", 4) == 0 && size >= 16) {
            const uint32_t format = Load(chunk + 8, 2);
            const uint32_t kind = format == kExtensible && size >= 40 ? Load(chunk + 32, 2) : format;
            if (kind != kPcm || Load(chunk + 22, 2) != 16) return {};
            sound.mChannels = int(Load(chunk + 10, 2));
            sound.mSampleRate = int(Load(chunk + 12, 4));
        } else if (std::memcmp(chunk, "data", 4) == 0) {
            sound.mSamples.resize(size / 2);
            for (size_t i = 0; i < size / 2; i++) sound.mSamples[i] = int16_t(Load(chunk + 8 + 2 * i, 2));
        }
        at += 8 + size + size % 2;
    }
    return sound.mChannels > 0 && sound.mSampleRate > 0 ? sound : SoundFile{};
}

SoundFileWriter::SoundFileWriter(const std::string& path, int channels, int sampleRate)
    : mFile(std::fopen(path.c_str(), "wb")), mChannels(channels), mSampleRate(sampleRate) {
    if (mFile) std::setvbuf(mFile, mBuffer.data(), _IOFBF, mBuffer.size());
    WriteHeader();
}

SoundFileWriter::~SoundFileWriter() {
    WriteHeader();
    if (mFile) std::fclose(mFile);
}

void SoundFileWriter::WriteHeader() {
    if (!mFile) return;
    const uint32_t channels = uint32_t(mChannels), rate = uint32_t(mSampleRate);
    std::array<uint8_t, kHeaderSize> header;
    uint8_t* p = header.data();
    const auto name = [&](const char* text) { p = std::copy_n(text, 4, p); };
    name("RIFF"), Store(p, kHeaderSize - 8 + mBytes, 4), name("WAVE");
    name("fmt "), Store(p, 16, 4), Store(p, kPcm, 2), Store(p, channels, 2), Store(p, rate, 4);
    Store(p, rate * channels * 2, 4), Store(p, channels * 2, 2), Store(p, 16, 2);
    name("data"), Store(p, mBytes, 4);
    std::fseek(mFile, 0, SEEK_SET);
    std::fwrite(header.data(), 1, header.size(), mFile);
}

void SoundFileWriter::Write(std::span<const float> samples) {
    if (!mFile) return;
    std::vector<uint8_t> bytes(samples.size() * 2);
    uint8_t* p = bytes.data();
    for (const float sample : samples) {
        const float scaled = std::clamp(sample, -1.0f, 1.0f) * 32767;
        Store(p, uint32_t(int(scaled + std::copysign(0.5f, scaled))), 2);
    }
    mBytes += uint32_t(std::fwrite(bytes.data(), 1, bytes.size(), mFile));
}
