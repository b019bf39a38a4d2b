#include "middleware/transport/PRUDPStream.h"

#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/TransportAdapter.h"
#include "middleware/transport/TransportEventHandler.h"
#include "middleware/transport/TransportResult.h"

#include <algorithm>

namespace Nimbrel {

namespace {

StationURL URLOf(const InetAddress& address) {
    StationURL url;
    url.SetInetAddress(address);
    return url;
}

} // namespace

PRUDPStream::PRUDPStream(Type type, RootTransport* transport)
    : ConnectionOrientedStream(type, transport ? transport : RootTransport::GetInstance()) {}

PRUDPStream::~PRUDPStream() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (GetStreamID() != 0) StopListen();
    for (const auto& [id, endPoint] : std::exchange(mEndPoints, {})) {
        endPoint->SetPeerDisconnected();
        mReleasedEndPoints.push_back(endPoint);
    }
    for (PRUDPEndPoint* endPoint : mReleasedEndPoints) endPoint->SetConnectionState(EndPoint::Faulty);
    PurgeDeletedEndPoints();
    for (PRUDPEndPoint* endPoint : mReleasedEndPoints) {
        endPoint->CancelTimeouts();
        Abandon(*endPoint);
    }
}

bool PRUDPStream::StopListen() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const bool hasListened = ConnectionOrientedStream::StopListen();
    // Whoever learns of it may close end points, which takes them from the map.
    for (const auto& [id, endPoint] : EndPoints(mEndPoints)) endPoint->SetConnectionState(EndPoint::Faulty);
    return hasListened;
}

uint16_t PRUDPStream::GetPreferredPortNumber() const {
    return mPreferredPort != 0 ? mPreferredPort : GetTransport()->GetDefaultLocalPort();
}

bool PRUDPStream::ResponsibleForURL(const StationURL& url) const {
    return url.GetURLType() == StationURL::kPRUDP;
}

// ---- End points

PRUDPEndPoint* PRUDPStream::FindEndPoint(const InetAddress& address, uint8_t peerStreamID) const {
    const auto entry = mEndPoints.find({address, peerStreamID});
    return entry != mEndPoints.end() ? entry->second : nullptr;
}

PRUDPEndPoint* PRUDPStream::CreateEndPoint(const StationURL& url, uint16_t localPort) {
    PRUDPEndPoint*& endPoint = mEndPoints[IDOf(url)];
    if (!endPoint) endPoint = new PRUDPEndPoint(*this, url, localPort);
    return endPoint;
}

// For one more connection that the station asks for. Where too many come from one address, or from all, it
// may take the place of another. Others at the newcomer's address cannot keep it out by that.
bool PRUDPStream::MakeRoomFor(const InetAddress& station) {
    const StreamSettings& settings = GetSettings(GetType());
    const auto first = mEndPoints.lower_bound({InetAddress(station.GetAddress(), 0), 0});
    const auto last = std::find_if(first, mEndPoints.end(), [&station](const auto& entry) {
        return entry.first.first.GetAddress() != station.GetAddress();
    });
    if (std::distance(first, last) >= settings.mostConnectionsOfAddress) return EndOneOf(first, last);
    return mEndPoints.size() < settings.mostConnections || EndOneOf(mEndPoints.begin(), mEndPoints.end());
}

// False if each must last.
bool PRUDPStream::EndOneOf(EndPoints::iterator first, EndPoints::iterator last) {
    PRUDPEndPoint* least = nullptr;
    for (; first != last; ++first) {
        PRUDPEndPoint* const endPoint = first->second;
        if (endPoint->GivesWay() && (!least || endPoint->GetClaim() < least->GetClaim())) least = endPoint;
    }
    if (least) least->SignalFaultEvent(EndPoint::kPeerIsSilent, true);
    return least;
}

Ref<EndPoint> PRUDPStream::OpenEndPoint(const StationURL& url) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!url.IsValid()) return nullptr;
    return CreateEndPoint(url, GetPreferredPortNumber());
}

bool PRUDPStream::HasConnection(const InetAddress& station) const {
    return std::ranges::any_of(mEndPoints, [&](const auto& entry) {
        const auto& [id, endPoint] = entry;
        return id.first == station && (endPoint->IsConnected() || endPoint->PeerIsConnected());
    });
}

void PRUDPStream::CloseEndPoint(EndPoint& endPoint) {
    ReleaseEndPoint(static_cast<PRUDPEndPoint&>(endPoint));
}

void PRUDPStream::ReleaseEndPoint(PRUDPEndPoint& endPoint) {
    if (endPoint.IsInUse() || endPoint.PeerIsConnected()) return;
    const auto entry = mEndPoints.find(IDOf(endPoint.GetURL()));
    if (entry == mEndPoints.end() || entry->second != &endPoint) return; // released before
    mEndPoints.erase(entry);
    endPoint.CancelTimeouts();
    endPoint.SetConnectionID(0);
    endPoint.SetPrincipalID(0);
    mReleasedEndPoints.push_back(&endPoint);
}

// Somebody may have opened it again since: the messages that it delivered last.
void PRUDPStream::PurgeDeletedEndPoints() {
    mReleasedEndPoints.remove_if([](PRUDPEndPoint* endPoint) {
        if (endPoint->IsInUse()) return false;
        delete endPoint;
        return true;
    });
}

uint32_t PRUDPStream::ComputeSourceSignature(const InetAddress& address) const {
    return mSignatureGenerator.ComputeSourceSignature(address.GetAddress(), address.GetPortNumber());
}

uint8_t PRUDPStream::NewSessionID() {
    while (++mLastSessionID == 0) {
    }
    return mLastSessionID;
}

void PRUDPStream::DoWork() {
    constexpr int64_t kTimerPeriod = 25;
    const Time now = Time::GetTime();
    if (!mLastTimerService) {
        mLastTimerService = now;
    } else if (now - mLastTimerService > kTimerPeriod) {
        mLastTimerService = now;
        mTimeoutManager.ServicePacketTimeouts();
    }
    PurgeDeletedEndPoints();
}

// ---- Packets

bool PRUDPStream::ReceiveIncomingPacket(uint16_t localPort, uint8_t peerStreamID, PacketIn& packet) {
    const bool isAnswer = packet.Has(Packet::FLAG_ACK);
    if (packet.GetType() == Packet::USER) {
        ServiceUserMsg(packet);
        return true;
    }
    if (packet.GetType() == Packet::SYN && !isAnswer) {
        AnswerSyn(packet, localPort, peerStreamID);
        return true;
    }
    PRUDPEndPoint* endPoint = FindEndPoint(packet.address, peerStreamID);
    const uint32_t signature =
        endPoint ? endPoint->GetSignatureForPeer() : ComputeSourceSignature(packet.address);
    if (packet.GetType() != Packet::SYN && packet.signature != signature) return false;

    const bool isRequest = packet.GetType() == Packet::CONNECT && !isAnswer;
    if (isRequest) endPoint = ServiceConnectionRequest(packet, localPort, peerStreamID);
    if (endPoint && !endPoint->IsFaulty()) endPoint->ServiceIncomingPacket(packet);
    return true;
}

// Costs no memory, so that nobody can fill it by asking.
void PRUDPStream::AnswerSyn(const PacketIn& packet, uint16_t localPort, uint8_t peerStreamID) {
    auto answer = MakeRef<PacketOut>(nullptr, Packet::SYN, Packet::FLAG_ACK);
    answer->sequenceID = packet.sequenceID;
    answer->connectionSignature = ComputeSourceSignature(packet.address);
    answer->address = packet.address;
    Send(localPort, peerStreamID, *answer);
}

// The end point that may have the request; null when it is refused, and then nobody answers.
PRUDPEndPoint* PRUDPStream::ServiceConnectionRequest(const PacketIn& packet, uint16_t localPort,
                                                     uint8_t peerStreamID) {
    if (!FindEndPoint(packet.address, peerStreamID) && !MakeRoomFor(packet.address)) return nullptr;
    StationURL url = URLOf(packet.address);
    url.SetStreamID(peerStreamID);
    PRUDPEndPoint* endPoint = CreateEndPoint(url, localPort);
    if (endPoint->PeerIsConnected()) return endPoint; // it asks again
    // Whoever is let in must also hear how it ends, so nobody is asked about what is no beginning.
    TransportEventHandler* handler = GetEventHandler();
    if (endPoint->CanBeginWith(packet) &&
        (!handler || handler->ConnectionRequest(*this, url, *packet.payload, *endPoint)))
        return endPoint;
    ReleaseEndPoint(*endPoint);
    return nullptr;
}

void PRUDPStream::ServiceUserMsg(const PacketIn& packet) {
    if (TransportEventHandler* handler = GetEventHandler())
        handler->Receive(*this, *packet.payload, URLOf(packet.address));
}

bool PRUDPStream::Send(uint16_t localPort, uint8_t peerStreamID, PacketOut& packet) {
    return GetTransport()->Send(localPort, GetType(), GetStreamID(), peerStreamID, packet, false);
}

qResult PRUDPStream::Send(const StationURL& url, Ref<Buffer> message) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!url.IsValid()) return kInvalidURL;
    if (!message) return qResult::kInvalidArgument;
    auto packet = MakeRef<PacketOut>(nullptr, Packet::USER, 0, std::move(message));
    packet->address = url.GetInetAddress();
    return Send(GetPreferredPortNumber(), GetStreamID(), *packet) ? qResult::kSuccess : kNotCompleted;
}

qResult PRUDPStream::SendBroadcast(const StationURL& url, Ref<Buffer> message) {
    const bool hasNetwork = !TransportAdapter::GetRegistered().GetLocalURLs().empty();
    StationURL everybody = url;
    everybody.SetAddress(hasNetwork ? "255.255.255.255" : "127.0.0.1");
    everybody.SetPortNumber(RootTransport::GetWellKnownPortNumber());
    return Send(everybody, std::move(message));
}

} // namespace Nimbrel
