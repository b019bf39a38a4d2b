#include "middleware/transport/SlidingWindow.h"

namespace Nimbrel {

bool SlidingWindow::Push(PacketOut& packet) {
    if (mPackets.size() == kIds || (mPackets.size() >= mPatience && Packet::AreTooMany())) return false;
    packet.sequenceID = mOldest + uint16_t(mPackets.size());
    mPackets.push_back(&packet);
    if (packet.GetType() == Packet::DATA) ++mDataPackets;
    return true;
}

PacketOut* SlidingWindow::GetNextToSend() {
    if (mLetOut >= mWindowSize || mLetOut >= mPackets.size()) return nullptr;
    return mPackets[mLetOut++].Get();
}

PacketOut* SlidingWindow::GetPacket(SequenceId id) const {
    const uint16_t index = id.GetValue() - mOldest.GetValue();
    return index < mLetOut ? mPackets[index].Get() : nullptr;
}

void SlidingWindow::Acknowledged(SequenceId id) {
    const PacketOut* packet = GetPacket(id);
    if (!packet) return;
    if (packet->GetType() == Packet::DATA) --mDataPackets;
    mPackets[uint16_t(id.GetValue() - mOldest.GetValue())] = nullptr;
    while (!mPackets.empty() && !mPackets.front()) {
        mPackets.pop_front();
        ++mOldest;
        --mLetOut;
    }
}

} // namespace Nimbrel
