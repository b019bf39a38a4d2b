#pragma once
// Tickets to the hall. Each is sealed with a key of its own, which only this office has, and can be used
// once.

#include "middleware/lobby/Ticket.h"
#include "middleware/runtime/InetAddress.h"
#include "middleware/runtime/Time.h"

#include <deque>
#include <map>

namespace LobbyServer {

Nimbrel::Key MakeRandomKey();

class TicketOffice {
public:
    // The response to whoever asks for a ticket as that principal: of use only to one who has the user's key.
    // It is kept for the address that it was asked from. Whoever asks again over the same connection gets
    // another in its place.
    Nimbrel::Buffer Issue(uint32_t principal, const Nimbrel::Key& userKey, const Nimbrel::InetAddress& asker);

    // Takes the ticket that a connection request presents, and writes the answer. Null: there is none in it.
    Nimbrel::Ref<Nimbrel::Ticket> Redeem(const Nimbrel::Buffer& request, Nimbrel::Buffer& answer,
                                         uint32_t address);

private:
    struct Seal {
        uint16_t mAskersPort;
        Nimbrel::Key mKey;
        Nimbrel::Time mExpiry;
    };
    void ForgetExpired();

    std::map<uint32_t, std::deque<Seal>> mSeals; // by address
    Nimbrel::Time mNextSweep;
};

} // namespace LobbyServer
