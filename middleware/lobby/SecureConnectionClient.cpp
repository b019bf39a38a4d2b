#include "middleware/lobby/SecureConnectionClient.h"

#include "middleware/lobby/StreamManager.h"

namespace Nimbrel {

// Others reach this station's lobby stream at them.
qVector<StationURL> SecureConnectionClient::GetLocalURLs() const {
    const uint8_t streamID = GetCredentials()->GetStreamManager()->GetStream().GetStreamID();
    qVector<StationURL> urls = Network::GetInstance()->GetLocalURLs();
    for (StationURL& url : urls) url.SetStreamID(streamID);
    return urls;
}

bool SecureConnectionClient::RegisterURLsEx(ProtocolCallContext& call, const AnyObject& customData,
                                            Registration& registration) {
    using namespace SecureConnectionProtocol;
    const std::tuple results{&registration.mResult, &registration.mConnectionID, &registration.mPublicURL};
    if (customData.GetType().empty()) return mProtocol->Call(call, kRegister, results, GetLocalURLs());
    return mProtocol->Call(call, kRegisterEx, results, GetLocalURLs(), customData);
}

bool SecureConnectionClient::RequestConnectionData(ProtocolCallContext& call, uint32_t connectionID,
                                                   uint32_t principalID, qVector<ConnectionData>* stations) {
    return mProtocol->Call(call, SecureConnectionProtocol::kRequestConnectionData, {nullptr, stations},
                           connectionID, principalID);
}

bool SecureConnectionClient::RequestURLs(ProtocolCallContext& call, uint32_t principalID,
                                         qVector<StationURL>* urls) {
    return mProtocol->Call(call, SecureConnectionProtocol::kRequestURLs, {nullptr, urls}, 0, principalID);
}

} // namespace Nimbrel
