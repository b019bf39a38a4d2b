#pragma once

// Sounds made and measured by the tests.

#include "platform/Clock.h"
#include "platform/OS.h"
#include "synth/MoggWriter.h"
#include "system/MemFile.h"
#include "tests/Samples.h"

#include <memory>

constexpr MoggKey kKey = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};

using Channels = std::vector<Samples>;

// Every channel sweeps upwards at its own pace, so that no stretch sounds like another.
inline Channels Sweeps(int channels, int length) {
    Channels sound(channels, Samples(length));
    for (int c = 0; c < channels; c++)
        for (int i = 0; i < length; i++) {
            const double t = double(i) / kRate;
            sound[c][i] = float(0.4 * std::sin(2 * std::numbers::pi * (200 * (c + 1) + 150 * t) * t));
        }
    return sound;
}

inline double Decibels(double ratio) { return 20 * std::log10(ratio); }

// Signal to noise, in dB, of `heard` against `original` from a sample on.
inline double Fidelity(const Samples& original, size_t from, const Samples& heard) {
    double signal = 0, noise = 1e-12;
    for (size_t i = 0; i < heard.size(); i++) {
        const double sample = from + i < original.size() ? original[from + i] : 0;
        signal += sample * sample;
        noise += std::pow(sample - heard[i], 2);
    }
    return 10 * std::log10(signal / noise);
}

inline std::unique_ptr<File> InMemory(const std::vector<uint8_t>& bytes) {
    return std::make_unique<MemFile>(std::make_shared<const std::vector<char>>(bytes.begin(), bytes.end()));
}

// What the speakers play in the next frames of stepped time, with the synth looked after in each.
struct Heard {
    Samples left, right;
};

template <class Poll> Heard Listen(int frames, Poll&& poll) {
    Heard heard;
    for (int frame = 0; frame < frames; frame++) {
        poll();
        Samples pairs(2 * 800);
        const int64_t before = OSGetTime();
        ClockNextFrame();
        AXMix(pairs.data(), 800, before);
        for (size_t i = 0; i < pairs.size(); i += 2) {
            heard.left.push_back(pairs[i]);
            heard.right.push_back(pairs[i + 1]);
        }
    }
    return heard;
}

inline Samples Part(const Samples& samples, size_t from, size_t count) {
    return {samples.begin() + long(from), samples.begin() + long(from + count)};
}
