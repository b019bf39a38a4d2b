#pragma once

// Decides which stations may connect to this one. A request is 8 bytes: the station that connects, null while
// it is still to join, and the one that it wants.

#include "middleware/duplication/DOHandle.h"
#include "middleware/transport/ConnectionManager.h"

namespace Nimbrel {

class StationConnectionManager : public ConnectionManager {
public:
    // How stations reach each other: each directly, all through the session's master, or either way.
    enum _Topology { kMesh, kStar, kMixed };
    static inline _Topology s_Topology = kMesh;

    static StationConnectionManager* GetInstance(); // null without a DOCore

    explicit StationConnectionManager(EndPointEventHandler& handler);

    static Ref<Buffer> CreateRequest(DOHandle target); // from this station
    static void CompleteURL(StationURL& url);          // so that it leads to the stream of stations

    void DenyIncomingConnectionsFromNewStation() { mAcceptsNewStations = false; }
    void SetIsDisconnectingFromSession(bool disconnecting) { mIsDisconnecting = disconnecting; }
    bool IsDisconnectingFromSession() const { return mIsDisconnecting; }

    void Receive(ConnectionOrientedStream& stream, Buffer& message, const StationURL& from) override;

protected:
    bool FilterConnectionRequest(ConnectionOrientedStream& stream, const StationURL& url, Buffer& request,
                                 EndPoint& endPoint) override;

private:
    bool MayConnect(DOHandle station, const ConnectionOrientedStream& stream, const EndPoint& endPoint) const;

    bool mAcceptsNewStations = true;
    bool mIsDisconnecting = false;
};

} // namespace Nimbrel
