#pragma once
// An audience: many single voices that shout what suits their mood, over the hum of a full hall.

#include "tools/song/Arrangement.h"
#include "tools/song/Phonemes.h"
#include "tools/song/Signal.h"

#include <string>

namespace song {

// mood runs from 0 (booing) over 0.4 (chatting) to 1 (beside themselves); seed tells crowds apart.
Stereo Cheer(double mood, double seconds, const std::string& seed);

Stereo ClapTogether(int people, const std::string& seed);

// A hall that sings the lead's melody where the song says so, and shouts on the beat where there is none.
Stereo SingAlong(const Arrangement& song, const Pronunciations& words, size_t frames);

} // namespace song
