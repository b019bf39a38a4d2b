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

namespace Nimbrel {

class JobJoinSession;
class JobProcessMessage;
class Station;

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

    // Of a message, for the trace log.
    static String Describe(Message& message);

    // ---- Listening, on the well-known port or on any other

    bool ListenOnWellKnown();
    bool ListenOnArbitrary();
    bool ListenOnAnyPort();
    void StopToListen(); // and fails all calls in progress
    bool IsListeningOnWellKnown() const { return mWellKnownPort != 0; }
    uint16_t GetListeningPort() const { return mWellKnownPort ? mWellKnownPort : mArbitraryPort; } // 0: none
    bool ShouldGrabWellKnown() const; // nobody on this machine comes before this station
    void AddLocalURLs(Station& station) const;

    // ---- Joining

    JobJoinSession* GetJoinJob() const { return mJoinJob; } // null unless one is under way
    void SetJoinJob(JobJoinSession* job) { mJoinJob = job; }
    uint32_t GetJoinOptions() const { return 0; }         // this station's flags in ProcessAuthentication
    uint32_t GetAcceptedJoinOptions() const { return 7; } // those that a joiner may have

private:
    friend JobProcessMessage;
    struct MessageType;
    struct Handlers;
    static const MessageType kMessageTypes[];

    void QueueMessage(Ref<Buffer> content, EndPoint* endPoint, bool atFront);
    void Dispatch(JobProcessMessage& job);
    bool Listen(uint16_t port, uint16_t& bound);

    const uint32_t mContext = InstanceControl::GetCurrentContext();
    CallRegister mCallRegister;
    ParticipationManager mParticipationManager;
    JobJoinSession* mJoinJob = nullptr;
    uint16_t mWellKnownPort = 0; // 0: does not listen there
    uint16_t mArbitraryPort = 0;
};

} // namespace Nimbrel
