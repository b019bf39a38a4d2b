#pragma once

// The conversation of stations about duplicated objects. It seals and sends messages, queues what arrives as
// jobs and dispatches each by its type, once it knows whom the message is from: what a station may say
// depends on who it is, never on what it writes. DOMessages.h has the messages.
//
//     station->Send(message, EndPoint::kReliable); // the usual way to send one

#include "middleware/duplication/DOCallContext.h"
#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/ParticipationManager.h"
#include "middleware/runtime/Instance.h"

#include <memory>

namespace Nimbrel {

class JobJoinSession;
class Station;

// One that waits for its turn. Until it is let go, it counts towards what its sender may have waiting.
class ReceivedMessage : public RefCountedObject {
public:
    struct Backlog {
        uint32_t mMessages = 0;
        uint32_t mBytes = 0;
    };

    ReceivedMessage(Ref<Buffer> content, EndPoint* endPoint, std::shared_ptr<Backlog> backlog);
    ~ReceivedMessage() override;

    Message& GetMessage() { return mMessage; }
    bool IsFromBundle() const { return mIsFromBundle; }
    void SetFromBundle() { mIsFromBundle = true; }

private:
    Message mMessage;
    const std::shared_ptr<Backlog> mBacklog;
    bool mIsFromBundle = false;
};

class ObjDupProtocol : public RootObject, public EndPointEventHandler {
public:
    static ObjDupProtocol* GetInstance(); // null without a DOCore

    ObjDupProtocol();
    ~ObjDupProtocol() override;

    CallRegister& GetCallRegister() { return mCallRegister; }
    ParticipationManager& GetParticipationManager() { return mParticipationManager; }

    // ---- Sending

    qResult Send(EndPoint& endPoint, Message& message, uint32_t flags);
    void QueueMessageFromLocalStation(Message& message); // to itself
    void QueueEOS(DOHandle station);                     // behind all that the station has sent

    // ---- Receiving. Whatever arrives waits for the scheduler.

    void Receive(EndPoint& endPoint, Buffer& buffer) override;
    void FaultDetection(EndPoint& endPoint, uint32_t reason) override;
    void PeerDisconnected(EndPoint& endPoint) override;

    static String Describe(Message& message); // for the trace log

    // For whoever has kept a message until its station was connected, or takes messages out of another.
    void Dispatch(ReceivedMessage& received);
    void QueueMessage(Ref<ReceivedMessage> received, bool atFront);
    Ref<ReceivedMessage> CreateReceivedMessage(Ref<Buffer> content, EndPoint* endPoint);

    // ---- Listening, on the well-known port or on any other

    bool ListenOnWellKnown();
    bool ListenOnArbitrary();
    bool ListenOnAnyPort();
    void StopToListen(); // and fails all calls in progress
    bool IsListeningOnWellKnown() const { return mWellKnownPort != 0; }
    uint16_t GetListeningPort() const { return mWellKnownPort ? mWellKnownPort : mArbitraryPort; } // 0: none
    bool ShouldGrabWellKnown() const; // nobody on this machine comes before this station

    // ---- Joining

    JobJoinSession* GetJoinJob() const { return mJoinJob; } // null unless one is under way
    void SetJoinJob(JobJoinSession* job) { mJoinJob = job; }
    static inline uint32_t s_uiJoinOptions = 0;         // this station's flags in ProcessAuthentication
    static inline uint32_t s_uiAcceptedJoinOptions = 7; // those that a joiner may have

private:
    bool Listen(uint16_t port, uint16_t& bound);
    void EndPointIsLost(EndPoint& endPoint);

    const uint32_t mContext = InstanceControl::GetCurrentContext();
    CallRegister mCallRegister;
    ParticipationManager mParticipationManager;
    JobJoinSession* mJoinJob = nullptr;
    uint16_t mWellKnownPort = 0; // 0: does not listen there
    uint16_t mArbitraryPort = 0;
    qMap<const EndPoint*, std::shared_ptr<ReceivedMessage::Backlog>> mBacklogs;
    std::shared_ptr<ObjDupProtocol*> mSelf; // for the messages that wait: null once this one is gone
};

} // namespace Nimbrel
