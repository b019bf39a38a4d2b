#pragma once

// Logs a player in at the lobby's door, and afterwards asks for tickets to whatever is behind it.

#include "middleware/lobby/ServiceClient.h"
#include "middleware/lobby/TicketManager.h"

namespace Nimbrel {

class AuthenticationClient : public ServiceClient {
public:
    AuthenticationClient() : ServiceClient(1) {}

    // See TicketManager. Give the call its deadline before: it holds for the whole login. False without a
    // connection to the lobby.
    bool Login(CallContext& call, const String& name, const String& password, const AnyObject& customData,
               LoginAnswer& answer) {
        return IsConnected() && mTicketManager->Login(call, name, password, customData, answer);
    }
    bool GetPID(ProtocolCallContext& call, const String& name, uint32_t* principalID) {
        return mProtocol->Call(call, TicketGrantingProtocol::kGetPID, {principalID}, name);
    }

    TicketManager& GetTicketManager() { return *mTicketManager; }

private:
    bool RegisterProtocols() override { return RegisterProtocol(mProtocol); }

    const Ref<ClientProtocol> mProtocol = MakeProtocol(TicketGrantingProtocol::kID);
    const Ref<TicketManager> mTicketManager =
        MakeRef<TicketManager>(mProtocol); // its jobs may outlive this one
};

} // namespace Nimbrel
