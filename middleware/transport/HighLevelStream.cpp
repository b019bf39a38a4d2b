#include "middleware/transport/HighLevelStream.h"

#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/RootTransport.h"

namespace Nimbrel {

HighLevelStream::HighLevelStream(Type type, uint8_t id, RootTransport* transport)
    : Stream(type), mTransport(transport ? transport : RootTransport::GetInstance()) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mStreamID = mTransport->GetStreamManager().RegisterStream(*this, id);
}

HighLevelStream::~HighLevelStream() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (IsListening()) mTransport->GetStreamManager().UnregisterStream(GetType(), mStreamID);
}

bool HighLevelStream::Send(const StationURL& to, Ref<Buffer> message, uint16_t localPort) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    auto packet = MakeRef<PacketOut>(nullptr, Packet::USER, 0, std::move(message));
    packet->address = to.GetInetAddress();
    if (localPort == 0) localPort = mTransport->GetDefaultLocalPort();
    return mTransport->Send(localPort, GetType(), mStreamID, to.GetStreamID(), *packet, false);
}

bool HighLevelStream::ReceiveIncomingPacket(uint16_t localPort, uint8_t peerStreamID, PacketIn& packet) {
    StationURL from;
    from.SetInetAddress(packet.address);
    from.SetStreamType(GetType());
    from.SetStreamID(peerStreamID);
    ReceiveIncomingMsg(from, *packet.payload, localPort);
    return true;
}

} // namespace Nimbrel
