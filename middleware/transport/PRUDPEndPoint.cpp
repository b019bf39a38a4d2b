#include "middleware/transport/PRUDPEndPoint.h"

#include "middleware/runtime/Platform.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/TransportResult.h"

#include <algorithm>

namespace Nimbrel {

namespace {

constexpr uint32_t kLongestTimeout = 10'000'000;
constexpr uint32_t kSilenceCheckPeriod = 1000; // when there are no pings

Time DeadlineOf(uint32_t timeout) { return Time::GetTime() + std::min(timeout, kLongestTimeout); }

} // namespace

PRUDPEndPoint::PRUDPEndPoint(PRUDPStream& stream, const StationURL& url, uint16_t localPort)
    : EndPoint(&stream, url), mLocalPort(localPort),
      mSignatureForPeer(stream.ComputeSourceSignature(url.GetInetAddress())),
      mSessionID(stream.NewSessionID()), mConversation(GetSettings()), mRTT(GetSettings().initialRTT),
      mKeepAliveTimeout(GetSettings().keepAliveTimeout), mMaxSilenceTime(GetSettings().maxSilenceTime) {}

PRUDPEndPoint::~PRUDPEndPoint() { CancelTimeouts(); }

PRUDPStream& PRUDPEndPoint::GetPRUDPStream() const { return static_cast<PRUDPStream&>(*GetStream()); }

const StreamSettings& PRUDPEndPoint::GetSettings() const {
    return Stream::GetSettings(GetStream()->GetType());
}

void PRUDPEndPoint::CancelTimeouts() {
    if (!GetStream()) return;
    TimeoutManager& timeouts = GetPRUDPStream().GetTimeoutManager();
    for (const Ref<PacketOut>& packet : mConversation.sent.GetPackets())
        if (packet) timeouts.CancelPacketTimeout(*packet);
    if (mSyn) timeouts.CancelPacketTimeout(*mSyn);
    StopPing();
}

// ---- Connecting

// Forgets an earlier conversation, of which the peer knows nothing any more.
void PRUDPEndPoint::BeginAfresh() {
    CancelTimeouts();
    mConversation = Conversation(GetSettings());
    mSessionID = GetPRUDPStream().NewSessionID();
    mLastReceiveTime = Time::GetTime();
}

qResult PRUDPEndPoint::_Connect(Ref<Buffer> request, Ref<Buffer> reply, Callback callback, uint32_t timeout) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!GetStream() || !IsNotConnected()) return kConnectionFailure;
    if (!mPeerIsConnected) BeginAfresh();

    mState = Connecting;
    mRequest = std::move(request);
    mReply = std::move(reply);
    mCallback = std::move(callback);
    mSyn = MakeRef<PacketOut>(this, Packet::SYN, Packet::FLAG_NEED_ACK);
    mSyn->address = GetURL().GetInetAddress();
    mSyn->timeout.SetExpirationTime(DeadlineOf(timeout));
    SendReliable(*mSyn);
    if (mCallback) return qResult::kSuccess;

    lock.EndScope();
    WaitWhile(Connecting, timeout);
    if (IsConnected()) return qResult::kSuccess;
    SetConnectionState(NotConnected);
    return kNotInTime;
}

qResult PRUDPEndPoint::_Disconnect(Callback callback, uint32_t timeout) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!IsConnected()) return kConnectionFailure;

    // It may have to wait in the window, behind data that it must not overtake: its timeout starts here.
    auto packet = MakeRef<PacketOut>(this, Packet::DISCONNECT, Packet::FLAG_RELIABLE | Packet::FLAG_NEED_ACK);
    packet->timeout.SetExpirationTime(DeadlineOf(timeout));
    packet->timeout.SetRTO(500);
    TimeoutManager& timeouts = GetPRUDPStream().GetTimeoutManager();
    timeouts.SchedulePacketTimeout(*packet);
    if (!Send(*packet)) {
        timeouts.CancelPacketTimeout(*packet);
        return kNotCompleted;
    }
    mState = Disconnecting;
    mCallback = std::move(callback);
    if (mCallback) return qResult::kSuccess;

    packet = nullptr; // others may let go of it as well, under the lock
    lock.EndScope();
    WaitWhile(Disconnecting, timeout);
    if (IsNotConnected()) return qResult::kSuccess;
    SetConnectionState(NotConnected);
    return kNotInTime;
}

void PRUDPEndPoint::WaitWhile(_ConnectionState state, uint32_t timeout) {
    constexpr uint32_t kPeriod = 50;
    const Time deadline = DeadlineOf(timeout);
    while (mState == state && Time::GetTime() <= deadline) {
        Scheduler::GlobalSingleThreadSpecialDispatch();
        Platform::Sleep(kPeriod);
    }
}

// Whoever waits for the end of a connect or disconnect learns it here.
void PRUDPEndPoint::SetConnectionState(_ConnectionState state) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const _ConnectionState previous = mState.exchange(state);
    mRequest = mReply = nullptr;
    const Callback callback = std::exchange(mCallback, nullptr);
    if (!callback) return;
    const bool isDone = (previous == Connecting && state == Connected) ||
                        (previous == Disconnecting && state == NotConnected);
    callback(*this, isDone ? qResult::kSuccess : kNotCompleted);
}

// ---- Watching the peer

void PRUDPEndPoint::SignalFaultEvent(uint32_t event, bool now) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (now)
        ProcessFaultEvent(event);
    else
        mPendingFault = event;
}

void PRUDPEndPoint::ProcessFaultEvent(uint32_t event) {
    mPendingFault = 0;
    if (!IsConnected() && !mPeerIsConnected) {
        if (IsConnecting() || IsDisconnecting()) SetConnectionState(NotConnected);
        return;
    }
    SetConnectionState(Faulty);
    StopPing();
    if (EndPointEventHandler* handler = GetEventHandler()) handler->FaultDetection(*this, event);
    SetPeerDisconnected();
    GetPRUDPStream().ReleaseEndPoint(*this);
}

void PRUDPEndPoint::SetKeepAliveTimeout(uint32_t timeout) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mKeepAliveTimeout = timeout;
    if (!mPing) return;
    StopPing();
    StartPing();
}

// Without pings the silence is still watched.
void PRUDPEndPoint::StartPing() {
    if (!mPing) mPing = MakeRef<PacketOut>(this, Packet::PING, Packet::FLAG_NEED_ACK);
    mPing->timeout.SetRTO(HasPings() ? mKeepAliveTimeout : kSilenceCheckPeriod);
    GetPRUDPStream().GetTimeoutManager().SchedulePacketTimeout(*mPing);
}

void PRUDPEndPoint::StopPing() {
    if (mPing) GetPRUDPStream().GetTimeoutManager().CancelPacketTimeout(*mPing);
    mPing = nullptr;
}

void PRUDPEndPoint::TimeToPing() {
    if (mPendingFault) return ProcessFaultEvent(mPendingFault);
    const Time now = Time::GetTime();
    if (now - mLastReceiveTime > mMaxSilenceTime) return ProcessFaultEvent(kPeerIsSilent);

    if (HasPings() && now - mLastSendTime > mKeepAliveTimeout && GetSettings().faultDetectionIsActive) {
        ++mPing->sequenceID;
        Send(*mPing);
    }
    GetPRUDPStream().GetTimeoutManager().SchedulePacketTimeout(*mPing);
}

} // namespace Nimbrel
