#pragma once
// The parts of a song that a user can play, and how hard. Scripts know the parts by the symbols of the macro
// TRACK_SYMBOLS, in this order.

#include "core/Symbol.h"

enum TrackType { kTrackDrum = 0, kTrackBass = 1, kTrackGuitar = 2, kTrackVocals = 3, kTrackNone = 4 };
constexpr int kNumPlayedTracks = 4;

enum Difficulty { kDifficultyEasy, kDifficultyMedium, kDifficultyHard, kDifficultyExpert, kNumDifficulties };

Symbol TrackTypeToSym(TrackType type);
TrackType SymToTrackType(Symbol symbol); // kTrackNone for a symbol that names none
