#pragma once
// The song's entry in the catalogue "songs.dta": what the song list shows, and how its channels belong to the
// parts.

#include "tools/song/Studio.h"

namespace song {

std::string CatalogueEntry(const Score& score, const Arrangement& song, const std::vector<Channel>& channels);

// Refuses, by its line, what the game would leave out: a song without a number, a part or a speed.
void CheckEntry(const Score& score);

// What no list shows has no difficulty to choose.
bool IsLesson(const Score& score);

// A list of songs with these entries, by their songs' names, in the place of those that it had of them or
// else at its end. All else of it stays as somebody has written it, letter by letter.
using Entries = std::vector<std::pair<std::string, std::string>>;
std::string UpdateCatalogue(const std::string& list, Entries entries);

double PreviewStart(const Score& score, const Arrangement& song); // seconds

} // namespace song
