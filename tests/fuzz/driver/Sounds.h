#pragma once
// What a stream does with its reader.

#include "tests/synth/Sound.h"

inline void ReadAbout(StreamReader& reader) {
    std::vector<std::vector<float>> sound(size_t(reader.Channels()), std::vector<float>(1000));
    std::vector<float*> channels;
    for (auto& channel : sound) channels.push_back(channel.data());
    for (int start : {0, 5000, 0x7FFFFFFF}) {
        reader.Seek(start);
        for (int reads = 0; reads < 20 && !reader.Ended(); reads++) reader.Read(channels, 0, 1000);
    }
}
