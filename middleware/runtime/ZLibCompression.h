#pragma once

// Deflate, behind a byte that tells how much longer the content is than its compressed form, rounded up; or
// 0, when the content itself follows because that is no longer.

#include "middleware/runtime/CompressionAlgorithm.h"

#include <memory>

namespace Nimbrel {

class ZLibCompression : public CompressionAlgorithm {
public:
    // Nothing that is decompressed becomes longer: no sender puts more into a packet than a datagram holds,
    // and nobody knows the sender yet.
    static constexpr uint32_t kLongestContent = 1024;

    ZLibCompression();
    ~ZLibCompression() override;

protected:
    void CompressImpl(std::span<const uint8_t> content, Buffer& out) override;
    bool DecompressImpl(std::span<const uint8_t> content, Buffer& out) override;

private:
    struct Streams;
    std::unique_ptr<Streams> mStreams; // made once, as that takes longer than a packet
};

} // namespace Nimbrel
