#pragma once

// The arrival and the departure of a station, as its session's master sees them. The program can watch both
// and decide who may join.

#include "middleware/duplication/DOOperation.h"

namespace Nimbrel {

class SessionOperation : public Operation {
public:
    explicit SessionOperation(DOHandle station);
    DOHandle GetStation() const { return mStation; }

    void Begin();
    void End();

    // For the program; null: nobody asks.
    static inline void (*s_pfOperationBegin)(SessionOperation& operation) = nullptr;
    static inline void (*s_pfOperationEnd)(SessionOperation& operation) = nullptr;

private:
    const DOHandle mStation;
};

class JoinSessionOperation : public SessionOperation {
public:
    using SessionOperation::SessionOperation;
    uint32_t GetType() const override { return DOOperation::kJoinSession; }

    enum Decision { kNone, kPostponed, kApproved, kRefused };
    void Approve() { mDecision = kApproved; }
    void Refuse(qResult reason) {
        mDecision = kRefused;
        mReason = reason;
    }
    void Postpone(int32_t milliseconds) { // and then it is asked again
        mDecision = kPostponed;
        mDelay = milliseconds;
    }

    Decision AskForApproval(); // of whoever does not decide
    int32_t GetDelay() const { return mDelay; }
    qResult GetReason() const { return mReason; }

    static inline void (*s_pfApproveOperation)(JoinSessionOperation& operation) = nullptr;

private:
    Decision mDecision = kNone;
    int32_t mDelay = 0;
    qResult mReason = 0x8006000C;
};

class LeaveSessionOperation : public SessionOperation {
public:
    using SessionOperation::SessionOperation;
    uint32_t GetType() const override { return DOOperation::kLeaveSession; }
};

} // namespace Nimbrel
