#pragma once

// What the two sides of a secure connection say to each other when it begins. Who connects shows a ticket,
// and proves with its session key to be its owner; who accepts proves that the ticket could be read there.

#include "middleware/lobby/Ticket.h"

namespace Nimbrel {

class KerberosAuthentication {
public:
    // The check value is what the answer must refer to.
    static Buffer PrepareConnectionRequest(const Ticket& ticket, uint32_t connectionID, uint32_t& check);
    static bool ValidateConnectionResponse(const Buffer& response, uint32_t check);

    // For who accepts: the cipher and the target are the own ones. Null, and no response: the request is
    // refused. The connection's id is what the other side says it is.
    static Ref<Ticket> ValidateConnectionRequest(const Buffer& request, Buffer& response,
                                                 const KerberosEncryption& cipher, uint32_t target,
                                                 uint32_t& connectionID);
};

} // namespace Nimbrel
