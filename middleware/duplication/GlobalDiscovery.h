#pragma once

// Sees to it that every station of a session gets the objects that all are to have, and that the stations
// learn of each other. It watches the operations on objects for whatever brings a new station or a new
// object.

#include "middleware/runtime/Operation.h"
#include "middleware/runtime/SystemComponent.h"

namespace Nimbrel {

class DuplicatedObject;
class RootDO;
class Station;

class GlobalDiscovery : public OperationCallback {
public:
    GlobalDiscovery() : OperationCallback(500) {} // right after an operation
    void CallMethod(Operation& operation) override;

private:
    static void ProcessNewSubscriber(Station& station);
    static void ProcessNewPublisher(DuplicatedObject& object);
    static void BootstrapDiscovery(Station& station);
    static void ProcessPSPair(DuplicatedObject& object, Station& station);
};

class GlobalDiscoveryExtension : public SystemComponent {
public:
    GlobalDiscoveryExtension() : SystemComponent("GlobalDiscovery extension") {}

protected:
    bool BeginInitialization() override;

private:
    GlobalDiscovery mDiscovery;
};

} // namespace Nimbrel
