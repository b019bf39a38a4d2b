#pragma once

// Decodes a sound file for a stream: synth/VorbisReader.h and synth/WavReader.h. A reader never waits for the
// disc once it is made; it gives what it has.

#include <span>

class StreamReader {
public:
    virtual ~StreamReader() = default;

    // Known from the beginning; no channels mean that the file is no such sound.
    virtual int Channels() const = 0;
    virtual int SampleRate() const = 0;

    // Copies up to `count` samples to every channel, from place `offset` on, and returns how many there were.
    virtual int Read(std::span<float* const> channels, int offset, int count) = 0;
    virtual void Seek(int sample) = 0;

    virtual bool Ended() const = 0; // every sample was read
    virtual bool Failed() const = 0;
    virtual int FilePos() const = 0; // bytes taken from the file
};
