#include "middleware/transport/PRUDPEndPoint.h"

#include "middleware/transport/PRUDPStream.h"

namespace Nimbrel {

bool PRUDPEndPoint::CanBeginWith(const PacketIn& request) const {
    if (IsFaulty()) return false;
    const bool beginsAfresh = IsNotConnected() && !mPeerIsConnected;
    const PacketDispatchQueue fresh;
    return !request.Has(Packet::FLAG_RELIABLE) ||
           (beginsAfresh ? fresh : mConversation.received).IsNew(request.sequenceID);
}

// The stream has checked the signature: the sender receives at the peer's address. Nothing else is certain.
void PRUDPEndPoint::ServiceIncomingPacket(PacketIn& packet) {
    if (packet.GetType() == Packet::SYN) return ProcessSynAnswer(packet);

    const bool isAnswer = packet.Has(Packet::FLAG_ACK), isReliable = packet.Has(Packet::FLAG_RELIABLE);
    if (isAnswer && (isReliable || packet.Has(Packet::FLAG_NEED_ACK))) return;
    if (!BelongsToSession(packet)) return;
    if (isReliable && !mConversation.received.Accepts(packet.sequenceID)) return;

    mLastReceiveTime = packet.time;
    if (isAnswer) return ProcessAnswer(packet);
    // A packet that comes again was not answered in time, or took a longer way: it says nothing new.
    const bool isNew = !isReliable || mConversation.received.Queue(packet);
    if (isNew && packet.GetType() == Packet::CONNECT) PeerArrives(packet);
    if (packet.Has(Packet::FLAG_NEED_ACK)) Acknowledge(packet);
    if (isNew && packet.GetType() == Packet::DISCONNECT) PeerLeaves();
    if (!isReliable && packet.GetType() == Packet::DATA) DispatchUnreliable(packet);
    DispatchReliable();
}

// A connection's packets carry the number that the peer gave it. Only a CONNECT tells that number: anything
// else that comes first may be left from an earlier connection.
bool PRUDPEndPoint::BelongsToSession(const PacketIn& packet) {
    const bool isConnect = packet.GetType() == Packet::CONNECT;
    const bool isRequest = isConnect && !packet.Has(Packet::FLAG_ACK);
    if (isRequest && IsNotConnected() && !mPeerIsConnected) BeginAfresh();

    Conversation& known = mConversation;
    if (isConnect && known.peerSessionID == 0) known.peerSessionID = packet.sessionID;
    if (isRequest && known.peerSignature == 0) known.peerSignature = packet.connectionSignature;
    // A program that starts again may happen to use the same number, but never the same signature.
    const bool isKnown = packet.sessionID == known.peerSessionID &&
                         (!isRequest || packet.connectionSignature == known.peerSignature);
    // The peer of a connection has forgotten it if it asks for another.
    if (!isKnown && isRequest) ProcessFaultEvent(kPeerIsSilent);
    return isKnown;
}

// ---- Answers to what this side sent

void PRUDPEndPoint::ProcessSynAnswer(const PacketIn& answer) {
    if (!IsConnecting() || !mSyn || !answer.Has(Packet::FLAG_ACK)) return;
    mConversation.peerSignature = answer.connectionSignature;

    auto connect =
        MakeRef<PacketOut>(this, Packet::CONNECT, Packet::FLAG_RELIABLE | Packet::FLAG_NEED_ACK, mRequest);
    connect->connectionSignature = mSignatureForPeer;
    connect->timeout.SetExpirationTime(mSyn->timeout.GetExpirationTime());
    GetPRUDPStream().GetTimeoutManager().CancelPacketTimeout(*mSyn);
    mSyn = nullptr;
    Send(*connect);
}

void PRUDPEndPoint::ProcessAnswer(const PacketIn& answer) {
    if (answer.GetType() == Packet::PING) {
        const bool isLatest = mPing && mPing->time && answer.sequenceID == mPing->sequenceID;
        if (isLatest) mRTT.Adjust(uint32_t(answer.time - mPing->time));
        return;
    }
    if (!PacketAcknowledged(answer)) return;
    if (answer.GetType() == Packet::CONNECT && IsConnecting()) {
        if (mReply) *mReply = *answer.payload;
        SetConnectionState(Connected);
        StartPing();
    }
    if (answer.GetType() == Packet::DISCONNECT && IsDisconnecting()) SetConnectionState(NotConnected);
}

// False when the answer is to nothing that still waits for one.
bool PRUDPEndPoint::PacketAcknowledged(const PacketIn& answer) {
    const Ref<PacketOut> packet = mConversation.sent.GetPacket(answer.sequenceID);
    if (!packet || packet->sendCount == 0 || packet->GetType() != answer.GetType()) return false;

    if (packet->sendCount < GetSettings().rttRetransmit) mRTT.Adjust(uint32_t(answer.time - packet->time));
    GetPRUDPStream().GetTimeoutManager().CancelPacketTimeout(*packet);
    mConversation.sent.Acknowledged(answer.sequenceID);
    SendNextReliable();
    return true;
}

// ---- What the peer sends

void PRUDPEndPoint::PeerArrives(const PacketIn& request) {
    // The handler has turned the request into the answer. Nobody asks it about a peer that is connected.
    if (!mPeerIsConnected) mAnswer = request.payload;
    SetPeerConnected();
    StartPing();
}

void PRUDPEndPoint::Acknowledge(const PacketIn& packet) {
    auto answer = MakeRef<PacketOut>(this, packet.GetType(), Packet::FLAG_ACK);
    if (packet.GetType() == Packet::CONNECT) answer->payload = mAnswer;
    answer->sequenceID = packet.sequenceID;
    answer->fragmentID = packet.fragmentID;
    Send(*answer);
}

void PRUDPEndPoint::PeerLeaves() {
    const bool wasConnected = mPeerIsConnected;
    SetPeerDisconnected();
    EndPointEventHandler* handler = GetEventHandler();
    if (wasConnected && handler) handler->PeerDisconnected(*this);
    GetPRUDPStream().ReleaseEndPoint(*this);
}

bool PRUDPEndPoint::IsMute() const {
    constexpr int64_t kTimeToSpeak = 2000;
    return !mConversation.hasHeard && Time::GetTime() - mConversation.start > kTimeToSpeak;
}

bool PRUDPEndPoint::GivesWay() const {
    const EndPointEventHandler* const handler = GetEventHandler();
    return mPeerIsConnected && IsNotConnected() && !IsInUse() &&
           (IsMute() || (handler && handler->GivesWay(*this)));
}

// ---- Messages

void PRUDPEndPoint::Deliver(Buffer& message) {
    mConversation.hasHeard = true;
    if (EndPointEventHandler* handler = GetEventHandler()) handler->Receive(*this, message);
}

// Late and repeated ones count for nothing, but are delivered.
void PRUDPEndPoint::DispatchUnreliable(const PacketIn& packet) {
    const int missing = packet.sequenceID - mConversation.expectedUnreliable;
    Count(TransportPerfCounterType::PacketsLost, missing >= 0 ? missing : -1);
    if (missing >= 0) mConversation.expectedUnreliable = packet.sequenceID + 1;
    Deliver(*packet.payload);
}

void PRUDPEndPoint::DispatchReliable() {
    while (const Ref<PacketIn> packet = mConversation.received.GetNextToDispatch()) {
        if (packet->GetType() != Packet::DATA) continue;
        if (const Ref<Buffer> message = Defrag(*packet)) Deliver(*message);
        if (IsFaulty()) return;
    }
}

// The whole message, with its last fragment.
Ref<Buffer> PRUDPEndPoint::Defrag(const PacketIn& packet) {
    Conversation& now = mConversation;
    const bool isLast = packet.fragmentID == 0;
    if (!isLast && packet.fragmentID != now.expectedFragment) now.isBroken = true;
    now.expectedFragment = isLast ? 1 : FragmentAfter(packet.fragmentID);

    if (!now.message) {
        now.message = packet.payload;
    } else if (!now.isBroken) {
        *now.message += *packet.payload;
    }
    if (now.message->GetContentSize() > GetSettings().longestMessage) {
        ProcessFaultEvent(kPeerIsSilent);
        return nullptr;
    }
    if (!isLast) return nullptr;
    const Ref<Buffer> message = std::exchange(now.message, nullptr);
    return std::exchange(now.isBroken, false) ? nullptr : message;
}

} // namespace Nimbrel
