#include "game/TrackType.h"

#include "core/DataUtl.h"

// The macros are looked up each time: scripts may define them again.
static Symbol EntryOf(const char* macro, int i) {
    const DataArray* symbols = DataGetMacro(macro);
    return symbols && i >= 0 && i < symbols->Size() ? symbols->LiteralSym(i) : Symbol();
}

static int IndexIn(const char* macro, Symbol symbol, int none) {
    const DataArray* symbols = DataGetMacro(macro);
    for (int i = 0; symbols && i < symbols->Size() && i < none; ++i)
        if (symbols->LiteralSym(i) == symbol) return i;
    return none;
}

Symbol TrackTypeToSym(TrackType type) { return EntryOf("TRACK_SYMBOLS", type); }
TrackType SymToTrackType(Symbol symbol) {
    return static_cast<TrackType>(IndexIn("TRACK_SYMBOLS", symbol, kTrackNone));
}

Symbol ControllerTypeToSym(ControllerType type) { return EntryOf("CHAR_INSTRUMENT_SYMBOLS", type); }
ControllerType SymToControllerType(Symbol symbol) {
    return static_cast<ControllerType>(IndexIn("CHAR_INSTRUMENT_SYMBOLS", symbol, kControllerNone));
}

Symbol ScoreTypeToSym(ScoreType type) { return EntryOf("SCORE_TYPE_SYMBOLS", type); }

Symbol DifficultyToSym(Difficulty difficulty) { return EntryOf("DIFF_SYMBOLS", difficulty); }
Difficulty SymToDifficulty(Symbol symbol) {
    return static_cast<Difficulty>(IndexIn("DIFF_SYMBOLS", symbol, kNumDifficulties));
}

ControllerType TrackTypeToControllerType(TrackType type) {
    switch (type) {
    case kTrackDrum:
        return kControllerDrum;
    case kTrackBass:
    case kTrackGuitar:
        return kControllerGuitar;
    case kTrackVocals:
        return kControllerMic;
    default:
        return kControllerNone;
    }
}

TrackType ControllerTypeToTrackType(ControllerType type) {
    switch (type) {
    case kControllerDrum:
        return kTrackDrum;
    case kControllerGuitar:
        return kTrackGuitar;
    case kControllerMic:
        return kTrackVocals;
    default:
        return kTrackNone;
    }
}

ScoreType TrackTypeToScoreType(TrackType type) {
    if (type >= kTrackDrum && type < kTrackNone) return static_cast<ScoreType>(type);
    return type == kTrackNone ? kScoreRovu : kNumScoreTypes;
}

TrackType ScoreTypeToTrackType(ScoreType type) {
    if (type == kScoreHarmony) return kTrackVocals;
    return type >= kScoreDrum && type <= kScoreVocals ? static_cast<TrackType>(type) : kTrackNone;
}

TrackInstrument GetTrackInstrument(Symbol track) {
    switch (SymToTrackType(track)) {
    case kTrackDrum:
        return kInstrumentDrum;
    case kTrackBass:
        return kInstrumentBass;
    case kTrackVocals:
        return kInstrumentVocals;
    default:
        return kInstrumentGuitar;
    }
}
