#pragma once

// Logs a player in, and gets tickets for connections to others. A ticket is kept for as long as
// somebody uses it, and serves all who ask for the same target meanwhile.

#include "middleware/duplication/ClientProtocol.h"
#include "middleware/lobby/KerberosEncryption.h"
#include "middleware/lobby/Ticket.h"
#include "middleware/lobby/TicketGrantingProtocol.h"

namespace Nimbrel {

// What the lobby says to a login.
struct LoginAnswer {
    qResult mResult; // whether it lets the player in
    uint32_t mPrincipalID = 0;
    SQConnectionData mConnectionData;
    String mMessage; // to the player
};

class TicketManager : public RefCountedObject {
public:
    explicit TicketManager(Ref<ClientProtocol> protocol) : mProtocol(std::move(protocol)) {}

    // False when the call is in use. The answer must have a place until the call is over. Its result can be a
    // refusal although the call has succeeded.
    bool Login(CallContext& call, const String& name, const String& password, const AnyObject& customData,
               LoginAnswer& answer);

    // Null, once the call is over, when there is no ticket.
    bool AcquireTicket(CallContext& call, uint32_t source, uint32_t target, Ref<Ticket>& ticket);

    Ticket* FindTicket(uint32_t target) const;
    void ReleaseTicket(Ref<Ticket> ticket); // whoever acquired it gives it back here

    const KerberosEncryption& GetCipher() const { return mCipher; } // with the player's own key

private:
    friend class JobTicketManagerLogin;
    friend class JobTicketManagerAcquireTicket;

    bool IsConnected() const;
    Time GetDeadline() const;

    const Ref<ClientProtocol> mProtocol;
    KerberosEncryption mCipher;
    Time mLoginDeadline;
    qMap<uint32_t, Ref<Ticket>> mTickets; // by target
};

} // namespace Nimbrel
