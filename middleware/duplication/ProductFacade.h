#pragma once

// Brings up all that a station needs to share objects, and takes it down again.
//
//     Fenlo facade(RegisterGameClasses);
//     Session::CreateSession("Friday", true);
//     ...
//     facade.Terminate(call); // the call ends when this station has left in good order

#include "middleware/duplication/DOCore.h"
#include "middleware/runtime/CallContext.h"
#include "middleware/runtime/Job.h"
#include "middleware/transport/LANSessionDiscovery.h"

namespace Nimbrel {

class JobTerminateFacade;

class Fenlo : public RootObject, public PseudoSingleton<Fenlo> {
public:
    // The function registers the program's own classes, which all stations must have alike. A second facade
    // of one instance does nothing at all.
    explicit Fenlo(void (*registerClasses)() = nullptr);
    ~Fenlo(); // leaves first, or ends a departure that is under way without waiting for it

    bool Terminate(CallContext& call); // once; false: not any more
    bool Terminate();                  // waits for the end

private:
    friend JobTerminateFacade;

    void TearDown();

    Core::Reference mCore;
    Network::Reference mNetwork;
    const bool mIsValid = IsRegistered();
    bool mIsTerminating = false;
    std::unique_ptr<DOCore> mDOCore;
    std::unique_ptr<LANSessionDiscovery> mLANDiscovery;
    Ref<SystemComponentGroup> mDOCoreGroup;
    Ref<JobTerminateFacade> mTerminationJob;
};

} // namespace Nimbrel
