#pragma once
// The file of a film, which may be enciphered as the songs' sound is, and with their key. Then it begins with
// a head of 56 bytes: magic and version as little-endian words, the cipher's first counter block, and zeros.

#include "synth/MoggFormat.h"

class File;

// Reads as the plain film. Null when there is no such file, or no key for it.
std::unique_ptr<File> OpenFilm(const char* path);
// For the tools: the whole file for a film.
std::vector<uint8_t> EncipherFilm(std::span<const uint8_t> film, const MoggKey& key);
