// A game begins at one moment of the clock that the stations share, and ends for everybody.

#include "net/NetLink.h"
#include "net/NetMessenger.h"
#include "net/NetSession.h"
#include "net/SessionMessages.h"

#include <algorithm>

void NetSession::StartGame() {
    if (IsBusy() || IsDisabled()) return;
    if (mSettings.IsRanked())
        StartArbitration();
    else
        BeginGameStartCountdown();
}

// ---- A ranked game waits until every console has said that it is ready to be judged.

void NetSession::StartArbitration() {
    SetState(kArbitrating);
    mArbitrating.clear();
    mSinceArbitration.Restart();
    for (User* user : mUsers)
        if (!user->IsLocal()) mArbitrating.push_back(user->StationID());
    std::sort(mArbitrating.begin(), mArbitrating.end());
    mArbitrating.erase(std::unique(mArbitrating.begin(), mArbitrating.end()), mArbitrating.end());
    SendMsgToAll(BeginArbitrationMsg(), kPacketReliable);
    if (mArbitrating.empty()) BeginGameStartCountdown();
}

void NetSession::OnBeginArbitration(unsigned starter) {
    if (mState != kInSession && mState != kPlaying) return;
    SetState(kArbitrating);
    if (std::unique_ptr<Job> job = PrepareRegisterArbitrationJob()) mJobs.QueueJob(std::move(job));
    TheNetMessenger.DeliverMsg(starter, FinishedArbitrationMsg(TheNetLink->LocalStation()), kPacketReliable);
}

void NetSession::SetDoneArbitrating(unsigned station) {
    if (mState != kArbitrating || std::erase(mArbitrating, station) == 0 || !mArbitrating.empty()) return;
    SetState(kDoneArbitrating); // until the lobby knows as well: see Poll
    if (std::unique_ptr<Job> job = PrepareRegisterArbitrationJob()) QueueAwaited(std::move(job));
}

// ---- The moment

void NetSession::BeginGameStartCountdown() {
    SetState(kCountingDown);
    mStartTime = TheNetLink->SessionTime() + (IsLocal() ? 0 : mStartDelayMs);
    SendMsgToAll(StartGameOnTimeMsg(*mStartTime), kPacketReliable);
}

void NetSession::OnStartGameOnTime(unsigned long long time) {
    if (IsBusy() || IsDisabled()) return;
    SetState(kCountingDown);
    mStartTime = time;
}

void NetSession::StartSession() { SetState(kPlaying); }

// ---- The end

void NetSession::EndSession(bool) {
    SetState(kInSession);
    mStartTime.reset();
}

void NetSession::EndGame(int result, bool flag) {
    if (!IsGameUnderWay()) return;
    if (!IsHost()) return SendToHost(EndGameMsg(result, flag));
    EndSession(flag);
    SendMsgToAll(EndGameMsg(result, mSettings.IsRanked()), kPacketReliable);
    Tell(GameEndedMsg(result));
}

void NetSession::OnMsg(const EndGameMsg& message) {
    if (IsHost()) return EndGame(message.mResult, message.mFlag);
    if (!IsGameUnderWay()) return;
    EndSession(message.mFlag);
    Tell(GameEndedMsg(message.mResult));
}
