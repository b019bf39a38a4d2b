#pragma once
// The mouth of a singer whose song brings no lip tracks: it follows the words in the song's chart, by their
// letters. V6Director asks for it.

#include "beatmatch/VocalNote.h"
#include "char/CharLipSync.h"

#include <vector>

void SpellLips(const std::vector<VocalNote>& notes, CharLipSync& track);
