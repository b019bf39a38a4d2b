#pragma once

// Tells the lobby where this station can be reached, and asks where others can.

#include "middleware/lobby/SecureConnectionProtocol.h"
#include "middleware/lobby/ServiceClient.h"

namespace Nimbrel {

class SecureConnectionClient : public ServiceClient {
public:
    SecureConnectionClient() : ServiceClient(2) {}

    // What the lobby says to the station's URLs.
    struct Registration {
        qResult mResult;
        uint32_t mConnectionID = 0;
        StationURL mPublicURL; // at which it sees the station
    };

    // The custom data goes along unless it is empty. The results must have a place until the call is over.
    bool RegisterURLsEx(ProtocolCallContext& call, const AnyObject& customData, Registration& registration);
    bool RequestConnectionData(ProtocolCallContext& call, uint32_t connectionID, uint32_t principalID,
                               qVector<ConnectionData>* stations);
    bool RequestURLs(ProtocolCallContext& call, uint32_t principalID, qVector<StationURL>* urls);

private:
    bool RegisterProtocols() override { return RegisterProtocol(mProtocol); }
    qVector<StationURL> GetLocalURLs() const;

    const Ref<ClientProtocol> mProtocol = MakeProtocol(SecureConnectionProtocol::kID);
};

} // namespace Nimbrel
