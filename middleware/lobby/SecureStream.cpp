#include "middleware/lobby/SecureStream.h"

#include "middleware/lobby/KerberosAuthentication.h"
#include "middleware/lobby/StreamManager.h"

namespace Nimbrel {

SecureStream::SecureStream(StreamManager& streamManager)
    : ConnectionOrientedStream(Stream::kSQSecure, nullptr), mStreamManager(streamManager) {}

SecureStream::~SecureStream() {
    for (SecureEndPoint* endPoint : mEndPoints) Abandon(*endPoint);
}

// ---- End points

Ref<EndPoint> SecureStream::OpenEndPoint(const StationURL& url) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!url.IsValid()) return nullptr;
    return *mEndPoints.insert(new SecureEndPoint(*this, url)).first;
}

void SecureStream::CloseEndPoint(EndPoint& endPoint) {
    if (endPoint.IsInUse()) return;
    mEndPoints.erase(static_cast<SecureEndPoint*>(&endPoint));
    delete &endPoint;
}

EndPoint* SecureStream::FindEndPointByCID(uint32_t id) const {
    return mStreamManager.GetStream().FindEndPointByCID(id);
}
EndPoint* SecureStream::FindEndPointByPID(uint32_t id) const {
    return mStreamManager.GetStream().FindEndPointByPID(id);
}
unsigned SecureStream::GetEndPointNumber() const { return mStreamManager.GetStream().GetEndPointNumber(); }

qResult SecureStream::Send(const StationURL&, Ref<Buffer>) { return qResult(0x80050001); }

// ---- This player

qVector<StationURL> SecureStream::GetLocalURLs() const {
    if (!mCredentials || !mCredentials->GetPrincipalID() || !mCredentials->GetConnectionID()) return {};
    StationURL url;
    url.SetURLType(StationURL::kPRUDPS);
    url.SetPrincipalID(mCredentials->GetPrincipalID());
    url.SetConnectionID(mCredentials->GetConnectionID());
    return {url};
}

bool SecureStream::FilterIncomingConnection(const Buffer& request, Buffer& reply, EndPoint& endPoint) {
    if (!mCredentials) return false;
    uint32_t connectionID = 0;
    const Ref<Ticket> ticket = KerberosAuthentication::ValidateConnectionRequest(
        request, reply, mAuthenticationClient.GetTicketManager().GetCipher(), mCredentials->GetPrincipalID(),
        connectionID);
    if (!ticket) return false;
    endPoint.SetPrincipalID(ticket->GetSource());
    endPoint.SetConnectionID(connectionID);
    return true;
}

} // namespace Nimbrel
