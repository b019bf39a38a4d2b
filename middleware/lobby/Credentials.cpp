#include "middleware/lobby/Credentials.h"

#include "middleware/lobby/StreamManager.h"
#include "middleware/lobby/TicketGrantingProtocol.h"

#include <algorithm>

namespace Nimbrel {

Credentials::Credentials(uint32_t principalID, std::unique_ptr<StreamManager> streamManager)
    : mPrincipalID(principalID), mStreamManager(std::move(streamManager)) {}

Credentials::~Credentials() { Logout(); }

EndPoint* Credentials::GetConnection(uint8_t protocolID) const {
    if (protocolID == 0) return nullptr;
    if (protocolID == TicketGrantingProtocol::kID) return GetAuthenticationConnection();
    const bool isSpecial = std::ranges::find(mSpecialProtocols, protocolID) != mSpecialProtocols.end();
    return isSpecial ? GetSpecialSecureConnection() : GetSecureConnection();
}

bool Credentials::Owns(const EndPoint& endPoint) const {
    const auto runsOver = [&](const Ref<EndPoint>& connection) {
        return connection && connection->GetPlainEndPoint() == &endPoint;
    };
    return runsOver(mAuthenticationConnection) || runsOver(mSecureConnection) ||
           runsOver(mSpecialSecureConnection);
}

std::unique_ptr<StreamManager> Credentials::MarkInvalid() { return std::move(mStreamManager); }

void Credentials::Logout() {
    mStreamManager = nullptr;
    mPrincipalID = mConnectionID = 0;
    mAuthenticationConnection = mSecureConnection = mSpecialSecureConnection = nullptr;
    mSpecialProtocols.clear();
    mName.clear();
}

} // namespace Nimbrel
