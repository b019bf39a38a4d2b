#include "server/AccountService.h"

#include "server/Lobby.h"

#include <algorithm>

namespace LobbyServer {

using namespace Nimbrel;

AccountService::AccountService(Lobby& lobby) : HallService(lobby, AccountManagementProtocol::kID) {
    Serve(AccountManagementProtocol::kCustomCreateAccount, &AccountService::CustomCreateAccount);
}

uint32_t AccountService::CustomCreateAccount(const String& name, const String& key, uint32_t, const String&,
                                             const AnyObject& data) {
    NintendoToken token;
    if (!data.Is(NintendoToken::kType) || !data.Read(token)) return Refuse(kAccessDenied);
    const bool isNew = !mLobby.mAccounts.FindThatOf(token.mToken);
    const uint32_t address = GetCaller().mEndPoint->GetURL().GetInetAddress().GetAddress();
    if (isNew && HasMadeMany(address)) return Refuse(kAccessDenied);
    uint32_t id = 0;
    const qResult result = mLobby.mAccounts.Create(name, key, token.mToken, id);
    if (!result) return Refuse(result);
    if (isNew) mMakings.push_back({address, Time::GetTime()});
    return id;
}

// A player needs one account, but a whole house may share an address.
bool AccountService::HasMadeMany(uint32_t address) {
    constexpr int64_t kHour = 3'600'000;
    constexpr int kMany = 32;
    while (!mMakings.empty() && Time::GetTime() - mMakings.front().mTime > kHour) mMakings.pop_front();
    return std::ranges::count(mMakings, address, &Making::mAddress) >= kMany;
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
