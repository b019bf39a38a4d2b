// Built object files, down to the values that records are made of.
#include "core/ChunkStream.h"

#include "core/Str.h"
#include "tests/MemoryFile.h"
#include "tests/fuzz/driver/Driver.h"

static std::string Seed(int chunkSize, bool compressed) {
    MemoryFile file("");
    {
        ChunkStream stream("a.tolv_wii", ChunkStream::kWrite, chunkSize, compressed, kPlatformWii, true);
        for (int i = 0; i < 20; ++i) {
            stream << i << "text" << Symbol("name") << std::vector<short>(20)
                   << std::map<int, bool>{{1, true}};
            if (i % 5 == 0) MarkChunk(stream);
        }
    }
    return file.Bytes();
}

std::vector<std::string> FuzzSeeds() { return {Seed(0x1000, true), Seed(0x1000, false), Seed(50, true)}; }

void FuzzRead(const std::string& input) {
    MemoryFile file(input);
    ChunkStream stream("a.tolv_wii", ChunkStream::kRead, 0, true, kPlatformNone, false);
    while (!stream.Eof() && !stream.Fail()) {
        int number;
        String text;
        char name[16];
        std::vector<short> numbers;
        std::map<int, bool> flags;
        stream >> number >> text;
        stream.ReadString(name, sizeof(name));
        stream >> numbers >> flags;
    }
}
