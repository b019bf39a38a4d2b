#pragma once

// Wave files of 16-bit samples on the host: what the speakers get, and what a scripted microphone hears.

#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <vector>

struct SoundFile {
    int mSampleRate = 0;
    int mChannels = 0;
    std::vector<int16_t> mSamples; // interleaved
};

// An empty sound when the file cannot be read or is of another kind.
SoundFile ReadSoundFile(const std::string& path);

// Writes a file as the sound is made; the destructor completes it.
class SoundFileWriter {
public:
    SoundFileWriter(const std::string& path, int channels, int sampleRate);
    ~SoundFileWriter();
    SoundFileWriter(const SoundFileWriter&) = delete;
    SoundFileWriter& operator=(const SoundFileWriter&) = delete;

    bool IsOpen() const { return mFile != nullptr; }
    void Write(std::span<const float> samples);

private:
    void WriteHeader();

    std::vector<char> mBuffer = std::vector<char>(1 << 18); // the file's, for a second and more
    std::FILE* mFile;
    int mChannels;
    int mSampleRate;
    uint32_t mBytes = 0;
};
