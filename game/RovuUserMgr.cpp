#include "game/RovuUserMgr.h"

#include <algorithm>

RovuUserMgr* TheRovuUserMgr = nullptr;

RovuUserMgr::RovuUserMgr() { TheUserMgr = TheRovuUserMgr = this; }

RovuUserMgr::~RovuUserMgr() {
    TheUserMgr = nullptr;
    TheRovuUserMgr = nullptr;
}

void RovuUserMgr::GetUsers(std::vector<User*>& users) const {
    for (const auto& user : mUsers) users.push_back(user.get());
}

RovuUser* RovuUserMgr::GetRovuUser(const UserGuid& guid, bool fail) const {
    return dynamic_cast<RovuUser*>(GetUser(guid, fail));
}

RovuUser* RovuUserMgr::GetUserFromSlot(int slot) const {
    for (const auto& user : mUsers)
        if (slot != -1 && user->GetSlot() == slot) return user.get();
    return nullptr;
}

void RovuUserMgr::GetParticipatingRovuUsers(std::vector<RovuUser*>& users) const {
    const size_t first = users.size();
    for (const auto& user : mUsers)
        if (user->IsParticipating()) users.push_back(user.get());
    std::sort(users.begin() + first, users.end(),
              [](const RovuUser* a, const RovuUser* b) { return a->GetSlot() < b->GetSlot(); });
}

int RovuUserMgr::GetNumParticipants() const {
    return static_cast<int>(std::count_if(mUsers.begin(), mUsers.end(),
                                          [](const auto& user) { return user->IsParticipating(); }));
}
