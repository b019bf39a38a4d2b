#include "synth/SongKey.h"

#include "core/Config.h"
#include "core/DataArray.h"

std::optional<MoggKey> SongKey() {
    const char* digits = "";
    const DataArray* config = SystemConfig("synth");
    if (config) config->FindData("song_key", digits);
    return ParseMoggKey(digits);
}
