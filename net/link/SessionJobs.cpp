#include "net/link/SessionJobs.h"

#include "middleware/duplication/Session.h"
#include "middleware/lobby/MatchMakingClient.h"
#include "middleware/lobby/SecureConnectionClient.h"
#include "net/link/NimbrelSession.h"
#include "online/Server.h"

using Nimbrel::KelvaneGathering;

// ---- SQJob

void SQJob::Start() { mIsCalling = TheServer.IsConnected() && BeginStep(0); }

bool SQJob::IsFinished() {
    if (!mIsCalling || !TheServer.IsConnected()) return true;
    if (mCall.IsInProgress()) return false;
    if (!mCall.HasSucceeded()) return true;
    EndStep(mStep);
    ++mStep;
    mIsCalling = !HasSucceeded() && BeginStep(mStep);
    return !mIsCalling;
}

// ---- MakeSessionJob

bool MakeSessionJob::BeginStep(int step) {
    Nimbrel::MatchMakingClient& lobby = *TheServer.GetMatchMakingClient();
    switch (step) {
    case 0:
        return lobby.RegisterGathering(*mCall, {KelvaneGathering::kType, mGathering},
                                       &mCall.mResult.mGatheringID);
    case 1:
        return lobby.Participate(*mCall, mData.mGatheringID, "");
    default:
        return lobby.LaunchSession(*mCall, mData.mGatheringID, "");
    }
}

void MakeSessionJob::EndStep(int step) {
    if (step == 0) mGathering.mBase.mID = mData.mGatheringID = mCall.mResult.mGatheringID;
}

// ---- Joining

bool AskToJoinJob::BeginStep(int) {
    return TheServer.GetMatchMakingClient()->Participate(*mCall, mData.mGatheringID, "");
}

bool JoinSessionJob::BeginStep(int step) {
    if (step == kRequestURLs)
        return TheServer.GetSecureConnectionClient()->RequestURLs(*mCall, mData.mHostPlayerID,
                                                                  &mCall.mResult.mURLs);
    return Nimbrel::Session::JoinSessionImpl(*mCall, mCall.mResult.mURLs);
}

void JoinSessionJob::Cancel(Yrn::Object*) {
    if (GetStep() == kJoin) NimbrelSession::CancelJoinSession();
    TheNetSession->OnConnectSessionJobComplete(false);
}

// ---- The others

bool UpdateSettingsJob::BeginStep(int) {
    return TheServer.GetMatchMakingClient()->UpdateGathering(*mCall, {KelvaneGathering::kType, mGathering});
}

void UpdateSettingsJob::Tell(Yrn::Object* owner, bool success) {
    owner->Offer(Message("update_finished", int(success)));
}

bool ChangeSessionStateJob::BeginStep(int) {
    return TheServer.GetMatchMakingClient()->SetState(*mCall, mGatheringID, mState);
}
