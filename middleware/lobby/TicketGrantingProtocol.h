#pragma once

// The service that knows the players: it lets them log in, and gives them tickets for other principals. The
// responses to kLogin and kRequestTicket are enciphered with the caller's own key (KerberosEncryption.h).

#include "middleware/duplication/Protocol.h"

namespace Nimbrel {

// Where a player goes on after the login. Empty URLs leave it to the player.
struct SQConnectionData {
    StationURL mRegularProtocolsURL;
    qList<uint8_t> mSpecialProtocols; // ids of those that have a server of their own:
    StationURL mSpecialProtocolsURL;
};

namespace TicketGrantingProtocol {

inline constexpr uint8_t kID = 10;

// The name. Results: whether the player may come in, the principal, the response, where to go on, and a text
// for the player.
inline constexpr Method<1, Results<qResult, uint32_t, Buffer, SQConnectionData, String>(String)> kLogin;
inline constexpr Method<2, Results<qResult, uint32_t, Buffer, SQConnectionData, String>(String, AnyObject)>
    kLoginEx;

// Of the caller, for a target.
inline constexpr Method<3, Results<qResult, Buffer>(uint32_t, uint32_t)> kRequestTicket;

inline constexpr Method<4, Results<uint32_t>(String)> kGetPID;
inline constexpr Method<5, Results<String>()> kMethod5;

} // namespace TicketGrantingProtocol

} // namespace Nimbrel
