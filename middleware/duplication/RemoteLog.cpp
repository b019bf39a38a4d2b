#include "middleware/duplication/RemoteLog.h"

#include "middleware/duplication/ProtocolRequestBroker.h"
#include "middleware/runtime/Scheduler.h"

namespace Nimbrel {

RemoteLogDeviceServer::RemoteLogDeviceServer(ProtocolRequestBroker& broker) {
    SetProtocolID(kProtocolID);
    Serve(kLog, &RemoteLogDeviceServer::Log);
    broker.RegisterProtocol(*this);
}

void LogToClientController::Accumulate() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (auto* device = LogDeviceInterface::s_pInstance) device->Accumulate();
}

void LogToClientController::Flush(EndPoint* endPoint) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    auto* device = LogDeviceInterface::s_pInstance;
    if (device && endPoint && device->HasAccumulated()) device->Send(*endPoint);
}

} // namespace Nimbrel
