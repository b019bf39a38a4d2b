#pragma once
// The players of a session: a local user holds a pad of this machine, a remote user stands for somebody at
// another one. The band's own users are built on these (through virtual bases).

#include "core/Object.h"
#include "core/Str.h"
#include "system/OnlineID.h"
#include "system/UserGuid.h"

class LocalUser;
class RemoteUser;

class User : public virtual Yrn::Object {
    OBJECT_MIXIN(User, "User");

public:
    const UserGuid& GetUserGuid() const { return mGuid; }
    void SetUserGuid(const UserGuid& guid) { mGuid = guid; }

    virtual const char* UserName() const = 0;
    bool IsLocal() { return GetLocalUser() != nullptr; }
    virtual LocalUser* GetLocalUser() { return nullptr; }
    virtual RemoteUser* GetRemoteUser() { return nullptr; }
    const LocalUser* GetLocalUser() const { return const_cast<User*>(this)->GetLocalUser(); }
    const RemoteUser* GetRemoteUser() const { return const_cast<User*>(this)->GetRemoteUser(); }

    // The network station that the user plays at; 0 outside a session.
    unsigned StationID() const { return mStationID; }
    void SetStationID(unsigned id) { mStationID = id; }
    const OnlineID& GetOnlineID() const { return mOnlineID; }

    // What the other machines of the session must know. The mask picks the groups that derived classes add.
    virtual void SyncSave(BinStream& stream, unsigned mask) const;

    virtual void Reset();

protected:
    UserGuid mGuid;
    unsigned mStationID = 0;
    OnlineID mOnlineID;
};

class LocalUser : public virtual User {
    OBJECT_MIXIN(LocalUser, "LocalUser", User);

public:
    LocalUser(); // takes the first pad that has no user
    ~LocalUser() override;

    const char* UserName() const override;
    LocalUser* GetLocalUser() override { return this; }

    int GetPadNum() const; // 0 to 7, or -1 when all pads have other users
    bool IsJoypadConnected() const;
    void UpdateOnlineID();
};

class RemoteUser : public virtual User {
    OBJECT_MIXIN(RemoteUser, "RemoteUser", User);

public:
    const char* UserName() const override { return mUserName.c_str(); }
    RemoteUser* GetRemoteUser() override { return this; }

    // Reads what the user's own machine wrote with SyncSave.
    virtual void SyncLoad(BinStream& stream, unsigned mask);
    void Reset() override;

private:
    String mUserName;
};
