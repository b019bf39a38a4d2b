#pragma once

// Turns the bytes of an Ogg file into samples, one vector of floats a channel. Other streams in the file,
// such as a film's pictures, are passed over. Readers feed it: synth/VorbisReader.h.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

class VorbisDecoder {
public:
    VorbisDecoder();
    ~VorbisDecoder();
    VorbisDecoder(const VorbisDecoder&) = delete;
    VorbisDecoder& operator=(const VorbisDecoder&) = delete;

    // Feeding: fill the buffer, then tell how much of it was used.
    std::span<uint8_t> Buffer(size_t size);
    void Feed(size_t size);

    // Takes in what was fed, as far as the head of the sound.
    bool ReadHeaders();
    int Channels() const;
    int SampleRate() const;

    // Copies up to `count` samples to every channel, from place `offset` on. Fewer mean that it needs more
    // bytes, or has ended or failed.
    int Read(std::span<float* const> channels, int offset, int count);
    int Skip(int count);

    bool Ended() const { return mEnded; }
    bool Failed() const { return mFailed; }

    // The next bytes come from another place in the file.
    void Restart();

private:
    struct State;

    bool NextPacket();
    bool StartStream();
    int Decode(float**& samples, int count);

    std::unique_ptr<State> mState;
    int mHeaders = 0; // read so far, of three
    bool mEnded = false;
    bool mFailed = false;
};
