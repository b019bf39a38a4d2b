#pragma once
// Owns the band's users and finds them by id and slot.

#include "game/RovuUser.h"
#include "system/UserMgr.h"

#include <memory>
#include <vector>

class RovuUserMgr : public UserMgr {
public:
    RovuUserMgr();
    ~RovuUserMgr() override;

    void AddUser(std::unique_ptr<RovuUser> user) { mUsers.push_back(std::move(user)); }

    // Null when there is none. With fail set a notice says so.
    void GetUsers(std::vector<User*>& users) const override;
    RovuUser* GetRovuUser(const UserGuid& guid, bool fail) const;
    RovuUser* GetUserFromSlot(int slot) const;

    // Those who take part, in the order of their slots.
    void GetParticipatingRovuUsers(std::vector<RovuUser*>& users) const;
    int GetNumParticipants() const;
    bool IsMultiplayerGame() const { return GetNumParticipants() > 1; }

private:
    std::vector<std::unique_ptr<RovuUser>> mUsers;
};

extern RovuUserMgr* TheRovuUserMgr;
