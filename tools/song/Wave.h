#pragma once
// Writes sound as wave files: 16 bits, interleaved.

#include "tools/song/Signal.h"

#include <string>

namespace song {

void WriteWave(const std::string& fileName, const std::vector<const Buffer*>& channels);

} // namespace song
