#include "middleware/transport/EndPoint.h"

#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/ConnectionOrientedStream.h"
#include "middleware/transport/TransportAdapter.h"

namespace Nimbrel {

EndPoint::~EndPoint() {
    SetConnectionID(0);
    SetPrincipalID(0);
    TransportAdapter::GetRegistered().ReleaseAddress(mURL);
}

void EndPoint::Open() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    ++mUseCount;
}

void EndPoint::Close() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    --mUseCount;
    if (mStream)
        mStream->CloseEndPoint(*this);
    else if (mUseCount == 0)
        delete this;
}

qResult EndPoint::RegisterEventHandler(EndPointEventHandler* handler) {
    if (mEventHandler) return qResult::kAlreadyRegistered;
    mEventHandler = handler;
    return qResult::kSuccess;
}

void EndPoint::SetConnectionID(uint32_t id) {
    if (mStream) mStream->mConnectionIDs.Rename(*this, mConnectionID, id);
    mConnectionID = id;
}

void EndPoint::SetPrincipalID(uint32_t id) {
    if (mStream) mStream->mPrincipalIDs.Rename(*this, mPrincipalID, id);
    mPrincipalID = id;
}

} // namespace Nimbrel
