#pragma once
// Records a song: every part is played, brought to its place in the mix, and put on the channels that the
// game mutes, bends and fades by itself. All channels together are the finished mix.

#include "tools/song/Arrangement.h"
#include "tools/song/Phonemes.h"
#include "tools/song/Signal.h"

namespace song {

constexpr const char* kAudience = "audience"; // sings along only while the band is at its best

struct Channel {
    std::string name;       // "kick", "guitar left" ...
    std::string instrument; // drum, bass, guitar, vocals, the audience; empty for the backing
    float pan;              // -1 left to 1 right
    Buffer sound;
};

struct Recording {
    std::vector<Channel> channels;

    Stereo Mix() const; // without the audience
};

// Refuses, by its line, a sound that no instrument has.
void CheckSounds(const Score& score);

Recording Record(const Score& score, const Arrangement& song, const Pronunciations& words, int threads);

// Loudness over the parts that sound, in decibels below full scale, weighted as the ear does.
double Loudness(const Stereo& sound);
double LoudestMoment(Stereo sound); // of 0.4 seconds

// A piece of so many seconds whose end runs on into its beginning.
Stereo Loop(const Recording& recording, double seconds);

// Fifteen seconds for the song list, faded in and out.
Stereo Preview(const Recording& recording, double start);

} // namespace song
