#pragma once
// Picks one item of a list by chance, among those whose conditions hold in the present game:
//
//     (tips
//        (tip_strum (instrument guitar bass) (diff easy))
//        (tip_new (weight 40) (not (song gaslight))))
//
// Whatever was picked is avoided while something else fits. An entry with (song_specific CATEGORY
// current_song) stands for all recordings that the song has in the category; their names are generated, and
// GetSongSpecificEntry reads them again.

#include "core/Str.h"
#include "core/Symbol.h"

#include <optional>

class DataArray;

void ContextCheckerInit(); // the script functions

// The list begins behind its key. Empty when nothing fits.
Symbol RandomContextSensitiveItem(const DataArray* context);
// So many could be picked, if none was used yet.
int GetNumRandomContextSensitiveItemChoices(const DataArray* context);
// By number, whatever its conditions; empty for one that stands for a song's recordings.
Symbol ContextSensitiveItem(const DataArray* context, int index);
void HandleContextUsed(Symbol item); // it was shown without being picked

struct SongSpecificEntry {
    Symbol mSong, mCategory;
    int mIndex;
};
Symbol GenerateSymbolForSongSpecificEntry(Symbol song, Symbol category, int index);
std::optional<SongSpecificEntry> GetSongSpecificEntry(Symbol item); // none for an ordinary item
