#include "server/ConnectionService.h"

#include "middleware/lobby/NintendoManagementProtocol.h"
#include "server/Lobby.h"

#include <algorithm>

namespace LobbyServer {

using namespace Nimbrel;

ConnectionService::ConnectionService(Lobby& lobby) : HallService(lobby, SecureConnectionProtocol::kID) {
    Serve(SecureConnectionProtocol::kRegister, &ConnectionService::Register);
    Serve(SecureConnectionProtocol::kRegisterEx, &ConnectionService::RegisterEx);
    Serve(SecureConnectionProtocol::kRequestConnectionData, &ConnectionService::RequestConnectionData);
    Serve(SecureConnectionProtocol::kRequestURLs, &ConnectionService::RequestURLs);
}

// ---- Registering

// Where the server sees the caller, which is where others will. Whoever plays on the server's own machine is
// seen at an address that is of no use to others: their own word counts.
static StationURL Observe(const EndPoint& endPoint, const qVector<StationURL>& urls) {
    constexpr uint32_t kLoopback = 127;
    const InetAddress& address = endPoint.GetURL().GetInetAddress();
    StationURL observed;
    observed.SetSQConnectionID(endPoint.GetConnectionID());
    if (address.GetAddress() >> 24 == kLoopback && !urls.empty()) {
        observed.SetInetAddress(urls.front().GetInetAddress());
        return observed;
    }
    observed.SetInetAddress(address);
    const bool isDirect =
        std::ranges::any_of(urls, [&](const auto& url) { return url.GetInetAddress() == address; });
    observed.SetParamValue(StationURL::s_szTypeField,
                           isDirect ? StationURL::kPublic : StationURL::kPublic | StationURL::kTranslated);
    return observed;
}

ConnectionService::Registration ConnectionService::Register(const qVector<StationURL>& urls) {
    constexpr size_t kMost = 8;
    Visitor& caller = GetCaller();
    caller.mURLs.clear();
    for (StationURL url : urls) {
        if (!url.IsValid() || url.GetInetAddress().GetAddress() == 0 || caller.mURLs.size() == kMost)
            continue;
        url.SetSQConnectionID(caller.mConnectionID);
        caller.mURLs.push_back(std::move(url));
    }
    caller.mObservedURL = Observe(*caller.mEndPoint, caller.mURLs);
    caller.mIsOnline = true;
    return {qResult::kSuccess, caller.mConnectionID, caller.mObservedURL};
}

ConnectionService::Registration ConnectionService::RegisterEx(const qVector<StationURL>& urls,
                                                              const AnyObject& data) {
    NintendoToken token;
    if (data.Is(NintendoToken::kType) && data.Read(token)) GetCaller().mToken = DigestOf(token.mToken);
    return Register(urls);
}

// ---- Asking

std::tuple<bool, qVector<StationURL>> ConnectionService::RequestURLs(uint32_t, uint32_t principal) {
    Visitor* player = mLobby.mVisitors.FindPlayer(principal);
    if (!player || !mLobby.mBands.PlaysWith(GetCaller().mPrincipalID, principal))
        return Refuse(kAccessDenied);
    qVector<StationURL> urls = player->mURLs;
    if (player->mObservedURL.GetType() != 0) urls.push_back(player->mObservedURL); // else it is one of them
    return {true, std::move(urls)};
}

std::tuple<bool, qVector<ConnectionData>> ConnectionService::RequestConnectionData(uint32_t,
                                                                                   uint32_t principal) {
    const auto [isFound, urls] = RequestURLs(0, principal);
    qVector<ConnectionData> stations;
    for (const StationURL& url : urls) stations.push_back({url, url.GetSQConnectionID()});
    return {isFound, std::move(stations)};
}

} // namespace LobbyServer
