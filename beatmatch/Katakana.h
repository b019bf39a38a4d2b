#pragma once
// Japanese lyrics are written in charts as Latin syllables behind an at sign and shown in katakana.

#include "core/Str.h"

class DataArray;

// Turns what follows the text's first at sign into UTF-8; the table holds (syllable katakana) entries.
String RomajiToKatakana(const char* text, const DataArray& table);
