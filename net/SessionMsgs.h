#pragma once
// What the session tells its listeners.

#include "core/Msg.h"
#include "system/User.h"

// How a join ended.
enum JoinResponseError : int {
    kJoinAccepted = 0,
    kJoinNotHost = 1, // decided by the host:
    kJoinHostBusy = 2,
    kJoinNoRoom = 3,
    kJoinOtherMode = 4,
    kJoinNoAnswer = 5,      // by the joiner
    kJoinAlreadyThere = 6,  // before it tried
    kJoinNotAlone = 7,      // the same
    kJoinNotConnected = 8,  // by the joiner
    kJoinUserIsMember = 9,  // by the host
    kJoinNotAuthentic = 10, // by the game's rules; the custom error says why
};

// A session of this console's own is ready, or could not be made.
struct SessionReadyMsg : Message {
    explicit SessionReadyMsg(bool success) : Message(Type(), int(success)) {}
    static Symbol Type() { return "session_ready"; }
};
struct SessionDisabledMsg : Message {
    SessionDisabledMsg() : Message(Type()) {}
    static Symbol Type() { return "session_disabled"; }
};
// NetSession::IsBusy has another answer.
struct SessionBusyMsg : Message {
    SessionBusyMsg() : Message(Type()) {}
    static Symbol Type() { return "session_busy"; }
};
struct JoinResultMsg : Message {
    JoinResultMsg(JoinResponseError error, int customError) : Message(Type(), int(error), customError) {}
    static Symbol Type() { return "join_result"; }
};
// The host has answered somebody who wants to join.
struct ProcessedJoinRequestMsg : Message {
    explicit ProcessedJoinRequestMsg(bool accepted) : Message(Type(), int(accepted)) {}
    static Symbol Type() { return "processed_join_request"; }
};
struct AddUserResultMsg : Message {
    explicit AddUserResultMsg(bool success) : Message(Type(), int(success)) {}
    static Symbol Type() { return "add_user_result"; }
};

// About a user of another console.
struct RemoteUserMsg : Message {
    RemoteUserMsg(Symbol type, User* user) : Message(type, static_cast<Yrn::Object*>(user)) {}
    explicit RemoteUserMsg(DataArray* message) : Message(message) {}
    User* GetUser() const { return dynamic_cast<User*>((*this)->GetObj(2)); }
};
struct NewRemoteUserMsg : RemoteUserMsg {
    explicit NewRemoteUserMsg(User* user) : RemoteUserMsg(Type(), user) {}
    explicit NewRemoteUserMsg(DataArray* message) : RemoteUserMsg(message) {}
    static Symbol Type() { return "new_remote_user"; }
};
struct RemovingRemoteUserMsg : RemoteUserMsg {
    explicit RemovingRemoteUserMsg(User* user) : RemoteUserMsg(Type(), user) {}
    static Symbol Type() { return "removing_remote_user"; }
};
struct RemoteUserLeftMsg : RemoteUserMsg {
    explicit RemoteUserLeftMsg(User* user) : RemoteUserMsg(Type(), user) {}
    explicit RemoteUserLeftMsg(DataArray* message) : RemoteUserMsg(message) {}
    static Symbol Type() { return "remote_user_left"; }
};
struct RemoteUserUpdatedMsg : RemoteUserMsg {
    explicit RemoteUserUpdatedMsg(User* user) : RemoteUserMsg(Type(), user) {}
    static Symbol Type() { return "remote_user_updated"; }
};

// The agreed moment has come; the game is over.
struct SyncStartGameMsg : Message {
    SyncStartGameMsg() : Message(Type()) {}
    static Symbol Type() { return "sync_start_game"; }
};
struct GameEndedMsg : Message {
    explicit GameEndedMsg(int result) : Message(Type(), result) {}
    static Symbol Type() { return "game_ended"; }
};
struct SettingsChangedMsg : Message {
    SettingsChangedMsg() : Message(Type()) {}
    static Symbol Type() { return "settings_changed"; }
};
