#include "middleware/lobby/NATTraversalClient.h"

#include "middleware/transport/Packet.h"

namespace Nimbrel {

// Completes a call once all stations were reached, or fails it when the time is over.
class JobWaitForProbes : public Job {
public:
    JobWaitForProbes(uint32_t call, StationProbeList& stations, uint32_t timeout)
        : mCall(call), mStations(stations), mDeadline(Time::GetTime() + timeout) {}

protected:
    void Execute() override {
        constexpr int32_t kPeriod = 50;
        CallContext* call = CallContextRegister::GetInstance()->GetCallContext(mCall);
        if (!call) return; // and the list with it
        mStations.Update();
        if (mStations.EveryoneReached()) return call->SignalSuccess();
        if (Time::GetTime() > mDeadline) return call->SignalFailure(qResult::kTimeout);
        SetToWaiting(kPeriod);
    }

private:
    const uint32_t mCall;
    StationProbeList& mStations;
    const Time mDeadline;
};

// ---- The client

NATTraversalClient::NATTraversalClient() : ServiceClient(3) {}

NATTraversalClient::~NATTraversalClient() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mNetwork->GetNATTraversalEngine().UnregisterRelay();
    mNetwork->GetNATTraversalEngine().UnregisterEcho();
    mNetwork->GetConnectivityManager().UnregisterConnectivityTester();
    UnregisterProtocols(); // while the relay that they call is there
}

bool NATTraversalClient::IsConnected() const {
    const EndPoint* connection = GetConnection(NATTraversalProtocol::kID);
    return connection && connection->IsConnected();
}

void NATTraversalClient::ConnectionStateHasChanged() {
    ServiceClient::ConnectionStateHasChanged();
    const EndPoint* connection = GetConnection(NATTraversalProtocol::kID);
    mEchoURL = StationURL();
    if (connection) {
        mEchoURL.SetURLType(StationURL::kUDP);
        mEchoURL.SetInetAddress(connection->GetURL().GetInetAddress());
    }
    NATTraversalEngine& engine = mNetwork->GetNATTraversalEngine();
    engine.SetLocalCID(connection ? GetCredentials()->GetConnectionID() : 0);
    engine.RegisterRelay(*this);
    engine.RegisterEcho(*this);
    mNetwork->GetConnectivityManager().RegisterConnectivityTester(*this);
}

// ---- For the engine. Nobody waits for the lobby's answers.

void NATTraversalClient::RelayProbeRequest(std::span<const StationURL> stations) {
    ProtocolCallContext call;
    mProtocol->Call(call, NATTraversalProtocol::kRequestProbeInitiation, {},
                    {stations.begin(), stations.end()});
}

void NATTraversalClient::RelayProbeRequest(std::span<const StationURL> stations, const StationURL& target) {
    ProtocolCallContext call;
    mProtocol->Call(call, NATTraversalProtocol::kRequestProbeInitiationExt, {},
                    {stations.begin(), stations.end()}, target);
}

void NATTraversalClient::PrepareMessage(const Buffer& received, Buffer& answer, StationURL& to) {
    PacketOut packet(nullptr, Packet::USER, 0, MakeRef<Buffer>(received));
    packet.source = packet.destination = VirtualPort(Stream::kNATEcho, 1);
    ByteStream datagram;
    packet.Pack(datagram);
    answer = datagram.GetBuffer();
    to = mEchoURL;
}

bool NATTraversalClient::ProbeStations(CallContext& call, StationProbeList& stations, uint32_t timeout) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mNetwork->GetConnectivityManager().InitiateProbes(stations);
    if (!call.InitiateCall()) return false;
    Scheduler::GetInstance()->Queue(MakeRef<JobWaitForProbes>(call.GetIdentifier(), stations, timeout));
    return true;
}

// ---- Its server

NATTraversalClient::ProbeServer::ProbeServer(NATRelayInterface& relay)
    : ServerProtocol(kAnswersUnknown), mRelay(relay) {
    SetProtocolID(NATTraversalProtocol::kID);
    Serve(NATTraversalProtocol::kRequestProbeInitiation, &ProbeServer::RequestProbeInitiation);
    Serve(NATTraversalProtocol::kInitiateProbe, &ProbeServer::InitiateProbe);
    Serve(NATTraversalProtocol::kRequestProbeInitiationExt, &ProbeServer::RequestProbeInitiationExt);
}

} // namespace Nimbrel
