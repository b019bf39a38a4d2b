#include "system/User.h"

#include "core/BinStream.h"
#include "core/MakeString.h"
#include "system/Joypad.h"
#include "system/PlatformMgr.h"

const Messages<User> User::kMessages = {
    {"user_name", &User::UserName},
    {"is_local", &User::IsLocal},
};
const Properties<User> User::kProperties;

const Messages<LocalUser> LocalUser::kMessages = {
    {"get_pad_num", &LocalUser::GetPadNum},
    {"is_joypad_connected", &LocalUser::IsJoypadConnected},
};
const Properties<LocalUser> LocalUser::kProperties;

const Messages<RemoteUser> RemoteUser::kMessages;
const Properties<RemoteUser> RemoteUser::kProperties;

BinStream& operator<<(BinStream& stream, const OnlineID& id) { return stream << id.mValid; }
BinStream& operator>>(BinStream& stream, OnlineID& id) { return stream >> id.mValid; }

// Every machine has a "Player 2": the others know them by the name of its first player, as "Robin 2".
static String NameElsewhere(const User& user) {
    const LocalUser* const local = user.GetLocalUser();
    const int pad = local ? local->GetPadNum() : -1;
    const String& first = ThePlatformMgr.GetUsername();
    return pad > 0 && !first.empty() ? MakeString("%s %d", first.c_str(), pad + 1) : user.UserName();
}

void User::SyncSave(BinStream& stream, unsigned) const {
    stream << mStationID << NameElsewhere(*this).c_str() << mOnlineID;
}

void User::Reset() {
    mStationID = 0;
    mOnlineID = OnlineID();
}

LocalUser::LocalUser() {
    SetUserGuid(UserGuid(YrGuid::Generate()));
    JoypadAddUser(this);
}

LocalUser::~LocalUser() { JoypadRemoveUser(this); }

const char* LocalUser::UserName() const { return ThePlatformMgr.GetName(GetPadNum()); }
int LocalUser::GetPadNum() const { return JoypadGetUsersPadNum(this); }
bool LocalUser::IsJoypadConnected() const { return JoypadIsConnectedPadNum(GetPadNum()); }
void LocalUser::UpdateOnlineID() { ThePlatformMgr.GetOnlineID(GetPadNum(), &mOnlineID); }

// Names are shown, and name objects: somebody else's is kept short.
void RemoteUser::SyncLoad(BinStream& stream, unsigned) {
    char name[64];
    stream >> mStationID;
    stream.ReadString(name, sizeof(name));
    stream >> mOnlineID;
    mUserName = name;
}

void RemoteUser::Reset() {
    User::Reset();
    mUserName = "";
}
