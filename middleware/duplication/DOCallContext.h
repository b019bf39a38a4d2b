#pragma once

// Calls between stations about duplicated objects: of an object's method (RMCContext), for a duplica
// (FetchContext) and to hand a master over (MigrationContext). The CallRegister knows each by the number that
// its answer will name.
//
//     Ref<RMCContext> call = MakeRef<RMCContext>();
//     call->SetFlag(DOCallContext::kToMaster);
//     call->PrepareCallMessage(object, method, [&](Message& results) { return Get(results, range); });
//     Put(call->GetCallMessage(), size);
//     call->PerformCall();

#include "middleware/duplication/DOHandle.h"
#include "middleware/runtime/CallContext.h"

#include <functional>
#include <optional>

namespace Nimbrel {

class CallRegister;

class DOCallContext : public CallContext {
public:
    enum _Outcome : uint32_t {
        Success = 0x00060001,
        CallPostponed = 0x00060002,
        UnknownOutcome = 0x80010001,
        ErrorAccessDenied = 0x80010006,
        ErrorInvalidParameters = 0x8001000A,
        ErrorStationNotReached = 0x80060001,
        ErrorTargetStationDisconnect = 0x80060002,
        ErrorLocalStationLeaving = 0x80060003,
        ErrorObjectNotFound = 0x80060004,
        ErrorInvalidRole = 0x80060005,
        ErrorCallTimeout = 0x80060006,
        ErrorRMCDispatchFailed = 0x80060007,
        ErrorMigrationInProgress = 0x80060008,
        ErrorNoAuthority = 0x80060009,
        ErrorNoTarget = 0x8006000A,
    };
    static const char* GetOutcomeString(qResult outcome);

    // Besides those of CallContext. They travel with a method call, so they are set before it is prepared.
    enum DOFlags : uint32_t {
        kCannotBeCancelled = 0x1,
        kOneWay = 0x4,          // succeeds once it is sent
        kUnreliable = 0x8,      // only one-way
        kSendNow = 0x10,        // does not wait to share a datagram
        kWaits = 0x20,          // for PerformCallAndWait
        kNeedsMaster = 0x40,    // fails unless the object is a master there; only with kToMaster
        kNeedsAuthority = 0x80, // nor may it be about to move
        kFollowsMaster = 0x100, // is sent again when the master has moved meanwhile
        kToDuplicas = 0x200,    // of an object that is a master here
        kToMaster = 0x400,
        kToTargetStation = 0x800, // set by SetTargetStation
        kToAllStations = 0x1000,
        kToLocalStation = 0x2000,
        kMark = 0x4000,
    };

    enum Type { kMethodCall, kFetch, kMigration };
    virtual Type GetType() const = 0;

    explicit DOCallContext(DOHandle targetStation = {}, bool waits = false);
    ~DOCallContext() override;

    uint16_t GetID() const { return mID; } // 0 unless registered
    DOHandle GetSourceStation() const { return mSourceStation; }
    DOHandle GetTargetStation() const { return mTargetStation; }
    void SetTargetStation(DOHandle station);
    DOHandle GetTargetObject() const { return mTargetObject; }
    void SetTargetObject(DOHandle object) { mTargetObject = object; }

    unsigned GetTargetCount() const; // 2: several
    bool FlagsAreValid() const;

    // ---- How it ends, if not with an answer

    void SignalOutcome(DOHandle station, qResult outcome);
    void ProcessFault() { InternalCancel(CallFailure, ErrorTargetStationDisconnect); }
    bool InternalCancel(State state, qResult outcome); // false when it is not in progress

protected:
    virtual void ProcessOutcome(DOHandle, qResult) {} // before the call ends with it
    void ProcessCallCompletion() override;

private:
    friend CallRegister;

    uint16_t mID = 0;
    CallRegister* mRegister = nullptr; // that has given the number
    const DOHandle mSourceStation;
    DOHandle mTargetObject;

protected:
    DOHandle mTargetStation; // also where the answer will come from
};

// A call of an object's method.
class RMCContext : public DOCallContext {
public:
    using DOCallContext::DOCallContext;
    Type GetType() const override { return kMethodCall; }

    // Begins the call; the caller appends the arguments. False while another is in progress. The results are
    // read only after a success; what reads them says whether all were there.
    using ResultReader = std::function<bool(Message& results)>;
    bool PrepareCallMessage(DOHandle object, uint16_t method, ResultReader readResults = {});
    Message& GetCallMessage() { return *mCallMessage; }

    // False when it could not be sent, and has failed.
    bool PerformCall();
    bool PerformCallAndWait(); // and when it has not succeeded; from within a job it must not wait

    // From the station that ran the method.
    void ProcessResponse(qResult outcome, Message& results);

private:
    qResult SendCallMessage();

    std::optional<Message> mCallMessage;
    ResultReader mReadResults;
};

// The calls of a station that wait for an answer.
class CallRegister : public RootObject {
public:
    static CallRegister* GetInstance(); // null without a DOCore

    ~CallRegister();
    void Start(); // looks for expired calls from now on
    void CancelPeriodicJobs();
    void CancelExpiredCalls();

    bool Register(DOCallContext& call); // false when all numbers are taken
    void Unregister(DOCallContext& call);
    Ref<DOCallContext> Find(uint16_t id) const;

    // ---- When something happens to stations and objects

    void CancelCallToStation(DOHandle station);
    void QueueCancelCallToStation(DOHandle station); // in a job of its own
    void CancelPendingCalls();                       // this station leaves

    // An object that fetches wait for has come, or will not.
    void SignalRelevantFetchContextes(DOHandle object, qResult outcome);

    // Those in progress. A null station: any.
    Ref<DOCallContext> GetFetchContext(DOHandle object, DOHandle station = {}) const;
    bool MigrationInProgress(DOHandle object, DOHandle station = {}) const;

private:
    template <class Condition, class Work> void ForEach(Condition condition, Work work); // in progress
    Ref<DOCallContext> FindInProgress(DOCallContext::Type type, DOHandle object, DOHandle station) const;

    qMap<uint16_t, DOCallContext*> mCalls;
    uint16_t mNextID = 1;
    Ref<Job> mExpiryJob;
};

} // namespace Nimbrel
