#pragma once
// Something to hear for a scripted microphone.

#include "platform/SoundFile.h"

#include <cmath>
#include <string>
#include <vector>

// A note that is held, with the overtones of a voice. With a `breath`, it is silent in each second half of so
// many seconds.
inline void WriteHum(const std::string& path, int pitch, int seconds, int breath = 0) {
    constexpr int kRate = 16000;
    const float hertz = 440 * std::exp2((pitch - 69) / 12.0f);
    std::vector<float> samples(static_cast<size_t>(seconds) * kRate);
    for (size_t i = 0; i < samples.size(); ++i)
        if (!breath || 2 * (i / kRate % breath) < size_t(breath))
            samples[i] = 0.4f * static_cast<float>(std::fmod(double(i) * hertz / kRate, 1.0) - 0.5);
    SoundFileWriter(path, 1, kRate).Write(samples);
}
