#pragma once
// What a user can play: the parts of a song, the controllers for them, the kinds of scores that they earn,
// and how hard. Scripts know each by a symbol, from the macros TRACK_SYMBOLS, CHAR_INSTRUMENT_SYMBOLS,
// SCORE_TYPE_SYMBOLS and DIFF_SYMBOLS, which list them in the order of these numbers.

#include "core/Symbol.h"

enum TrackType { kTrackDrum = 0, kTrackBass = 1, kTrackGuitar = 2, kTrackVocals = 3, kTrackNone = 4 };
constexpr int kNumPlayedTracks = 4;

enum ControllerType { kControllerDrum, kControllerGuitar, kControllerMic, kControllerNone };

enum ScoreType {
    kScoreDrum,
    kScoreBass,
    kScoreGuitar,
    kScoreVocals,
    kScoreHarmony,
    kScoreRovu, // the whole band's
    kNumScoreTypes
};

enum Difficulty { kDifficultyEasy, kDifficultyMedium, kDifficultyHard, kDifficultyExpert, kNumDifficulties };

// The instruments as the HUD orders them.
enum TrackInstrument { kInstrumentGuitar, kInstrumentDrum, kInstrumentBass, kInstrumentVocals };

// Symbols. One that names nothing gives the type that stands for nothing.
Symbol TrackTypeToSym(TrackType type);
TrackType SymToTrackType(Symbol symbol);
Symbol ControllerTypeToSym(ControllerType type);
ControllerType SymToControllerType(Symbol symbol);
Symbol ScoreTypeToSym(ScoreType type);
Symbol DifficultyToSym(Difficulty difficulty); // also the text's key in the locale
Difficulty SymToDifficulty(Symbol symbol);

// From one to another. A guitar plays guitar unless its user chooses the bass.
ControllerType TrackTypeToControllerType(TrackType type);
TrackType ControllerTypeToTrackType(ControllerType type);
ScoreType TrackTypeToScoreType(TrackType type);
TrackType ScoreTypeToTrackType(ScoreType type);
TrackInstrument GetTrackInstrument(Symbol track); // a guitar for whatever else
