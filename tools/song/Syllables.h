#pragma once
// What a voice sings, syllable by syllable: the vowel, which lasts as long as its notes, and the consonants
// around it. The singer and the lips of the figures both go by it.

#include "tools/song/Arrangement.h"
#include "tools/song/Phonemes.h"

namespace song {

struct Syllable {
    double start, end; // of its notes, in seconds
    bool spoken;
    std::vector<std::string> before, after; // consonants, by the names of their phonemes
    std::string vowel;
};

std::vector<Syllable> Pronounce(const Clock& clock, const Voice& voice, const Pronunciations& words);

// Refuses a song whose words are not all listed, and names them.
void CheckWords(const Score& score, const Arrangement& song, const Pronunciations& words);

} // namespace song
