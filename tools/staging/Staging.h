#pragma once
// Turns what a song's text says about its show into a staging scene, which the disc's tool compiles: an
// animation of the director, and the song's preferences.

#include "tools/song/Arrangement.h"

namespace staging {

// The text of the scene, which includes NAME_lips.dta and uses the director's file, both as seen from where
// it lies. A song may leave out its venue, for the first one that there is, and may bring shots of its own in
// NAME_cams.scene.
std::string WriteStaging(const song::Score& score, const song::Arrangement& arrangement,
                         const std::string& director, bool hasCams);

} // namespace staging
