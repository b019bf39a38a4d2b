#include "middleware/lobby/SecureEndPoint.h"

#include "middleware/lobby/JobConnectSecureEndPoint.h"
#include "middleware/lobby/SecureStream.h"
#include "middleware/lobby/StreamManager.h"
#include "middleware/transport/TransportResult.h"

namespace Nimbrel {

SecureEndPoint::SecureEndPoint(SecureStream& stream, const StationURL& url) : EndPoint(&stream, url) {}

SecureEndPoint::~SecureEndPoint() {
    if (mAssociated) StreamManager::Leave(std::move(mAssociated));
}

void SecureEndPoint::SetAssociatedEndPoint(Ref<EndPoint> endPoint) {
    mAssociated = std::move(endPoint);
    mAssociated->RegisterEventHandler(GetEventHandler()); // which the connection manager's connections have
}

qResult SecureEndPoint::RegisterEventHandler(EndPointEventHandler* handler) {
    const qResult result = EndPoint::RegisterEventHandler(handler);
    return result && mAssociated ? mAssociated->RegisterEventHandler(handler) : result;
}

qResult SecureEndPoint::_Connect(Ref<Buffer>, Ref<Buffer>, Callback callback, uint32_t timeout) {
    const bool waits = !callback;
    const auto job = MakeRef<JobConnectSecureEndPoint>(*this, std::move(callback), timeout);
    Scheduler::GetInstance()->Queue(job);
    if (!waits) return qResult::kSuccess;
    return job->WaitForCompletion(timeout) ? job->GetResult() : kNotInTime;
}

qResult SecureEndPoint::_Disconnect(Callback callback, uint32_t timeout) {
    if (!mAssociated) return kConnectionFailure;
    if (!callback) {
        const qResult result = mAssociated->_Disconnect(nullptr, timeout);
        CompleteClose();
        return result;
    }
    return mAssociated->_Disconnect(
        [self = Ref<SecureEndPoint>(this), callback = std::move(callback)](EndPoint&, qResult result) {
            self->CompleteClose();
            callback(*self, result);
        },
        timeout);
}

qResult SecureEndPoint::_Send(Ref<Buffer> message, uint32_t options) {
    return mAssociated ? mAssociated->_Send(std::move(message), options) : kConnectionFailure;
}

void SecureEndPoint::CompleteClose() {
    SetPrincipalID(0);
    SetConnectionID(0);
    if (!mAssociated) return;
    const Ref<EndPoint> associated = std::move(mAssociated);
    associated->SetPrincipalID(0);
    associated->SetConnectionID(0);
    CallContextRegister::GetInstance()->CancelCallContexts(associated.Get(), 0);
}

} // namespace Nimbrel
