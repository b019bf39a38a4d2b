#include "server/Service.h"

#include "middleware/duplication/ProtocolRequestBroker.h"
#include "middleware/lobby/AccountManagementProtocol.h"
#include "middleware/lobby/NintendoManagementProtocol.h"
#include "middleware/lobby/SecureConnectionProtocol.h"
#include "middleware/lobby/TicketGrantingProtocol.h"
#include "server/Lobby.h"

using namespace Nimbrel;

namespace LobbyServer {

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

// Whoever has no account yet gets one, or a new name for it, and nothing else.
static bool MayCall(uint32_t principal, uint8_t protocol, uint16_t method) {
    const bool isGuest = principal == kGuestID;
    switch (protocol) {
    case AccountManagementProtocol::kID:
    case NintendoManagementProtocol::kID:
        return isGuest;
    case TicketGrantingProtocol::kID:
        return true;
    case SecureConnectionProtocol::kID: {
        constexpr uint16_t kRegister = 1, kRegisterEx = 4;
        return !isGuest || method == kRegister || method == kRegisterEx;
    }
    default:
        return !isGuest;
    }
}

void HallService::PerformCall(uint16_t method, const std::function<void()>& call) {
    // Its last messages may still come after a connection has ended.
    mCaller = mLobby.mVisitors.Find(GetCallerCID());
    if (!mCaller || !MayCall(mCaller->mPrincipalID, GetProtocolID(), method))
        return SetCallError(kAccessDenied);
    Service::PerformCall(method, call);
    mCaller = nullptr;
}

} // namespace LobbyServer
