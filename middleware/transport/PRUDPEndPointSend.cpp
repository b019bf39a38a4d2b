#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/TransportResult.h"

#include <algorithm>

namespace Nimbrel {

qResult PRUDPEndPoint::_Send(Ref<Buffer> message, uint32_t options) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!IsConnected() && !mPeerIsConnected) return kConnectionFailure;
    const uint32_t size = message->GetContentSize();
    if (size > (options & kReliable ? kLongestMessage : kLongestPayload)) return qResult::kInvalidArgument;
    if (size <= kLongestPayload)
        return SendData(std::move(message), 0, options) ? qResult::kSuccess : kNotCompleted;

    uint8_t fragment = 1;
    for (uint32_t position = 0; position < size; position += kLongestPayload) {
        const uint32_t length = std::min(kLongestPayload, size - position);
        const bool isLast = position + length == size;
        auto part = MakeRef<Buffer>(message->GetContent().subspan(position, length));
        if (!SendData(std::move(part), isLast ? 0 : fragment, options)) return kNotCompleted;
        fragment = FragmentAfter(fragment);
    }
    return qResult::kSuccess;
}

bool PRUDPEndPoint::SendData(Ref<Buffer> payload, uint8_t fragmentID, uint32_t options) {
    const uint8_t flags = (options & kReliable ? Packet::FLAG_RELIABLE | Packet::FLAG_NEED_ACK : 0) |
                          (options & kMark ? Packet::FLAG_MARK : 0);
    auto packet = MakeRef<PacketOut>(this, Packet::DATA, flags, std::move(payload));
    packet->fragmentID = fragmentID;
    packet->sendNow = options & kSendNow;
    return Send(*packet);
}

// Reliable packets leave through the window, everything else at once.
bool PRUDPEndPoint::Send(PacketOut& packet) {
    packet.address = GetURL().GetInetAddress();
    packet.signature = mConversation.peerSignature;
    packet.sessionID = mSessionID;

    if (packet.Has(Packet::FLAG_RELIABLE)) {
        Count(TransportPerfCounterType::ReliablePacketsXmit);
        if (!mConversation.sent.Push(packet)) {
            SignalFaultEvent(kPeerIsSilent, false);
            return false;
        }
        SendNextReliable();
        return true;
    }
    if (!packet.Has(Packet::FLAG_ACK)) {
        Count(TransportPerfCounterType::UnreliablePacketsXmit);
        if (packet.GetType() == Packet::DATA) packet.sequenceID = mConversation.nextUnreliable++;
    }
    GetPRUDPStream().Send(mLocalPort, GetURL().GetStreamID(), packet);
    return true;
}

// As many as the window has room for, which may be several once its oldest packet has arrived.
void PRUDPEndPoint::SendNextReliable() {
    while (PacketOut* packet = mConversation.sent.GetNextToSend()) {
        mLastSendTime = Time::GetTime();
        SendReliable(*packet);
    }
}

// For the first time or again. Each time it waits longer for the answer.
void PRUDPEndPoint::SendReliable(PacketOut& packet) {
    PRUDPStream& stream = GetPRUDPStream();
    // The peer forgets the connection with a DISCONNECT, so all data must have arrived before.
    const bool mustWait = packet.GetType() == Packet::DISCONNECT && mConversation.sent.DataPending();
    if (!mustWait) {
        const StreamSettings& settings = GetSettings();
        const uint32_t count = ++packet.sendCount;
        if (count > 1) Count(TransportPerfCounterType::ReliablePacketsRexmit);
        const float multiplier = count < settings.extraRetransmitTimeoutTrigger
                                     ? settings.retransmitTimeoutMultiplier
                                     : settings.extraRetransmitTimeoutMultiplier;
        packet.timeout.SetRTO(uint32_t(multiplier * float(mRTT.GetTimeout() * count)));
    }
    stream.GetTimeoutManager().SchedulePacketTimeout(packet);
    if (!mustWait) stream.Send(mLocalPort, GetURL().GetStreamID(), packet);
}

void PRUDPEndPoint::ServiceTimeout(PacketOut& packet) {
    if (packet.GetType() == Packet::PING) return TimeToPing();
    if (packet.sendCount < GetSettings().maxRetransmission && !packet.timeout.IsExpired())
        SendReliable(packet);
    else
        GiveUp(packet);
}

void PRUDPEndPoint::GiveUp(const PacketOut& packet) {
    const bool isConnect = packet.GetType() == Packet::SYN || packet.GetType() == Packet::CONNECT;
    if (isConnect && IsConnecting()) SetConnectionState(NotConnected);
    if (packet.GetType() == Packet::DISCONNECT && IsDisconnecting()) SetConnectionState(NotConnected);
    // The packet leaves a gap that holds back all that follows.
    const bool leavesGap = packet.Has(Packet::FLAG_RELIABLE) && (IsConnected() || mPeerIsConnected);
    if (leavesGap) SignalFaultEvent(kPeerIsSilent, false);
}

void PRUDPEndPoint::Count(TransportPerfCounterType counter, int amount) {
    GetPRUDPStream().GetTransport()->GetPerfCounters().Inc(counter, amount);
}

} // namespace Nimbrel
