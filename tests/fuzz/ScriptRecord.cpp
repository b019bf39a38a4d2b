// The binary form of script data: in network messages, and in object and script files.
#include "core/DataFile.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Streams.h"

static std::string Seed(const char* text) {
    MemStream stream;
    DataArrayPtr array(DataReadString(text, ScriptTrust::kObjectRecord));
    stream << array.Get();
    return BytesOf(stream);
}

std::vector<std::string> FuzzSeeds() {
    return {Seed("move (a 1 2.5 \"text\" (b (c (d ())))) kDataUnhandled"),
            Seed("a {f $v \"x\"} [path 0] ({g} 1)")};
}

void FuzzRead(const std::string& input) {
    for (ScriptTrust trust : {ScriptTrust::kOutside, ScriptTrust::kObjectRecord, ScriptTrust::kDisc}) {
        if (DataArray* array = DataReadRecord(*StreamOf(input), trust)) array->Release();
    }
}
