#pragma once
// The sign-in to the lobby, without which nobody plays online. Nobody is signed in yet: the lobby's clients
// will do that. Its listeners hear "server_status_changed".

#include "core/Msg.h"

class Server : public MsgSource {
    OBJECT_MIXIN(Server, "Server", MsgSource);

public:
    void Init(); // its name for scripts
    bool IsConnected() const { return false; }
    void Logout() {}                                      // nothing without a login
    unsigned GetPlayerID(int /*pad*/) const { return 0; } // the lobby's; 0 for nobody
};

extern Server& TheServer;

struct ServerStatusChangedMsg : Message {
    explicit ServerStatusChangedMsg(bool connected) : Message(Type(), int(connected)) {}
    explicit ServerStatusChangedMsg(DataArray* message) : Message(message) {}
    static Symbol Type() { return "server_status_changed"; }
    bool Connected() const { return (*this)->Int(2) != 0; }
};
