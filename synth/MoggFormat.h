#pragma once

// The head of a song audio file (".mogg") and the cipher over its audio. The file is a small head, with a map
// for seeking, followed by one Ogg Vorbis stream of as many channels as the song has. Writer and reader share
// this unit; it needs nothing else of the engine.

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

using MoggKey = std::array<uint8_t, 16>;
using MoggNonce = std::array<uint8_t, 16>; // the cipher's first counter block

// A key written as 32 hexadecimal digits, as the disc's configuration keeps it.
std::optional<MoggKey> ParseMoggKey(std::string_view digits);

// One place where decoding can begin.
struct MoggSeekPoint {
    uint32_t byte = 0;   // start of an Ogg page, counted from the start of the Ogg data
    uint32_t sample = 0; // first sample that decoding from there delivers
};

// Every number is stored as 32 bits, little-endian:
//   version, data offset, map version, map granularity in ms, number of points, points (byte, sample)...,
//   and in an enciphered file the 16 bytes of the first counter block.
struct MoggHeader {
    static constexpr uint32_t kPlain = 1;
    static constexpr uint32_t kEnciphered = 2;
    static constexpr uint32_t kMapVersion = 1;
    static constexpr size_t kFixedSize = 20;

    uint32_t version = kPlain;
    uint32_t dataOffset = 0;
    uint32_t granularityMs = 0;
    std::vector<MoggSeekPoint> points; // ascending; the first one is sample 0
    MoggNonce nonce{};

    size_t Size() const;

    // The whole head as bytes; sets `dataOffset` to their number.
    std::vector<uint8_t> Write();

    // How many bytes the head holds, judged by its first kFixedSize bytes; 0 when this is no song audio file.
    static size_t SizeFrom(std::span<const uint8_t> start, size_t fileSize);

    // Reads a head of SizeFrom() bytes. False when anything in it is out of order.
    bool Read(std::span<const uint8_t> head, size_t fileSize);

    // The last point at or before the sample.
    const MoggSeekPoint& PointBefore(uint32_t sample) const;
};

// It must differ from file to file under one key. Taking it from a keyed digest of the data does that, and
// keeps a rebuilt disc the same byte for byte.
MoggNonce MakeMoggNonce(const MoggKey& key, std::span<const uint8_t> data);

// AES in counter mode over the Ogg data. Enciphering and deciphering are the same operation.
class MoggCipher {
public:
    MoggCipher(const MoggKey& key, const MoggNonce& nonce);
    ~MoggCipher();

    // The next Apply() begins at this byte of the Ogg data.
    void Seek(size_t position);
    void Apply(std::span<uint8_t> bytes);

private:
    struct State;
    std::unique_ptr<State> mState;
    MoggNonce mNonce;
};
