#pragma once
// The keyboards and bowed strings of the backing: piano, electric piano, organ, clavinet, strings, brass.

#include "tools/song/Arrangement.h"
#include "tools/song/Signal.h"

namespace song {

// Presets: "piano", "epiano", "organ", "clav", "strings", "brass".
std::string KeyPresetNames();
Stereo PlayKeys(const Arrangement& song, const std::vector<Note>& notes, const std::string& preset,
                size_t frames);

} // namespace song
