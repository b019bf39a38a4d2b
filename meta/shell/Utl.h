#pragma once
// Small things that the menus share: instruments as letters of the icon font, how titles are put in order,
// and a random choice that prefers what has not been played for long.

#include "core/Symbol.h"
#include "game/TrackType.h"
#include "net/SessionMgr.h" // IsLeaderLocal

#include <array>
#include <vector>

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

// ---- Random choices

// Remembers when each name was played last.
class Jukebox {
public:
    explicit Jukebox(int reserve) { mItems.reserve(reserve); }

    // One of the candidates, of which there must be some. It counts as played only when Play says so.
    Symbol Pick(const std::vector<Symbol>& candidates);
    void Play(Symbol name);
    void AddItem(Symbol name, int lastPlayed) { mItems.push_back({name, lastPlayed}); }

private:
    struct Item {
        Symbol mName;
        int mLastPlayed; // a count of plays; -1 for never
    };
    static constexpr int kNever = -1;
    Item& Find(Symbol name);

    std::vector<Item> mItems;
    int mPlays = 0;
};

// Picks one of several pieces, and never one of the last three where there are more than that.
class LoopPicker {
public:
    int Pick(const DataArray& pieces); // an index; the first node is the array's key

private:
    std::array<int, 3> mRecent = {-1, -1, -1};
    int mNext = 0; // to be forgotten
};
