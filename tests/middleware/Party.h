#pragma once

// A station of a test's world that listens for connections, makes them, and remembers all that it is told.

#include "middleware/transport/Network.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/TransportEventHandler.h"
#include "tests/middleware/Stations.h"

#include <string>

namespace Nimbrel {

inline Ref<Buffer> BufferOf(std::string_view text) {
    return MakeRef<Buffer>(std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
}

inline std::string TextOf(const Buffer& buffer) {
    return {buffer.GetContent().begin(), buffer.GetContent().end()};
}

class Party : public EndPointEventHandler, public TransportEventHandler {
public:
    static constexpr uint16_t kPort = 9103;

    template <class Work> auto At(Work work) { return mStations.At(mStation, work); }

    explicit Party(Stations& stations) : mStations(stations), mStation(stations.Add()) {
        At([&] {
            mNetwork.emplace();
            (*mNetwork)->GetTransport().StartListen(kPort, nullptr, true, 0);
            mStream.emplace(Stream::kDO);
            mStream->RegisterEventHandler(this);
            mStream->StartListen(1);
        });
    }
    ~Party() override {
        At([&] {
            mEndPoint = nullptr;
            mStream.reset();
            mNetwork.reset();
        });
    }

    StationURL GetURL() const {
        StationURL url;
        url.SetInetAddress(InetAddress(TestNetwork::AddressOf(mStation), kPort));
        url.SetStreamID(1);
        return url;
    }

    // Begins to connect, and keeps the end point.
    qResult Connect(const Party& other, std::string_view request = "", uint32_t timeout = 30000) {
        return At([&] {
            mEndPoint = mStream->OpenEndPoint(other.GetURL());
            mEndPoint->RegisterEventHandler(this);
            mReply = MakeRef<Buffer>();
            mResult.reset();
            return mEndPoint->_Connect(
                BufferOf(request), mReply, [this](EndPoint&, qResult result) { mResult = result; }, timeout);
        });
    }
    qResult Send(std::string_view message, uint32_t options = EndPoint::kReliable) {
        return At([&] { return mEndPoint->_Send(BufferOf(message), options); });
    }

    void Receive(EndPoint&, Buffer& message) override { mReceived.push_back(TextOf(message)); }
    void FaultDetection(EndPoint&, uint32_t) override {
        mLog += "fault ";
        mEndPoint = nullptr;
    }
    void PeerDisconnected(EndPoint&) override { mLog += "left "; }

    void Receive(ConnectionOrientedStream&, Buffer& message, const StationURL&) override {
        mReceived.push_back(TextOf(message));
    }
    bool ConnectionRequest(ConnectionOrientedStream&, const StationURL&, Buffer& request,
                           EndPoint& endPoint) override {
        mLog += "asked ";
        if (TextOf(request) == "no") return false;
        request = *BufferOf("welcome " + TextOf(request));
        endPoint.RegisterEventHandler(this);
        if (!mEndPoint) mEndPoint = &endPoint;
        return true;
    }

    Stations& mStations;
    const uint32_t mStation;
    std::optional<Network::Reference> mNetwork;
    std::optional<PRUDPStream> mStream;
    Ref<EndPoint> mEndPoint;
    Ref<Buffer> mReply;
    std::optional<qResult> mResult; // of the latest connect or disconnect
    std::vector<std::string> mReceived;
    std::string mLog;
};

} // namespace Nimbrel
