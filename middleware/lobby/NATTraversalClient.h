#pragma once

// The lobby's help for stations behind address translators. Once it is bound, the engine and the connectivity
// manager of the network use it by themselves.

#include "middleware/duplication/ServerProtocol.h"
#include "middleware/lobby/NATTraversalProtocol.h"
#include "middleware/lobby/ServiceClient.h"
#include "middleware/transport/Network.h"

namespace Nimbrel {

class NATTraversalClient : public ServiceClient,
                           public NATRelayInterface,
                           public NATEchoInterface,
                           public ConnectivityTester {
public:
    NATTraversalClient();
    ~NATTraversalClient() override;

    bool IsConnected() const override;
    void ConnectionStateHasChanged() override;

    const StationURL& GetEchoURL() const { return mEchoURL; } // the lobby's

private:
    // Takes the lobby's requests to probe somebody.
    class ProbeServer : public ServerProtocol {
    public:
        explicit ProbeServer(NATRelayInterface& relay);

    private:
        void InitiateProbe(const StationURL& url) { mRelay.RequestProbe(url); }
        void RequestProbeInitiation(const qVector<StationURL>&) {} // the lobby's own business
        void RequestProbeInitiationExt(const qVector<StationURL>&, const StationURL&) {}

        NATRelayInterface& mRelay;
    };

    bool RegisterProtocols() override {
        return RegisterProtocol(mProtocol) && RegisterProtocol(mProbeServer);
    }

    void RelayProbeRequest(std::span<const StationURL> stations) override;
    void RelayProbeRequest(std::span<const StationURL> stations, const StationURL& target) override;
    void PrepareMessage(const Buffer& received, Buffer& answer, StationURL& to) override;
    bool ProbeStations(CallContext& call, StationProbeList& stations, uint32_t timeout) override;

    const Network::Reference mNetwork;
    StationURL mEchoURL;
    const Ref<ClientProtocol> mProtocol = MakeProtocol(NATTraversalProtocol::kID);
    const Ref<ProbeServer> mProbeServer = MakeRef<ProbeServer>(*this);
};

} // namespace Nimbrel
