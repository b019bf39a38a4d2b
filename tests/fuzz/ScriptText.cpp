// Script text from downloads: plain data, however it is damaged.
#include "core/DataFile.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Streams.h"

std::vector<std::string> FuzzSeeds() {
    return {
        "; a song\n(song (name \"My\\qSong\\n\") (rank 3 -1.5e2 0xFF) ('two words' x) /* more\n **/ )",
        "((a (b (c (d (e 1))))) $v {f 1} [p] #ifdef X 1 #else 2 #endif #define N (1) kDataUnhandled)",
    };
}

void FuzzRead(const std::string& input) {
    for (ScriptTrust trust : {ScriptTrust::kOutside, ScriptTrust::kObjectRecord}) {
        if (DataArray* array = DataReadStream(StreamOf(input).get(), trust)) array->Release();
    }
}
