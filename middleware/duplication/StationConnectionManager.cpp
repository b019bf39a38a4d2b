#include "middleware/duplication/StationConnectionManager.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/JobConnectStation.h"
#include "middleware/duplication/JobJoinSession.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/SessionDiscoveryTable.h"

namespace Nimbrel {

StationConnectionManager* StationConnectionManager::GetInstance() {
    DOCore* core = DOCore::GetInstance();
    return core ? &core->GetConnectionManager() : nullptr;
}

StationConnectionManager::StationConnectionManager(EndPointEventHandler& handler)
    : ConnectionManager(handler, s_Topology != kStar, s_Topology != kMesh) {
    SetAcceptConnections(true);
}

struct ConnectionRequest {
    DOHandle mStation;
    DOHandle mTarget;
};

Ref<Buffer> StationConnectionManager::CreateRequest(DOHandle target) {
    ByteStream request;
    request << Station::GetLocalStation().mValue << target.mValue;
    return &request.GetBuffer();
}

void StationConnectionManager::CompleteURL(StationURL& url) {
    constexpr uint8_t kStreamID = 1;
    if (!url.GetPortNumber()) url.SetPortNumber(RootTransport::GetWellKnownPortNumber());
    url.SetStreamType(Stream::kDO);
    url.SetStreamID(kStreamID);
}

bool StationConnectionManager::FilterConnectionRequest(ConnectionOrientedStream& stream, const StationURL&,
                                                       Buffer& request, EndPoint& endPoint) {
    ByteStream data(MakeRef<Buffer>(request));
    const DOHandle station{data.Extract<uint32_t>()};
    const DOHandle target{data.Extract<uint32_t>()};
    const DOHandle local = Station::GetLocalStation();
    const bool isForAnother = target && local && target != local;
    if (data.HasFailed() || isForAnother) return false;
    if (station && !MayConnect(station, stream, endPoint)) return false;
    if (station) endPoint.SetConnectionID(station.mValue);
    request.Clear();
    return true;
}

// Whether that end point can be the station that it says it is. From then on its messages are that station's.
bool StationConnectionManager::MayConnect(DOHandle station, const ConnectionOrientedStream& stream,
                                          const EndPoint& endPoint) const {
    const DOHandle local = Station::GetLocalStation();
    const StationManager& stations = *StationManager::GetInstance();
    const bool isStation = station.GetDOClassID() == StationHandle::kClassID && station.GetDOID();
    if (!isStation || station == local || stations.StationIsDead(station)) return false;

    // While this station joins, it deals with nobody but the one that it has asked: it has nothing to say
    // yet.
    const JobJoinSession* join = ObjDupProtocol::GetInstance()->GetJoinJob();
    if (join || !local) return join && join->GetEndPoint() == &endPoint;

    const EndPoint* bearer = stream.FindEndPointByCID(station.mValue);
    if (bearer && bearer != &endPoint && bearer->PeerIsConnected()) return false;

    const bool isKnown = Station::Find(station);
    if (Session::GetRole() == Session::kMaster) return isKnown; // it has made all of them
    return mAcceptsNewStations || isKnown || stations.GetLatestConnectionJob(station);
}

void StationConnectionManager::Receive(ConnectionOrientedStream&, Buffer& message, const StationURL& from) {
    const ContextScope context(GetInstanceContext());
    DOCore::GetInstance()->GetSessionDiscoveryTable().ReceiveMessage(message, from);
}

} // namespace Nimbrel
