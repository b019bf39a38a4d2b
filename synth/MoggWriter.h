#pragma once

// Makes song audio files: any number of channels of float samples become one ".mogg" with its seek map,
// enciphered when a key is given. Used by the tools that build the disc; the same samples always give the
// same bytes. Needs libvorbis and LibTomCrypt and nothing of the engine.

#include "synth/MoggFormat.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

class MoggWriter {
public:
    struct Options {
        float quality = 0.4f; // Vorbis quality, -0.1 to 1
        int granularityMs = 500;
        std::optional<MoggKey> key;
    };

    // Throws std::invalid_argument when Vorbis cannot hold such a sound (1 to 255 channels).
    MoggWriter(int channels, int sampleRate, const Options& options);
    MoggWriter(int channels, int sampleRate) : MoggWriter(channels, sampleRate, Options{}) {}
    ~MoggWriter();

    // Adds `count` samples to every channel; `channels` holds one pointer a channel, samples from -1 to 1.
    void Write(std::span<const float* const> channels, int count);

    // Ends the sound and gives the whole file. Call it once.
    std::vector<uint8_t> Finish();

private:
    struct Encoder;

    void TakePackets();
    void TakePages(bool all);

    std::unique_ptr<Encoder> mEncoder;
    Options mOptions;
    int mSampleRate;
    std::vector<uint8_t> mData; // the Ogg stream so far
    MoggHeader mHeader;
};

// The whole sound at once: one vector a channel, all of one length.
std::vector<uint8_t> MakeMogg(const std::vector<std::vector<float>>& channels, int sampleRate,
                              const MoggWriter::Options& options = {});
