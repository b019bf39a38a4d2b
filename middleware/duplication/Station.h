#pragma once

// A process that takes part in a session, as an object that all the others have too. Each station masters its
// own object, and sends whatever it has to say to another one through that one's.
//
//     Station* me = Station::GetLocalInstance();
//     station->Send(message, EndPoint::kReliable);

#include "middleware/duplication/MessageBundle.h"
#include "middleware/duplication/RootDO.h"
#include "middleware/duplication/StationDataSets.h"

#include <atomic>

namespace Nimbrel {

class Station : public RootDO {
public:
    static const DOFace kFace;

    Station();
    ~Station() override;

    // ---- Who is who. A station's id is that of its object.

    static DOHandle GetLocalStation(); // null outside of a session
    static void SetLocalStation(DOHandle station);
    static Station* GetLocalInstance();     // null until its object is here
    static Station* Find(DOHandle station); // also one that has been deleted and is still in use
    static void ForEach(const std::function<void(Station&)>& work); // without those
    static uint32_t ConvertDOHandleToID(DOHandle station) { return station.GetDOID(); }
    static DOHandle ConvertIDToDOHandle(uint32_t id) { return DOHandle::Of(StationHandle::kClassID, id); }

    bool IsLocal() const { return GetHandle() == GetLocalStation(); }
    bool IsAPeer() const { return !IsLocal(); }
    uint32_t GetStationID() const { return GetHandle().GetDOID(); }

    // ---- Its place in the session

    enum _State : uint16_t { kNone, kJoining, kCreatingSession, kParticipating, kLeaving, kFailed };
    _State GetState() const { return _State(mState.mState); }
    void SetState(_State state);
    void LeaveSessionNormally() { SetState(kLeaving); }
    bool IsGone() const { return GetState() >= kLeaving; }

    // Whether it is to have a duplica of an object that goes to everybody.
    bool DiscoversGlobalObject(const DuplicatedObject& object) const;

    // ---- What is known of it

    void InitIdentification(const StationIdentification& identification) { mIdentification = identification; }
    void InitLocalStationInfo(); // how to reach it, and its machine
    ConnectionInfo& GetConnectionInfo() { return mConnectionInfo; }
    bool URLsAreInitialized() const { return mConnectionInfo.mURLInitialized; }
    void SetURLsInitialized(); // and tells the others
    void RenewURLs();          // likewise, of this station
    qVector<StationURL> GetStationURLs() const;
    uint32_t GetMachineUniqueID() const { return mInfo.mMachineUID; }
    uint32_t GetProcessType() const { return mIdentification.mProcessType; }

    // ---- The connection to it

    void SetConnection(EndPoint* endPoint);
    EndPoint* GetEndPoint() const { return mEndPoint.Get(); }
    Ref<EndPoint> ReleaseConnection();
    bool IsConnected() const;
    bool IsFaulty() const;

    bool Send(Message& message, uint32_t flags); // those of EndPoint::_Send
    qResult FlushBundle(bool flushStream);
    static void FlushAllBundles();

    // Whether all that it had sent before its disconnection has been processed.
    void SetAtEOS() { mAtEOS = true; }
    void ClearAtEOS() { mAtEOS = false; }
    bool AtEOS() const { return mAtEOS; }

    // ---- Its failure

    bool SignalFault(bool now); // false when there is no connection to fail
    void SignalAsFaulty(uint32_t reason);
    bool TestAndSetFaultFlag(); // whether somebody else deals with it already
    void ReleaseSystemReferences();
    static void InitiateFaultProcessingForStation(DOHandle station, uint32_t reason);

    // ---- Called by its operations

    bool ValidOperation(const DOOperation& operation) override;
    void OperationBegin(DOOperation& operation) override;
    void OperationEnd(DOOperation& operation) override;

private:
    static bool ValidateTransition(_State from, _State to);
    qResult SendRemoteMessage(Message& message, uint32_t flags);
    void TellAllThatItIsFaulty(uint32_t reason);
    void StateIsUpdated();
    void Leave();

    ConnectionInfo mConnectionInfo;
    StationIdentification mIdentification;
    StationInfo mInfo;
    StationState mState;

    Ref<EndPoint> mEndPoint;
    MessageBundle mReliableBundle, mOtherBundle;
    bool mAtEOS = false;
    std::atomic<bool> mFaultFlag = false;
    _State mPreviousState = kNone; // before the current operation
    bool mWasOrphan = false;       // likewise
};

} // namespace Nimbrel
