#include "game/RovuUserMgr.h"

#include "game/GameHost.h"
#include "system/PlatformMgr.h"

#include <algorithm>

RovuUserMgr* TheRovuUserMgr = nullptr;

namespace {

bool Passes(RovuUser& user, int filter) {
    LocalRovuUser* const local = user.GetLocalRovuUser();
    // Asks only those whom it may leave out: nobody knows the controllers of other machines.
    const auto isOut = [filter](int whenSo, int whenNot, auto test) {
        return (filter & (whenSo | whenNot)) && (filter & (test() ? whenSo : whenNot));
    };
    return !isOut(RovuUserMgr::kNotLocal, RovuUserMgr::kNotRemote, [&] { return local != nullptr; }) &&
           !isOut(RovuUserMgr::kNotParticipating, RovuUserMgr::kOnlyParticipating,
                  [&] { return user.IsParticipating(); }) &&
           !isOut(RovuUserMgr::kNotWithController, RovuUserMgr::kOnlyWithController,
                  [&] { return local && local->ConnectedControllerType() != kControllerNone; }) &&
           !isOut(RovuUserMgr::kNotSignedIn, RovuUserMgr::kOnlySignedIn,
                  [&] { return !local || ThePlatformMgr.IsUserSignedIn(local); });
}

std::vector<LocalRovuUser*> LocalOnesOf(const std::vector<RovuUser*>& users) {
    std::vector<LocalRovuUser*> local;
    for (RovuUser* user : users)
        if (user->GetLocalRovuUser()) local.push_back(user->GetLocalRovuUser());
    return local;
}

} // namespace

RovuUserMgr::RovuUserMgr() { TheUserMgr = TheRovuUserMgr = this; }

RovuUserMgr::~RovuUserMgr() {
    TheUserMgr = nullptr;
    TheRovuUserMgr = nullptr;
}

void RovuUserMgr::GetUsers(std::vector<User*>& users) const {
    for (const auto& user : mUsers) users.push_back(user.get());
}

// ---- One user

RovuUser* RovuUserMgr::TryGetRovuUser(const UserGuid& guid) const {
    return dynamic_cast<RovuUser*>(TryGetUser(guid));
}
RovuUser* RovuUserMgr::GetRovuUser(const UserGuid& guid) const {
    return dynamic_cast<RovuUser*>(GetUser(guid));
}

RovuUser* RovuUserMgr::GetRovuUser(const User* user) const {
    for (const auto& own : mUsers)
        if (own.get() == user) return own.get();
    return nullptr;
}

LocalRovuUser* RovuUserMgr::GetLocalRovuUser(const LocalUser* user) const {
    RovuUser* const own = GetRovuUser(user);
    return own ? own->GetLocalRovuUser() : nullptr;
}

RovuUser* RovuUserMgr::GetUserFromSlot(int slot) const {
    for (const auto& user : mUsers)
        if (slot != -1 && user->GetSlot() == slot) return user.get();
    return nullptr;
}

RovuUser* RovuUserMgr::GetParticipantByIndex(int i) const {
    const std::vector<RovuUser*> users = GetParticipatingRovuUsers();
    return i >= 0 && i < static_cast<int>(users.size()) ? users[i] : nullptr;
}

// ---- Slots

int RovuUserMgr::GetSlot(const UserGuid& guid) const {
    const RovuUser* user = TryGetRovuUser(guid);
    return user ? user->GetSlot() : -1;
}

void RovuUserMgr::SetSlot(const UserGuid& guid, int slot) {
    if (RovuUser* user = GetRovuUser(guid)) user->SetSlot(slot);
}

void RovuUserMgr::ResetSlots() {
    for (const auto& user : mUsers) user->SetSlot(-1);
}

// ---- Those who take part

std::vector<RovuUser*> RovuUserMgr::GetParticipatingRovuUsers() const {
    std::vector<RovuUser*> users;
    for (int slot = 0; slot < kNumSlots; ++slot)
        if (RovuUser* user = GetUserFromSlot(slot)) users.push_back(user);
    return users;
}

std::vector<LocalRovuUser*> RovuUserMgr::GetLocalParticipants() const {
    return LocalOnesOf(GetParticipatingRovuUsers());
}

int RovuUserMgr::CountLocalSingers(int belowSlot) const {
    int singers = 0;
    for (int slot = 0; slot < belowSlot; ++slot)
        if (RovuUser* user = GetUserFromSlot(slot))
            singers += user->IsLocal() && user->GetTrackType() == kTrackVocals;
    return singers;
}

// ---- All that pass a filter

std::vector<RovuUser*> RovuUserMgr::GetRovuUsers(int filter) const {
    std::vector<RovuUser*> users;
    for (const auto& user : mUsers)
        if (Passes(*user, filter)) users.push_back(user.get());
    return users;
}

std::vector<LocalRovuUser*> RovuUserMgr::GetLocalRovuUsers(int filter) const {
    return LocalOnesOf(GetRovuUsers(filter));
}

std::vector<RemoteRovuUser*> RovuUserMgr::GetRemoteRovuUsers(int filter) const {
    std::vector<RemoteRovuUser*> users;
    for (RovuUser* user : GetRovuUsers(filter | kNotLocal))
        users.push_back(dynamic_cast<RemoteRovuUser*>(user));
    return users;
}

std::vector<LocalRovuUser*> RovuUserMgr::GetLocalNonParticipantsWithAnyController() const {
    return GetLocalRovuUsers(kNotParticipating | kOnlyWithController);
}

std::vector<LocalRovuUser*>
RovuUserMgr::GetLocalNonParticipantsWithControllerType(ControllerType type) const {
    std::vector<LocalRovuUser*> users = GetLocalNonParticipantsWithAnyController();
    std::erase_if(users, [type](LocalRovuUser* user) { return user->ConnectedControllerType() != type; });
    return users;
}

// ---- Those in the network session

std::vector<RovuUser*> RovuUserMgr::GetRovuUsersInSession() const {
    std::vector<RovuUser*> users;
    for (const auto& user : mUsers)
        if (TheSession->HasUser(user.get())) users.push_back(user.get());
    return users;
}

std::vector<LocalRovuUser*> RovuUserMgr::GetLocalRovuUsersInSession() const {
    return LocalOnesOf(GetRovuUsersInSession());
}
