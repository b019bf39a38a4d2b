#pragma once

// What the transport compresses the payloads of a kind of stream with.

#include "middleware/runtime/Buffer.h"
#include "middleware/runtime/Counters.h"

namespace Nimbrel {

class CompressionAlgorithm : public RootObject {
public:
    virtual ~CompressionAlgorithm() = default;

    void Compress(const Buffer& content, Buffer& out);
    bool Decompress(Buffer& content); // false, and the buffer is empty, for what cannot be

    uint64_t GetBytesIn() const { return mBytesIn; } // of all that was compressed
    uint64_t GetBytesOut() const { return mBytesOut; }

protected:
    virtual void CompressImpl(std::span<const uint8_t> content, Buffer& out) = 0;
    virtual bool DecompressImpl(std::span<const uint8_t> content, Buffer& out) = 0;

private:
    CriticalSection mLock;
    ProfilingUnit mCompression{"Compression"};
    ProfilingUnit mDecompression{"Decompression"};
    uint64_t mBytesIn = 0;
    uint64_t mBytesOut = 0;
};

} // namespace Nimbrel
