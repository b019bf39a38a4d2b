// Writes sound as wave files: 16 bits, interleaved.
#pragma once

#include "tools/song/Signal.h"

#include <string>

namespace song {

void WriteWave(const std::string& fileName, const std::vector<const Buffer*>& channels);
void WriteFile(const std::string& fileName, std::string_view bytes);

} // namespace song
