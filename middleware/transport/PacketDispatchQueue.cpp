#include "middleware/transport/PacketDispatchQueue.h"

namespace Nimbrel {

bool PacketDispatchQueue::Queue(PacketIn& packet) {
    const int index = packet.sequenceID - mNextExpected;
    if (index < 0 || index > kFarthest) return false;
    if (size_t(index) >= mPackets.size()) mPackets.resize(index + 1);
    if (mPackets[index]) return false;
    mPackets[index] = &packet;
    return true;
}

Ref<PacketIn> PacketDispatchQueue::GetNextToDispatch() {
    if (mPackets.empty() || !mPackets.front()) return nullptr;
    const Ref<PacketIn> packet = mPackets.front();
    mPackets.pop_front();
    ++mNextExpected;
    return packet;
}

} // namespace Nimbrel
