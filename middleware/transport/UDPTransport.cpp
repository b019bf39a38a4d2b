#include "middleware/transport/UDPTransport.h"

#include "middleware/runtime/Log.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/Network.h"
#include "middleware/transport/TransportAdapter.h"
#include "middleware/transport/TransportResult.h"

#include <algorithm>
#include <array>

namespace Nimbrel {

UDPTransport::UDPTransport() {
    mJob = MakeRef<MethodCallJob>([this] { DoWork(); });
    Scheduler::GetInstance()->RegisterSpecialDispatchJob(mJob);
}

UDPTransport::~UDPTransport() { Scheduler::GetInstance()->UnregisterSpecialDispatchJob(*mJob); }

// ---- Ports

UDPTransport::QueuingSocket* UDPTransport::FindSocket(uint16_t port) {
    const auto socket = mSockets.find(port);
    return socket != mSockets.end() ? &socket->second : nullptr;
}

bool UDPTransport::StartListen(uint16_t port, uint16_t* boundPort, bool publish, uint32_t trafficType) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const bool canShare =
        port == 0 && !mSockets.empty() && mSockets.begin()->second.trafficType == trafficType;
    if (canShare) port = mSockets.begin()->first;

    if (QueuingSocket* socket = FindSocket(port)) {
        ++socket->listeners;
    } else if (!Bind(port, trafficType)) {
        return false;
    } else if (publish) {
        Publish(port);
    }
    if (boundPort) *boundPort = port;
    return true;
}

// Port 0 becomes the one that was free.
bool UDPTransport::Bind(uint16_t& port, uint32_t trafficType) {
    constexpr size_t kMostSockets = 4;
    if (mSockets.size() == kMostSockets) return false;
    auto socket = std::make_unique<Socket>();
    if (!socket->Bind(port)) return false;
    port = socket->GetPortNumber();
    mSockets.try_emplace(port, std::move(socket), trafficType, *this);
    return true;
}

bool UDPTransport::StopListen(uint16_t port) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    QueuingSocket* socket = FindSocket(port);
    if (!socket) return false;
    if (--socket->listeners > 0) return true;
    mSockets.erase(port);

    Network::GetInstance()->RemoveLocalURLs(port);
    // What is sent by default must not leave from a port that is closed.
    const auto isPublished = [](const auto& entry) { return entry.second.isPublished; };
    const auto other = std::ranges::find_if(mSockets, isPublished);
    if (mDefaultLocalPort == port) mDefaultLocalPort = other != mSockets.end() ? other->first : 0;
    return true;
}

void UDPTransport::Publish(uint16_t port) {
    FindSocket(port)->isPublished = true;
    mDefaultLocalPort = port;
    for (StationURL url : TransportAdapter::GetRegistered().GetLocalURLs()) {
        url.SetPortNumber(port);
        Network::GetInstance()->AddLocalURL(url);
    }
}

// ---- Rounds

void UDPTransport::DoWork() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mIsWorking = true;
    constexpr int kMostDatagrams = 256; // from each port: a flood must not keep everybody else waiting
    for (int i = 0; i < kMostDatagrams && ReceiveDatagrams(); ++i) DeliverIncoming();
    GetStreamManager().DoWork();
    mIsWorking = false;
    DeliverOutgoing();
}

// The next one of each port, and what the emulator has held back.
bool UDPTransport::ReceiveDatagrams() {
    bool anyArrived = false;
    for (auto& [port, socket] : mSockets) {
        std::array<uint8_t, kMaxDatagramSize> bytes;
        std::span<uint8_t> datagram = bytes;
        InetAddress sender;
        const auto result = socket.socket->Recv(datagram, sender);
        if (result != SocketDriver::WouldBlock) anyArrived = true;
        if (result == SocketDriver::Success && GetInputEmulationDevice().IsEnabled())
            socket.incoming.Queue({MakeRef<Buffer>(datagram), sender});
        else if (result == SocketDriver::Success)
            Receive(port, datagram, sender);
        while (const auto late = socket.incoming.Dequeue()) {
            anyArrived = true;
            Receive(port, late->content->GetContent(), late->address);
        }
    }
    return anyArrived;
}

// A packet that is none ends the datagram; those before it count.
bool UDPTransport::Receive(uint16_t localPort, std::span<const uint8_t> datagram, const InetAddress& sender) {
    if (!FindSocket(localPort)) return false;
    GetPerfCounters().CountDatagram(TransportPerfCounterType::PacketsReceived,
                                    TransportPerfCounterType::BitsReceived, datagram.size());
    ByteStream stream(MakeRef<Buffer>(datagram));
    const size_t before = mIncoming.size();
    while (stream.GetBytesLeft() > 0) {
        auto packet = MakeRef<PacketIn>();
        if (!packet->Unpack(stream)) break;
        packet->address = sender;
        packet->localPort = localPort;
        mIncoming.push_back(std::move(packet));
    }
    return mIncoming.size() > before;
}

void UDPTransport::DeliverIncoming() {
    while (!mIncoming.empty()) {
        const Ref<PacketIn> packet = mIncoming.front();
        mIncoming.pop_front();
        packet->time = Time::GetTime();
        GetStreamManager().DemuxIncomingPacket(*packet);
    }
}

// ---- Sending

bool UDPTransport::Send(uint16_t localPort, Stream::Type type, uint8_t sourceID, uint8_t destinationID,
                        PacketOut& packet, bool defer) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (sourceID == 0) return false;
    packet.source = VirtualPort(type, sourceID);
    packet.destination = VirtualPort(type, destinationID);
    Queue(packet, localPort);
    if (!defer && !mIsWorking) DeliverOutgoing(); // a round sends at its end, what shares a datagram together
    return true;
}

qResult UDPTransport::Send(const StationURL& url, Ref<Buffer> message) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (url.GetURLType() != StationURL::kUDP || !url.IsValid()) return kInvalidURL;
    if (!message) return qResult::kInvalidArgument;
    auto packet = MakeRef<PacketOut>(nullptr, Packet::RAW, 0, std::move(message));
    packet->address = url.GetInetAddress();
    Queue(*packet, mDefaultLocalPort);
    return qResult::kSuccess;
}

void UDPTransport::Queue(PacketOut& packet, uint16_t localPort) {
    if (packet.queueTime) return; // it is to be sent again, and has not even left yet
    packet.localPort = localPort;
    packet.time = packet.queueTime = Time::GetTime();
    mOutgoing.push_back(&packet);
}

// The first packet decides when the next datagram leaves: nothing overtakes it.
void UDPTransport::DeliverOutgoing() {
    for (auto& [port, socket] : mSockets) Flush(socket);
    while (!mOutgoing.empty()) {
        const Ref<PacketOut> first = mOutgoing.front();
        QueuingSocket* socket = FindSocket(first->localPort);
        if (!socket) {
            first->queueTime = Time();
            mOutgoing.pop_front();
            continue;
        }
        if (socket->next || !first->ReadyToSend()) return;
        const bool isRouted = mRouter.ShouldRoute(first->address);
        const Ref<Buffer> datagram =
            TakeDatagram(isRouted ? kMaxDatagramSize - Router::kOverhead : kMaxDatagramSize);
        if (!datagram) continue;
        if (isRouted)
            mRouter.RouteMessage(*datagram, first->address, first->localPort);
        else
            Transmit(*socket, {datagram, first->address});
    }
}

// As many packets as fit and may travel with the first. Null when that one alone is too long for any
// datagram.
Ref<Buffer> UDPTransport::TakeDatagram(uint32_t longest) {
    auto datagram = MakeRef<Buffer>(kMaxDatagramSize);
    ByteStream stream(datagram);
    Ref<PacketOut> previous;
    for (auto next = mOutgoing.begin(); next != mOutgoing.end();) {
        const Ref<PacketOut> packet = *next;
        if (previous && !packet->IsBundlableWith(*previous)) {
            ++next;
            continue;
        }
        const uint32_t size = datagram->GetContentSize();
        packet->Pack(stream);
        const bool fits = datagram->GetContentSize() <= longest;
        if (!fits && previous) {
            datagram->SetContentSize(size);
            break;
        }
        next = mOutgoing.erase(next);
        packet->queueTime = Time();
        if (!fits) {
            _QLOG(EventLog::Warning, "A packet of %u bytes is too long to be sent",
                  datagram->GetContentSize());
            return nullptr;
        }
        if (!packet->IsBundlable()) break;
        previous = packet;
    }
    GetPerfCounters().CountDatagram(TransportPerfCounterType::PacketsSent, TransportPerfCounterType::BitsSent,
                                    datagram->GetContentSize());
    return datagram;
}

void UDPTransport::Transmit(QueuingSocket& socket, Datagram datagram) {
    if (GetOutputEmulationDevice().IsEnabled())
        socket.outgoing.Queue(std::move(datagram));
    else
        socket.next = std::move(datagram);
    Flush(socket);
}

void UDPTransport::Flush(QueuingSocket& socket) {
    while (socket.next || (socket.next = socket.outgoing.Dequeue())) {
        const auto result = socket.socket->Send(socket.next->content->GetContent(), socket.next->address);
        if (result == SocketDriver::WouldBlock) return;
        socket.next = std::nullopt;
    }
}

} // namespace Nimbrel
