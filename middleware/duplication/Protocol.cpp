#include "middleware/duplication/Protocol.h"

#include "middleware/duplication/ProtocolRequestBroker.h"

namespace Nimbrel {

Protocol::~Protocol() {
    if (mBroker) mBroker->UnregisterProtocol(*this);
}

CallProtocolMethodOperation* Protocol::GetCurrentOperation() const {
    return mBroker ? mBroker->GetCurrentOperation() : nullptr;
}

void Protocol::SetIncomingConnection(EndPoint* connection) {
    if (mUsesLoopback && !connection) return;
    mUsesLoopback = false;
    mIncomingConnection = connection;
    mCallerPID = connection ? connection->GetPrincipalID() : 0;
    mCallerCID = connection ? connection->GetConnectionID() : 0;
}

void Protocol::UseLocalLoopback(uint32_t principal, uint32_t connection) {
    mUsesLoopback = true;
    mIncomingConnection = nullptr;
    mCallerPID = principal;
    mCallerCID = connection;
}

bool Protocol::BeginInitialization() {
    if (FlagIsSet(kRegistersItself) && mBroker) mBroker->RegisterProtocol(*this);
    return true;
}

bool Protocol::BeginTermination() {
    if (FlagIsSet(kRegistersItself) && mBroker) mBroker->UnregisterProtocol(*this);
    return true;
}

} // namespace Nimbrel
