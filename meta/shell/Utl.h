#pragma once
// Small things that the menus share: instruments as letters of the icon font, how titles are put in order,
// and which piece of music comes next.

#include "core/Symbol.h"
#include "game/TrackType.h"
#include "net/SessionMgr.h" // IsLeaderLocal

#include <array>

class DataArray;

void UtlInit(); // the script functions

// ---- Letters of the icon font, from the block "instrument_icons". Each sign has variants. An empty text
// where there is none.

const char* GetFontCharFromTrackType(TrackType type, int variant = 0);
const char* GetFontCharFromInstrument(Symbol instrument, int variant = 0);
const char* GetFontCharFromControllerType(ControllerType type, int variant = 0);
const char* GetFontCharForHarmonyMics(int count, int variant = 0);

// ---- The order of titles

// Where the comparison starts: behind a leading "The " if articles are skipped, and behind a parenthesis.
const char* AlphaKeySkip(const char* text, bool skipArticle);
int AlphaKeyStrCmp(const char* a, const char* b, bool skipArticle); // regardless of case
Symbol FirstSortChar(const char* text, bool skipArticle);           // an upper-case letter, or "123"

// ---- Pieces of music

// Picks one of several pieces, and never one of the last three where there are more than that.
class LoopPicker {
public:
    int Pick(const DataArray& pieces); // an index; the first node is the array's key

private:
    std::array<int, 3> mRecent = {-1, -1, -1};
    int mNext = 0; // to be forgotten
};
