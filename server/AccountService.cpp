#include "server/AccountService.h"

#include "server/Lobby.h"

using namespace Nimbrel;

namespace LobbyServer {

AccountService::AccountService(Lobby& lobby) : HallService(lobby, AccountManagementProtocol::kID) {
    Serve(AccountManagementProtocol::kCustomCreateAccount, &AccountService::CustomCreateAccount);
}

uint32_t AccountService::CustomCreateAccount(const String& name, const String& key, uint32_t, const String&,
                                             const AnyObject& data) {
    NintendoToken token;
    if (!data.Is(NintendoToken::kType) || !data.Read(token)) return Refuse(kAccessDenied);
    uint32_t id = 0;
    const qResult result = mLobby.mAccounts.Create(name, key, token.mToken, id);
    if (!result) return Refuse(result);
    return id;
}

RenameService::RenameService(Lobby& lobby) : HallService(lobby, NintendoManagementProtocol::kID) {
    Serve(NintendoManagementProtocol::kUpdateAccountNameByGuest, &RenameService::UpdateAccountNameByGuest);
}

void RenameService::UpdateAccountNameByGuest(uint32_t principal, const String& name) {
    const auto account = mLobby.mAccounts.Find(principal);
    const bool isOwn = account && account->mToken == GetCaller().mToken;
    const qResult result = isOwn ? mLobby.mAccounts.Rename(principal, name) : kAccessDenied;
    if (!result) Refuse(result);
}

} // namespace LobbyServer
