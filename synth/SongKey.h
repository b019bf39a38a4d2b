#pragma once
// What the disc's songs and films are enciphered with, as its configuration says; none when it names no key.

#include "synth/MoggFormat.h"

std::optional<MoggKey> SongKey();
