// The payload of a packet from anybody: decompressed before its sender is known, then read value by value.
// The first byte of an input says as what; the rest is the payload.
#include "middleware/runtime/BitStream.h"
#include "middleware/runtime/ByteStream.h"
#include "middleware/runtime/ZLibCompression.h"
#include "tests/fuzz/driver/Driver.h"

#include <cstdlib>

using namespace Nimbrel;

namespace {

enum Kind : char { kCompressed, kBytes, kBits, kKinds };

std::string Seed(Kind kind, const Buffer& payload) {
    return std::string(1, kind) + std::string(payload.GetContent().begin(), payload.GetContent().end());
}

void Decompress(Buffer& payload) {
    ZLibCompression zlib;
    const bool whole = zlib.Decompress(payload);
    if (payload.GetContentSize() > ZLibCompression::kLongestContent || (!whole && payload.GetContentSize()))
        std::abort();
}

// One value of each kind after the other, as long as there is anything.
void ReadBytes(const Ref<Buffer>& payload) {
    ByteStream stream(payload);
    while (!stream.HasFailed() && stream.GetBytesLeft() > 0) {
        String text;
        Time time;
        bool flag;
        stream >> flag >> time;
        const uint16_t room = stream.Extract<uint16_t>();
        stream.ExtractString(text, room);
        if (text.size() > room) std::abort();
        uint8_t raw[7];
        stream.ExtractRaw(raw, sizeof raw);
    }
    Buffer rest;
    stream >> rest;
}

void ReadBits(const Ref<Buffer>& payload) {
    BitStream stream(payload);
    while (!stream.HasFailed()) {
        uint8_t bits = 0;
        uint32_t value = 0;
        Buffer content;
        BitStream inner;
        stream.ExtractRaw(&bits, 3);
        stream >> value >> content >> inner;
        if (content.GetContentSize() > payload->GetContentSize()) std::abort();
    }
}

} // namespace

std::vector<std::string> FuzzSeeds() {
    Buffer text, packed;
    for (int i = 0; i < 50; i++) text.AppendData("abracadabra", 11);
    ZLibCompression().Compress(text, packed);

    ByteStream bytes;
    BitStream bits;
    for (int i = 0; i < 3; i++) {
        bytes << true << Time(1234) << uint16_t(20);
        bytes.AppendString("a text");
        bytes.AppendRaw("rawdata", 7);
        const uint8_t three = 0xA0;
        bits.AppendRaw(&three, 3);
        bits << uint32_t(7) << packed << BitStream();
    }
    return {Seed(kCompressed, packed), Seed(kBytes, bytes.GetBuffer()), Seed(kBits, bits.GetBuffer())};
}

void FuzzRead(const std::string& input) {
    if (input.empty()) return;
    const auto payload =
        MakeRef<Buffer>(std::span(reinterpret_cast<const uint8_t*>(input.data()), input.size()).subspan(1));
    switch (uint8_t(input[0]) % kKinds) {
    case kCompressed:
        return Decompress(*payload);
    case kBytes:
        return ReadBytes(payload);
    case kBits:
        return ReadBits(payload);
    }
}
