#pragma once

// One side of an interface of remote calls: a ClientProtocol sends requests, the ServerProtocol of the same
// id serves them, and each one's ProtocolRequestBroker finds it for what arrives. A method is one constant,
// which both sides share:
//
//     constexpr Method<3, Results<bool, qVector<StationURL>>(uint32_t, uint32_t)> kRequestURLs;
//
//     client.Call(context, kRequestURLs, {nullptr, &urls}, connection, principal); // null: not wanted
//     server.Serve(kRequestURLs, &Registry::RequestURLs);
//
// A request is the protocol's key, the caller's number for the call (4), the method's (4) and the arguments.
// The response is the key without its highest bit and then either 1, the call's number, the method's with bit
// 15 set, and the results; or 0, a result code (4) and the call's number.

#include "middleware/duplication/Marshal.h"
#include "middleware/runtime/SystemComponent.h"

namespace Nimbrel {

class CallProtocolMethodOperation;
class ProtocolRequestBroker;

template <class... R> struct Results {};
template <uint16_t ID, class Signature> struct Method {};

class Protocol : public SystemComponent {
public:
    enum _Type { kClient, kServer };
    enum Flags : uint32_t {
        kRegistersItself = 0x1,  // with its broker, for as long as the component is ready
        kNeedsNoLock = 0x2,      // a server whose methods may run outside of the scheduler's lock
        kOneWay = 0x8,           // a server that never answers
        kUnlocksLoopback = 0x10, // a client that lets go of the lock before it calls within its own process
        kAnswersUnknown = 0x20,  // a server that refuses an unknown method; others leave it to the deadline
    };
    static constexpr uint8_t kServerKey = 0x80;
    static constexpr uint16_t kResponse = 0x8000; // in a method's number

    explicit Protocol(uint32_t flags) : SystemComponent("<unknown>"), mFlags(flags) {}
    ~Protocol() override;

    virtual _Type GetProtocolType() const = 0;
    uint8_t GetProtocolID() const { return mProtocolID; }
    void SetProtocolID(uint8_t id) { mProtocolID = id; } // 1 to 127; 0: none yet
    uint8_t GetKey() const { return GetProtocolType() == kServer ? mProtocolID | kServerKey : mProtocolID; }

    void SetFlag(uint32_t flags) { mFlags |= flags; }
    bool FlagIsSet(uint32_t flags) const { return (mFlags & flags) == flags; }

    void AssociateProtocolRequestBroker(ProtocolRequestBroker* broker) { mBroker = broker; }
    ProtocolRequestBroker* GetProtocolRequestBroker() const { return mBroker; }
    CallProtocolMethodOperation* GetCurrentOperation() const; // the request being served, or null

    // ---- Connections

    // Where a client sends its requests.
    void SetOutgoingConnection(EndPoint* connection) { mOutgoingConnection = connection; }
    EndPoint* GetOutgoingConnection() const { return mOutgoingConnection.Get(); }

    // Whose message is being processed. A null one leaves a loop-back as it is.
    void SetIncomingConnection(EndPoint* connection);
    EndPoint* GetIncomingConnection() const { return mIncomingConnection; }
    uint32_t GetCallerPID() const { return mCallerPID; }
    uint32_t GetCallerCID() const { return mCallerCID; }

    // From now on calls go to the server of the same broker, as if this principal had made them.
    void UseLocalLoopback(uint32_t principal, uint32_t connection);
    bool UsesLocalLoopback() const { return mUsesLoopback; }

    virtual void EndPointDisconnected(EndPoint&) {}
    virtual void FaultDetected(EndPoint&, uint32_t) {}

    // For a broker whose parent has this protocol; null: cannot be copied.
    virtual Ref<Protocol> Clone() const { return nullptr; }

protected:
    bool BeginInitialization() override;
    bool BeginTermination() override;

private:
    uint32_t mFlags;
    uint8_t mProtocolID = 0;
    ProtocolRequestBroker* mBroker = nullptr;
    Ref<EndPoint> mOutgoingConnection;
    EndPoint* mIncomingConnection = nullptr;
    bool mUsesLoopback = false;
    uint32_t mCallerPID = 0;
    uint32_t mCallerCID = 0;
};

} // namespace Nimbrel
