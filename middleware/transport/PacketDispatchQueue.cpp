#include "middleware/transport/PacketDispatchQueue.h"

namespace Nimbrel {

bool PacketDispatchQueue::IsNew(SequenceId id) const {
    const int index = id - mNextExpected;
    return index >= 0 && index <= kFarthest && (size_t(index) >= mPackets.size() || !mPackets[index]);
}

bool PacketDispatchQueue::Queue(PacketIn& packet) {
    if (!IsNew(packet.sequenceID)) return false;
    const size_t index = packet.sequenceID - mNextExpected;
    if (index >= mPackets.size()) mPackets.resize(index + 1);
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
