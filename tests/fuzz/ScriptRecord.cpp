// The binary form of script data: in network messages, and in object and script files.
#include "core/DataFile.h"
#include "core/MemStream.h"
#include "tests/fuzz/Driver.h"

static std::string Seed(const char* text) {
    MemStream stream;
    DataArrayPtr array(DataReadString(text, ScriptTrust::kObjectRecord));
    stream << array.Get();
    return std::string(stream.Buffer(), stream.Size());
}

std::vector<std::string> FuzzSeeds() {
    return {Seed("move (a 1 2.5 \"text\" (b (c (d ())))) kDataUnhandled"),
            Seed("a {f $v \"x\"} [path 0] ({g} 1)")};
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    for (ScriptTrust trust : {ScriptTrust::kOutside, ScriptTrust::kObjectRecord, ScriptTrust::kDisc}) {
        MemStream stream;
        stream.Write(bytes.data(), int(bytes.size()));
        stream.Seek(0, BinStream::kSeekBegin);
        if (DataArray* array = DataReadRecord(stream, trust)) array->Release();
    }
    return 0;
}
