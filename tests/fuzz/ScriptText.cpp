// Script text from downloads: plain data, however it is damaged.
#include "core/BufStream.h"
#include "core/DataFile.h"
#include "tests/fuzz/Driver.h"

std::vector<std::string> FuzzSeeds() {
    return {
        "; a song\n(song (name \"My\\qSong\\n\") (rank 3 -1.5e2 0xFF) ('two words' x) /* more\n **/ )",
        "((a (b (c (d (e 1))))) $v {f 1} [p] #ifdef X 1 #else 2 #endif #define N (1) kDataUnhandled)",
    };
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    for (ScriptTrust trust : {ScriptTrust::kOutside, ScriptTrust::kObjectRecord}) {
        BufStream stream(const_cast<uint8_t*>(data), int(size), kLittleEndian);
        if (DataArray* array = DataReadStream(&stream, trust)) array->Release();
    }
    return 0;
}
