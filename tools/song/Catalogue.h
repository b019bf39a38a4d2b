// The song's entry in the catalogue "songs.dta": what the song list shows, and how its channels belong to the
// parts.
#pragma once

#include "tools/song/Studio.h"

namespace song {

std::string CatalogueEntry(const Score& score, const Arrangement& song, const std::vector<Channel>& channels);

double PreviewStart(const Score& score, const Arrangement& song); // seconds

} // namespace song
