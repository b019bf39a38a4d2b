#include "middleware/duplication/SessionOperation.h"

#include "middleware/duplication/Station.h"

namespace Nimbrel {

SessionOperation::SessionOperation(DOHandle station)
    : Operation(Station::GetLocalStation().mValue), mStation(station) {}

void SessionOperation::Begin() {
    if (s_pfOperationBegin) s_pfOperationBegin(*this);
}

void SessionOperation::End() {
    if (s_pfOperationEnd) s_pfOperationEnd(*this);
}

JoinSessionOperation::Decision JoinSessionOperation::AskForApproval() {
    mDecision = kNone;
    if (s_pfApproveOperation) s_pfApproveOperation(*this);
    if (mDecision == kNone) Approve();
    return mDecision;
}

} // namespace Nimbrel
