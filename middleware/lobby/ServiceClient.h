#pragma once

// The base of whatever uses a service of the lobby. A client has the protocols of its service; bound to the
// credentials of a login, it calls over the connections that the login made.
//
//     class ChessClient : public ServiceClient {
//     public:
//         ChessClient() : ServiceClient(40) {}
//         bool Move(ProtocolCallContext& call, uint32_t from, uint32_t to, qResult* answer) {
//             return mProtocol->Call(call, ChessProtocol::kMove, {answer}, from, to);
//         }
//
//     private:
//         bool RegisterProtocols() override { return RegisterProtocol(mProtocol); }
//         const Ref<ClientProtocol> mProtocol = MakeProtocol(ChessProtocol::kID);
//     };

#include "middleware/duplication/ClientProtocol.h"
#include "middleware/lobby/Credentials.h"

namespace Nimbrel {

class ServiceClient : public RootObject {
public:
    explicit ServiceClient(uint32_t service) : mService(service) {}
    virtual ~ServiceClient();
    ServiceClient(const ServiceClient&) = delete;
    ServiceClient& operator=(const ServiceClient&) = delete;

    // Registers the protocols at the first binding to a login. They stay registered while no credentials are
    // bound, and move along with every later binding.
    bool Bind(Credentials* credentials);
    bool Unbind();
    Credentials* GetCredentials() const { return mCredentials.Get(); }

    virtual bool IsConnected() const; // every protocol is
    bool IsFaulty() const;            // every protocol has lost its peer
    EndPoint* GetConnection(uint8_t protocolID) const;

    // For after a change of the credentials' connections.
    virtual void ConnectionStateHasChanged();

    // From now on every call goes to the server of the same process, as if this principal had made it.
    void UseLocalLoopback(uint32_t principal, uint32_t connection);

    // ---- Protocols of the title's own, with ids from 100 on, that use this client's connection

    bool RegisterExtraProtocol(Ref<Protocol> protocol, uint8_t id);
    bool UnregisterProtocol(const Protocol& protocol); // false for one that is not registered

protected:
    virtual bool RegisterProtocols() { return true; }
    bool RegisterProtocol(Ref<Protocol> protocol);
    bool UnregisterProtocols();

    static Ref<ClientProtocol> MakeProtocol(uint8_t id);

private:
    bool PrepareForConnection(Credentials* credentials);
    bool MoveProtocolsTo(ProtocolRequestBroker& broker);
    ProtocolRequestBroker* GetBroker() const; // null without credentials, and after the logout

    const uint32_t mService;
    Ref<Credentials> mCredentials;
    bool mIsRegistered = false;
    qList<Ref<Protocol>> mProtocols;
};

} // namespace Nimbrel
