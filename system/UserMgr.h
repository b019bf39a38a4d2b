#pragma once
// Finds users by id or pad. The band's user manager owns the users and answers here for the layers below it.

#include "system/User.h"

#include <vector>

class UserMgr {
public:
    virtual ~UserMgr() = default;

    virtual void GetUsers(std::vector<User*>& users) const = 0;
    void GetLocalUsers(std::vector<LocalUser*>& users) const;
    void GetRemoteUsers(std::vector<RemoteUser*>& users) const;

    // Null when there is none. With fail set a notice says so.
    User* TryGetUser(const UserGuid& guid) const;
    User* GetUser(const UserGuid& guid) const; // one that must be there: a notice says that it isn't
    LocalUser* TryGetLocalUser(const UserGuid& guid) const;
    LocalUser* GetLocalUserFromPadNum(int pad) const;
};

extern UserMgr* TheUserMgr; // null until the band's users exist
