#pragma once

// Signs addresses for connections. A station learns its own signature only by receiving it at its address, so
// a packet that carries it comes from there.

#include "middleware/runtime/Checksum.h"

namespace Nimbrel {

class TransportSignatureGenerator {
public:
    TransportSignatureGenerator(); // with a random key of its own
    uint32_t ComputeSourceSignature(uint32_t address, uint16_t port) const;

private:
    HMACChecksum mChecksum;
};

} // namespace Nimbrel
