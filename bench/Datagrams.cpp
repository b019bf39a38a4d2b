// What a message of 100 bytes costs over loopback: there and back, and as one of many in one direction. A
// bare UDP socket shows what the system takes, and ENet what a reliable protocol in wide use adds.
#include "middleware/runtime/Core.h"
#include "middleware/transport/Network.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/TransportEventHandler.h"
#include "platform/SO.h"

#include <benchmark/benchmark.h>
#include <enet/enet.h>
#include <unistd.h>

#include <array>
#include <cstdlib>

using namespace Nimbrel;

namespace {

constexpr size_t kSize = 100;
constexpr int kMany = 100;

// An address of the loopback interface, and all sockets bound to it.
const InetAddress& Here() {
    static const InetAddress address = [] {
        const InetAddress own(0x7F000000u | (uint32_t(getpid()) % 0xFFFF00 + 16), 0);
        setenv("FALWEN_ADDRESS", own.GetAddressText().c_str(), 1);
        return own;
    }();
    return address;
}

// ---- Bare UDP

class UDPPair {
public:
    UDPPair() {
        Here();
        for (size_t i = 0; i < 2; ++i)
            for (mPorts[i] = 20000; !SOBind(mSockets[i], mPorts[i]); ++mPorts[i]) {
            }
    }
    ~UDPPair() {
        for (const int socket : mSockets) SOClose(socket);
    }
    void Send(int from) {
        const std::array<uint8_t, kSize> message{};
        SOSendTo(mSockets[from], message, {Here().GetAddress(), mPorts[1 - from]});
    }
    void Receive(int at) {
        std::array<uint8_t, 1000> buffer;
        SOAddress from;
        for (std::span<uint8_t> message = buffer;
             SORecvFrom(mSockets[at], message, from) != SOResult::Success;)
            message = buffer;
    }

private:
    std::array<int, 2> mSockets = {SOSocket(), SOSocket()};
    std::array<uint16_t, 2> mPorts{};
};

void RoundTripUDP(benchmark::State& state) {
    UDPPair pair;
    for (auto _ : state) {
        pair.Send(0);
        pair.Receive(1);
        pair.Send(1);
        pair.Receive(0);
    }
}

void ManyUDP(benchmark::State& state) {
    UDPPair pair;
    for (auto _ : state) {
        for (int i = 0; i < kMany; ++i) {
            pair.Send(0);
            pair.Receive(1);
        }
    }
    state.SetItemsProcessed(state.iterations() * kMany);
}

// ---- ENet

class ENetPair {
public:
    ENetPair() {
        ENetAddress address = {ENET_HOST_ANY, 0};
        enet_address_set_host_ip(&address, Here().GetAddressText().c_str());
        mHosts = {enet_host_create(nullptr, 1, 1, 0, 0), enet_host_create(&address, 1, 1, 0, 0)};
        enet_socket_get_address(mHosts[1]->socket, &address);
        mPeers[0] = enet_host_connect(mHosts[0], &address, 1, 0);
        while (!mPeers[1] || mPeers[0]->state != ENET_PEER_STATE_CONNECTED) {
            Serve(0);
            Serve(1);
        }
        mReceived = {};
    }
    ~ENetPair() {
        for (ENetHost* host : mHosts) enet_host_destroy(host);
    }
    void Send(int from) {
        const std::array<uint8_t, kSize> message{};
        enet_peer_send(mPeers[from], 0, enet_packet_create(message.data(), kSize, ENET_PACKET_FLAG_RELIABLE));
    }
    void Receive(int at, int messages) {
        for (mReceived = {}; mReceived[at] < messages;) {
            Serve(1 - at);
            Serve(at);
        }
    }

private:
    void Serve(int host) {
        ENetEvent event;
        while (enet_host_service(mHosts[host], &event, 0) > 0) {
            if (event.type == ENET_EVENT_TYPE_CONNECT) mPeers[host] = event.peer;
            if (event.type != ENET_EVENT_TYPE_RECEIVE) continue;
            ++mReceived[host];
            enet_packet_destroy(event.packet);
        }
    }

    std::array<ENetHost*, 2> mHosts{};
    std::array<ENetPeer*, 2> mPeers{};
    std::array<int, 2> mReceived{};
};

// ---- The middleware: two stations of one process

class Station : public EndPointEventHandler, public TransportEventHandler {
public:
    explicit Station(uint32_t context) : mContext(context) {
        const ContextScope scope(mContext);
        mNetwork.emplace();
        (*mNetwork)->GetTransport().StartListen(0, &mPort, true, 0);
        mStream.emplace(Stream::kDO);
        mStream->RegisterEventHandler(this);
        mStream->StartListen(1);
        Stream::GetSettings(Stream::kDO).bundling.Enable(0); // as in the game
    }
    ~Station() override {
        const ContextScope scope(mContext);
        mEndPoint = nullptr;
        mStream.reset();
        mNetwork.reset();
    }
    void Connect(const Station& other) {
        const ContextScope scope(mContext);
        StationURL url;
        url.SetInetAddress(InetAddress(Here().GetAddress(), other.mPort));
        url.SetStreamID(1);
        mEndPoint = mStream->OpenEndPoint(url);
        mEndPoint->RegisterEventHandler(this);
        if (!mEndPoint->_Connect(nullptr, nullptr, nullptr, 1000)) std::abort();
    }
    void Send() {
        const ContextScope scope(mContext);
        auto message = MakeRef<Buffer>(uint32_t(kSize));
        message->SetContentSize(kSize);
        mEndPoint->_Send(std::move(message), EndPoint::kReliable);
    }
    void Receive(int messages) {
        for (mReceived = 0; mReceived < messages;) Scheduler::GlobalSingleThreadSpecialDispatch();
    }

private:
    void Receive(EndPoint&, Buffer&) override { ++mReceived; }
    void FaultDetection(EndPoint&, uint32_t) override { std::abort(); }
    void PeerDisconnected(EndPoint&) override {}
    bool ConnectionRequest(ConnectionOrientedStream&, const StationURL&, Buffer&,
                           EndPoint& endPoint) override {
        endPoint.RegisterEventHandler(this);
        mEndPoint = &endPoint;
        return true;
    }

    const uint32_t mContext;
    std::optional<Network::Reference> mNetwork;
    std::optional<PRUDPStream> mStream;
    Ref<EndPoint> mEndPoint;
    uint16_t mPort = 0;
    int mReceived = 0;
};

class StationPair {
public:
    StationPair() { mStations[0].Connect(mStations[1]); }
    void Send(int from) { mStations[from].Send(); }
    void Receive(int at, int messages) { mStations[at].Receive(messages); }

private:
    static uint32_t NewContext() {
        Core::s_bUsesThreads = false;
        Here();
        static const uint32_t other = InstanceControl::CreateContext();
        return other;
    }
    std::array<Station, 2> mStations = {Station(NewContext()), Station(0)};
};

// ---- The same for both

template <class Pair> void RoundTrip(benchmark::State& state) {
    Pair pair;
    for (auto _ : state) {
        pair.Send(0);
        pair.Receive(1, 1);
        pair.Send(1);
        pair.Receive(0, 1);
    }
}

template <class Pair> void Many(benchmark::State& state) {
    Pair pair;
    for (auto _ : state) {
        for (int i = 0; i < kMany; ++i) pair.Send(0);
        pair.Receive(1, kMany);
    }
    state.SetItemsProcessed(state.iterations() * kMany);
}

BENCHMARK(RoundTripUDP);
BENCHMARK(RoundTrip<ENetPair>);
BENCHMARK(RoundTrip<StationPair>);
BENCHMARK(ManyUDP);
BENCHMARK(Many<ENetPair>);
BENCHMARK(Many<StationPair>);

} // namespace
