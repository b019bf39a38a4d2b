#pragma once

// Lets another station into the session: the session's master checks it, makes its object, welcomes it and
// hands that object over, and then waits until it takes part. Any other station names the master instead.

#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/DuplicatedObject.h"
#include "middleware/duplication/SessionOperation.h"
#include "middleware/runtime/Job.h"
#include "middleware/runtime/SystemComponent.h"

#include <optional>

namespace Nimbrel {

class Station;

class JobProcessJoinRequest : public StepSequenceJob {
public:
    JobProcessJoinRequest(EndPoint& endPoint, const JoinRequestMsg& request);
    ~JobProcessJoinRequest() override;

    static bool IsUnderWay(const EndPoint& endPoint); // for a station that asks again

    // When set, a joiner is told about the others only once all of them can say where they are.
    static inline bool s_bWaitInitializedURLsToJoin = false;

private:
    // ---- The steps
    void CheckStationState();
    void AuthenticateRequest();
    void CreateStation();
    void ApproveJoinOperation();
    void InitiateConnection();
    void CompleteConnection();
    void WaitValidURLs();
    void SendWelcomeMessage();
    void DuplicateOnSessionMaster();
    void WaitForParticipating();
    void JoinDenied();
    void TransitiveJoinAttempt();
    void JoinFailed();

    void CheckExceptions() override;
    bool IsNearlyIn();
    Station* GetStation() const; // null before it is made
    void Answer(Message& response);
    void DropStation();

    const Ref<EndPoint> mEndPoint;
    const JoinRequestMsg mRequest;
    const Time mDeadline;
    const Ref<SystemComponent> mJoinState;
    const SystemComponent::Use mJoinUse;
    Ref<DuplicatedObject> mStation;
    std::optional<JoinSessionOperation> mOperation;
    qResult mConnectionResult;
    bool mIsWelcome = false;
    bool mWaitsForParticipation = false;
    Time mLeavingSince;
    bool mIsEnding = false;
};

} // namespace Nimbrel
