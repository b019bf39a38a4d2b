#pragma once
// A tone, and what can be measured of what comes out.
#include "platform/AX.h"

#include <cmath>
#include <numbers>
#include <vector>

constexpr int kRate = kAXSampleRate;

using Samples = std::vector<float>;

inline Samples Tone(double frequency, int count, double level = 0.5) {
    Samples samples;
    for (int i = 0; i < count; i++)
        samples.push_back(float(level * std::sin(2 * std::numbers::pi * frequency * i / kRate)));
    return samples;
}

inline double Level(const Samples& samples) {
    double sum = 0;
    for (float s : samples) sum += double(s) * s;
    return std::sqrt(sum / double(samples.size()));
}

// By the upward zero crossings.
inline double Frequency(const Samples& samples) {
    int first = -1, last = -1, rounds = 0;
    for (int i = 1; i < int(samples.size()); i++) {
        if (samples[i - 1] >= 0 || samples[i] < 0) continue;
        first < 0 ? first = i : rounds++;
        last = i;
    }
    return rounds ? double(rounds) * kRate / (last - first) : 0;
}
