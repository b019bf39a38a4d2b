#include "system/UserMgr.h"

#include "core/Debug.h"
#include "core/MakeString.h"

UserMgr* TheUserMgr = nullptr;

void UserMgr::GetLocalUsers(std::vector<LocalUser*>& users) const {
    std::vector<User*> all;
    GetUsers(all);
    for (User* user : all) {
        if (LocalUser* local = user->GetLocalUser()) users.push_back(local);
    }
}

void UserMgr::GetRemoteUsers(std::vector<RemoteUser*>& users) const {
    std::vector<User*> all;
    GetUsers(all);
    for (User* user : all) {
        if (RemoteUser* remote = user->GetRemoteUser()) users.push_back(remote);
    }
}

User* UserMgr::TryGetUser(const UserGuid& guid) const {
    std::vector<User*> users;
    GetUsers(users);
    for (User* user : users) {
        if (user->GetUserGuid() == guid) return user;
    }
    return nullptr;
}

User* UserMgr::GetUser(const UserGuid& guid) const {
    User* const user = TryGetUser(guid);
    if (!user) TheDebug.Notify(MakeString("No user has the id %s", guid.ToString()));
    return user;
}

LocalUser* UserMgr::TryGetLocalUser(const UserGuid& guid) const {
    User* user = TryGetUser(guid);
    return user ? user->GetLocalUser() : nullptr;
}

LocalUser* UserMgr::GetLocalUserFromPadNum(int pad) const {
    std::vector<LocalUser*> users;
    GetLocalUsers(users);
    for (LocalUser* user : users) {
        if (user->GetPadNum() == pad) return user;
    }
    return nullptr;
}
