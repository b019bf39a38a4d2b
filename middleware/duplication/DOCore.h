#pragma once

// The root of a station's duplicated objects: it owns every service that they need, and says whether the
// station works, is leaving or has broken down. The facade creates it when the game goes online, and deletes
// it at the end.
//
//     DOCore* core = DOCore::GetInstance(); // null without a facade

#include "middleware/duplication/StationDataSets.h"
#include "middleware/runtime/Instance.h"
#include "middleware/runtime/Operation.h"
#include "middleware/runtime/SystemComponent.h"
#include "middleware/transport/Network.h"

#include <memory>

namespace Nimbrel {

class BundlingPolicy;
class DOSelections;
class ObjDupProtocol;
class PRUDPStream;
class SafetyExecutive;
class SessionDiscoveryTable;
class StationConnectionManager;
class StationManager;
class UserDOSubset;

class DOCore : public RootObject, public PseudoSingleton<DOCore> {
public:
    DOCore();
    ~DOCore();

    void QueuePeriodicJobs();
    void CancelPeriodicJobs();

    // ---- Its state

    void SetToReadyState() { mState->Initialize(); } // the station belongs to a session
    void SetToTerminatingState() { mState->SetState(SystemComponent::Terminating, true); }
    void SetToTerminatedState() { mState->SetState(SystemComponent::Terminated, true); }
    void SetToCorruptedState() { mState->SetState(SystemComponent::Faulty); }
    bool IsTerminated() const { return mState->GetState() == SystemComponent::Terminated; }
    bool IsCorrupted() const { return mState->GetState() == SystemComponent::Faulty; }
    bool HasStartedTermination() const; // also once it is over, or corrupted

    void TraceSystemState() const;

    // ---- Its services

    SafetyExecutive& GetSafetyExecutive() { return *mSafetyExecutive; }
    BundlingPolicy& GetBundlingPolicy() { return *mBundlingPolicy; }
    StationManager& GetStationManager() { return *mStationManager; }
    DOSelections* GetDOSelections() { return mDOSelections.get(); } // null while the core goes
    PRUDPStream& GetStream() { return *mStream; }
    ObjDupProtocol& GetProtocol() { return *mProtocol; }
    StationConnectionManager& GetConnectionManager() { return *mConnectionManager; }
    SessionDiscoveryTable& GetSessionDiscoveryTable() { return *mSessionDiscoveryTable; }
    OperationManager& GetOperationManager() { return mOperationManager; }
    UserDOSubset& GetUserDOs() { return *mUserDOs; }
    StationIdentification& GetLocalIdentification() { return mLocalIdentification; }

    // These only have a state. Joins are processed while the first is in use, faults while the second is.
    SystemComponent& GetJoinState() { return *mJoinState; }
    SystemComponent& GetFaultState() { return *mFaultState; }

    // What has to be ready before this station takes part in a session.
    SystemComponentGroup& GetSessionComponents() { return *mSessionComponents; }

private:
    Network::Reference mNetwork;
    OperationManager mOperationManager;
    StationIdentification mLocalIdentification;
    Ref<SystemComponent> mState = MakeRef<SystemComponent>("DOCore state");
    Ref<SystemComponent> mJoinState = MakeRef<SystemComponent>("Join processing");
    Ref<SystemComponent> mFaultState = MakeRef<SystemComponent>("Fault processing");
    Ref<SystemComponentGroup> mSessionComponents = MakeRef<SystemComponentGroup>("Session");
    std::unique_ptr<SafetyExecutive> mSafetyExecutive;
    std::unique_ptr<BundlingPolicy> mBundlingPolicy;
    std::unique_ptr<PRUDPStream> mStream;
    Ref<StationManager> mStationManager;
    Ref<UserDOSubset> mUserDOs;
    std::unique_ptr<DOSelections> mDOSelections;
    std::unique_ptr<ObjDupProtocol> mProtocol;
    std::unique_ptr<StationConnectionManager> mConnectionManager;
    std::unique_ptr<SessionDiscoveryTable> mSessionDiscoveryTable;
};

} // namespace Nimbrel
