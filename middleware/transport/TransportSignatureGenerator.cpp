#include "middleware/transport/TransportSignatureGenerator.h"

#include "middleware/runtime/ByteStream.h"

#include <array>
#include <random>

namespace Nimbrel {

TransportSignatureGenerator::TransportSignatureGenerator() {
    std::random_device device;
    std::array<uint32_t, 4> bytes;
    for (uint32_t& word : bytes) word = device();
    mChecksum.SetKey(Key(bytes.data(), sizeof bytes));
}

uint32_t TransportSignatureGenerator::ComputeSourceSignature(uint32_t address, uint16_t port) const {
    ByteStream source, digest;
    source << address << port;
    mChecksum.ComputeChecksum(source.GetBuffer(), digest.GetBuffer());
    return digest.Extract<uint32_t>();
}

} // namespace Nimbrel
