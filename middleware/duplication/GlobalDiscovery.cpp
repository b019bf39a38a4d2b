#include "middleware/duplication/GlobalDiscovery.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"

namespace Nimbrel {

bool GlobalDiscoveryExtension::BeginInitialization() {
    DOCore::GetInstance()->GetOperationManager().RegisterCallback(mDiscovery);
    return true;
}

void GlobalDiscovery::CallMethod(Operation& operation) {
    const uint32_t type = operation.GetType();
    const bool brings = type == DOOperation::kAddToStore || type == DOOperation::kChangeMasterStation;
    if (!brings && type != DOOperation::kUpdateDataSet) return;
    DuplicatedObject* object = DuplicatedObject::Find(static_cast<DOOperation&>(operation).GetTarget());
    if (!object) return;

    Station* station = Station::Find(object->GetHandle());
    if (station && (!brings || station->IsADuplica())) {
        if (Session::GetRole() == Session::kMaster) BootstrapDiscovery(*station);
        ProcessNewSubscriber(*station);
    }
    if (brings && object->IsGlobal() && object->IsADuplicationMaster()) ProcessNewPublisher(*object);
}

void GlobalDiscovery::ProcessNewSubscriber(Station& station) {
    if (station.IsLocal() || !station.IsConnected()) return;
    DOSelections::ForEach<RootDO>([&](RootDO& object) {
        if (object.IsGlobal() && object.IsADuplicationMaster()) ProcessPSPair(object, station);
    });
}

void GlobalDiscovery::ProcessNewPublisher(DuplicatedObject& object) {
    Station::ForEach([&](Station& station) {
        if (station.IsADuplica()) ProcessPSPair(object, station);
    });
}

void GlobalDiscovery::ProcessPSPair(DuplicatedObject& object, Station& station) {
    if (object.IsDuplicatedOn(station.GetHandle()) || !station.DiscoversGlobalObject(object)) return;
    ChangeDupSetOperation addition(Station::GetLocalStation(), object.GetHandle(), station.GetHandle(), true,
                                   ChangeDupSetOperation::kOrdinary);
    object.ExecuteOperation(addition);
}

// The session's master introduces a station that takes part to all that already do.
void GlobalDiscovery::BootstrapDiscovery(Station& station) {
    const auto takesPart = [](const Station& other) { return other.GetState() == Station::kParticipating; };
    if (!takesPart(station) || station.GetMasterStation() != station.GetHandle()) return;
    const DOHandle local = Station::GetLocalStation();
    Station::ForEach([&](Station& other) {
        if (!other.IsADuplica() || !takesPart(other) || &other == &station) return;
        station.AddDuplicaLocation(local, {other.GetHandle()}, false, {});
        other.AddDuplicaLocation(local, {station.GetHandle()}, false, {});
    });
}

} // namespace Nimbrel
