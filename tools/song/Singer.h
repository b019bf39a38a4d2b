#pragma once
// A singing voice: the flow of air through the vocal cords as a spectrum, shaped by the resonances of a vocal
// tract that moves from sound to sound, with breath and consonants between. The pitch is that of the written
// notes.

#include "tools/song/Arrangement.h"
#include "tools/song/Phonemes.h"
#include "tools/song/Signal.h"

namespace song {

struct SingerSound {
    double tract = 1;      // resonances relative to a man's
    double press = 0.5;    // 0 soft and breathy, 1 pressed and bright
    double vibrato = 0.35; // semitones, each way
    double breath = 0.25;  // how much air is heard
};
const SingerSound& FindSinger(const std::string& name); // "tenor", "baritone", "alto", "soprano"
std::string SingerNames();

// take tells several recordings of the same voice apart; detune is in cents.
Buffer Sing(const Arrangement& song, const Voice& voice, const Pronunciations& words,
            const SingerSound& sound, int take, double detune, size_t frames);

} // namespace song
