#include "middleware/duplication/ObjDupProtocol.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/Counters.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/runtime/SystemError.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/RootTransport.h"

namespace Nimbrel {

// ---- ReceivedMessage

static WaterMark& MessagesInProgress() {
    static WaterMark mark("Nb ObjDup messages in progress");
    return mark;
}

ReceivedMessage::ReceivedMessage(Ref<Buffer> content, EndPoint* endPoint, std::shared_ptr<Backlog> backlog)
    : mMessage(std::move(content)), mBacklog(std::move(backlog)) {
    mMessage.SetSourceEndPoint(endPoint);
    mMessage.SetIOTime(LocalClock::GetTime());
    mBacklog->mMessages++;
    mBacklog->mBytes += mMessage.GetSize();
    MessagesInProgress().Inc();
}

ReceivedMessage::~ReceivedMessage() {
    mBacklog->mMessages--;
    mBacklog->mBytes -= mMessage.GetSize();
    MessagesInProgress().Dec();
}

// ---- ObjDupProtocol

ObjDupProtocol* ObjDupProtocol::GetInstance() {
    DOCore* core = DOCore::GetInstance();
    return core ? &core->GetProtocol() : nullptr;
}

ObjDupProtocol::ObjDupProtocol() : mSelf(std::make_shared<ObjDupProtocol*>(this)) {}

ObjDupProtocol::~ObjDupProtocol() { *mSelf = nullptr; }

// ---- Sending

// The seal is a checksum byte behind the message.
static Ref<Buffer> Seal(Message& message) {
    auto sealed = MakeRef<Buffer>(message.GetBuffer());
    sealed->AppendCheckSum(0);
    return sealed;
}

qResult ObjDupProtocol::Send(EndPoint& endPoint, Message& message, uint32_t flags) {
    if (message.HasFailed()) return qResult::kBufferOverflow; // a value too long for the wire
    return endPoint._Send(Seal(message), flags);
}

void ObjDupProtocol::QueueMessageFromLocalStation(Message& message) {
    QueueMessage(CreateReceivedMessage(MakeRef<Buffer>(message.GetBuffer()), nullptr), false);
}

void ObjDupProtocol::QueueEOS(DOHandle station) {
    Message message = CreateMessage(EndOfStreamMsg{{station}});
    QueueMessageFromLocalStation(message);
}

// ---- Receiving

void ObjDupProtocol::Receive(EndPoint& endPoint, Buffer& buffer) {
    const ContextScope context(mContext);
    constexpr uint32_t kSmallest = Message::kHeaderSize + 1; // a message has at least its type
    const uint32_t size = buffer.GetContentSize();
    if (size <= kSmallest || !buffer.IsCheckSumValid(0)) return;
    const auto received =
        CreateReceivedMessage(MakeRef<Buffer>(buffer.GetContent().first(size - 1)), &endPoint);
    if (received && received->GetMessage().IsValid()) QueueMessage(received, false);
}

// Null when its sender has too much waiting already, and is cut off.
Ref<ReceivedMessage> ObjDupProtocol::CreateReceivedMessage(Ref<Buffer> content, EndPoint* endPoint) {
    constexpr uint32_t kMostMessages = 4096;
    constexpr uint32_t kMostBytes = 1 << 20;
    auto& backlog = mBacklogs[endPoint];
    if (!backlog) backlog = std::make_shared<ReceivedMessage::Backlog>();
    const bool isTooMuch = backlog->mMessages >= kMostMessages || backlog->mBytes >= kMostBytes;
    if (endPoint && isTooMuch) {
        endPoint->SignalFaultEvent(EndPoint::kPeerIsSilent, false);
        return nullptr;
    }
    return MakeRef<ReceivedMessage>(std::move(content), endPoint, backlog);
}

void ObjDupProtocol::QueueMessage(Ref<ReceivedMessage> received, bool atFront) {
    const auto dispatch = [self = mSelf, received] {
        if (*self) (*self)->Dispatch(*received);
    };
    Scheduler::GetInstance()->Queue(MakeRef<MethodCallJob>(dispatch), atFront);
}

void ObjDupProtocol::FaultDetection(EndPoint& endPoint, uint32_t reason) {
    const ContextScope context(mContext);
    EndPointIsLost(endPoint);
    if (endPoint.GetConnectionID())
        Station::InitiateFaultProcessingForStation({endPoint.GetConnectionID()}, reason);
}

void ObjDupProtocol::PeerDisconnected(EndPoint& endPoint) {
    const ContextScope context(mContext);
    EndPointIsLost(endPoint);
}

void ObjDupProtocol::EndPointIsLost(EndPoint& endPoint) {
    mParticipationManager.RemovePretendant(endPoint);
    mBacklogs.erase(&endPoint);
}

// ---- Listening

bool ObjDupProtocol::Listen(uint16_t port, uint16_t& bound) {
    if (bound) return true;
    uint16_t opened = 0;
    if (!RootTransport::GetInstance()->StartListen(port, &opened, true, 0)) return false;
    bound = opened;
    constexpr uint8_t kStreamID = 1;
    PRUDPStream& stream = DOCore::GetInstance()->GetStream();
    if (!stream.GetStreamID()) stream.StartListen(kStreamID);
    return true;
}

bool ObjDupProtocol::ListenOnWellKnown() {
    return Listen(RootTransport::GetWellKnownPortNumber(), mWellKnownPort);
}

bool ObjDupProtocol::ListenOnArbitrary() {
    constexpr uint32_t kTransportNotFound = 0xE0030019;
    const bool listens = Listen(0, mArbitraryPort);
    if (!listens) SystemError::SignalError(kTransportNotFound);
    return listens;
}

bool ObjDupProtocol::ListenOnAnyPort() {
    return GetListeningPort() || ListenOnWellKnown() || ListenOnArbitrary();
}

void ObjDupProtocol::StopToListen() {
    PRUDPStream& stream = DOCore::GetInstance()->GetStream();
    if (stream.GetStreamID()) stream.StopListen();
    for (uint16_t* port : {&mWellKnownPort, &mArbitraryPort}) {
        if (*port) RootTransport::GetInstance()->StopListen(*port);
        *port = 0;
    }
    mCallRegister.CancelPendingCalls();
}

bool ObjDupProtocol::ShouldGrabWellKnown() const {
    const Station* local = Station::GetLocalInstance();
    if (IsListeningOnWellKnown() || !local) return false;
    bool isFirst = true;
    Station::ForEach([&](const Station& station) {
        const bool isNeighbour = station.GetMachineUniqueID() == local->GetMachineUniqueID();
        if (isNeighbour && station.GetHandle() < local->GetHandle()) isFirst = false;
    });
    return isFirst;
}

} // namespace Nimbrel
