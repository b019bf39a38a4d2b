#pragma once
// Accounts for the players who come in as guests. A name changes only for the installation that the account
// belongs to.

#include "middleware/lobby/AccountManagementProtocol.h"
#include "middleware/lobby/NintendoManagementProtocol.h"
#include "server/Service.h"

#include <deque>

namespace LobbyServer {

class AccountService : public HallService {
public:
    explicit AccountService(Lobby& lobby);

private:
    uint32_t CustomCreateAccount(const Nimbrel::String& name, const Nimbrel::String& key, uint32_t,
                                 const Nimbrel::String&, const Nimbrel::AnyObject& data);
    bool HasMadeMany(uint32_t address);

    struct Making {
        uint32_t mAddress = 0;
        Nimbrel::Time mTime;
    };
    std::deque<Making> mMakings; // of accounts within the last hour
};

class RenameService : public HallService {
public:
    explicit RenameService(Lobby& lobby);

private:
    void UpdateAccountNameByGuest(uint32_t principal, const Nimbrel::String& name);
};

} // namespace LobbyServer
