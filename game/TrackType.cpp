#include "game/TrackType.h"

#include "core/DataUtl.h"

Symbol TrackTypeToSym(TrackType type) {
    const DataArray* symbols = DataGetMacro("TRACK_SYMBOLS");
    return symbols ? symbols->LiteralSym(type) : Symbol();
}

TrackType SymToTrackType(Symbol symbol) {
    const DataArray* symbols = DataGetMacro("TRACK_SYMBOLS");
    for (int i = 0; symbols && i < symbols->Size() && i < kTrackNone; ++i)
        if (symbols->LiteralSym(i) == symbol) return static_cast<TrackType>(i);
    return kTrackNone;
}
