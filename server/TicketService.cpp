#include "server/TicketService.h"

#include "server/Lobby.h"

namespace LobbyServer {

using namespace Nimbrel;

using TicketResults = std::tuple<qResult, Buffer>;

static TicketResults IssueTicket(Lobby& lobby, const EndPoint& asker, uint32_t source, uint32_t target) {
    const auto key = lobby.mAccounts.FindUserKey(source);
    if (!key || target != kServerID) return {kInvalidPID, Buffer()};
    return {qResult::kSuccess, lobby.mTickets.Issue(source, *key, asker.GetURL().GetInetAddress())};
}

// ---- At the gate

GateTicketService::GateTicketService(Lobby& lobby) : Service(lobby, TicketGrantingProtocol::kID) {
    Serve(TicketGrantingProtocol::kLogin, &GateTicketService::Login);
    Serve(TicketGrantingProtocol::kLoginEx, &GateTicketService::LoginEx);
    Serve(TicketGrantingProtocol::kRequestTicket, &GateTicketService::RequestTicket);
}

// Without URLs in the answer the player goes on to the next port.
GateTicketService::LoginResults GateTicketService::Login(const String& name) {
    const auto account = mLobby.mAccounts.Find(name);
    const uint32_t principal = name == kGuestName ? kGuestID : account ? account->mID : 0;
    const auto key = mLobby.mAccounts.FindUserKey(principal);
    if (!key) return {kInvalidUsername, 0, Buffer(), SQConnectionData(), String()};

    // What is known must not go under a player's key: only the key itself is to be tried.
    Buffer response;
    KerberosEncryption::Encrypt(Buffer(MakeRandomKey().GetContent()), response, *key);
    return {qResult::kSuccess, principal, response, SQConnectionData(), String()};
}

TicketResults GateTicketService::RequestTicket(uint32_t source, uint32_t target) {
    return IssueTicket(mLobby, *GetIncomingConnection(), source, target);
}

// ---- In the hall

HallTicketService::HallTicketService(Lobby& lobby) : HallService(lobby, TicketGrantingProtocol::kID) {
    Serve(TicketGrantingProtocol::kRequestTicket, &HallTicketService::RequestTicket);
    Serve(TicketGrantingProtocol::kGetPID, &HallTicketService::GetPID);
}

TicketResults HallTicketService::RequestTicket(uint32_t, uint32_t target) {
    return IssueTicket(mLobby, *GetIncomingConnection(), GetCaller().mPrincipalID, target);
}

uint32_t HallTicketService::GetPID(const String& name) {
    const auto account = mLobby.mAccounts.Find(name);
    if (!account) return Refuse(kInvalidUsername);
    return account->mID;
}

} // namespace LobbyServer
