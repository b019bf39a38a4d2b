#include "server/Service.h"

#include "middleware/duplication/ProtocolRequestBroker.h"
#include "middleware/lobby/AccountManagementProtocol.h"
#include "middleware/lobby/NintendoManagementProtocol.h"
#include "middleware/lobby/SecureConnectionProtocol.h"
#include "middleware/lobby/TicketGrantingProtocol.h"
#include "server/Lobby.h"

namespace LobbyServer {

using namespace Nimbrel;

Service::Service(Lobby& lobby, uint8_t protocolID) : ServerProtocol(kAnswersUnknown), mLobby(lobby) {
    SetProtocolID(protocolID);
}

void Service::PerformCall(uint16_t, const std::function<void()>& call) {
    call();
    const bool succeeded = bool(GetCurrentOperation()->GetOutcome());
    if (mLobby.mDatabase.EndTransaction(succeeded)) return;
    mLobby.mBoards.Load(); // they may hold what was not kept
    SetCallError(qResult::kUnknown);
}

template <uint16_t ID, class Signature> static constexpr uint16_t IDOf(Method<ID, Signature>) { return ID; }

// Whoever has no account yet gets one, or a new name for it, and nothing else.
static bool GuestsMayCall(uint8_t protocol, uint16_t method) {
    using namespace SecureConnectionProtocol;
    if (protocol == SecureConnectionProtocol::kID)
        return method == IDOf(kRegister) || method == IDOf(kRegisterEx);
    return protocol == TicketGrantingProtocol::kID || protocol == AccountManagementProtocol::kID ||
           protocol == NintendoManagementProtocol::kID;
}

static bool PlayersMayCall(uint8_t protocol) {
    return protocol != AccountManagementProtocol::kID && protocol != NintendoManagementProtocol::kID;
}

void HallService::PerformCall(uint16_t method, const std::function<void()>& call) {
    mCaller = mLobby.mVisitors.Find(GetCallerCID());
    if (!mCaller) return SetCallError(kAccessDenied); // the last words of a connection that has ended
    const bool isGuest = mCaller->mPrincipalID == kGuestID;
    if (isGuest ? !GuestsMayCall(GetProtocolID(), method) : !PlayersMayCall(GetProtocolID()))
        return SetCallError(kAccessDenied);
    Service::PerformCall(method, call);
    mCaller = nullptr;
}

} // namespace LobbyServer
