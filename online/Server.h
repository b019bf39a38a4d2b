#pragma once
// The sign-in to the lobby, without which nobody plays online. It has the clients of the lobby's services for
// as long as the player is signed in, and looks after the player's name, by which the others know them. It is
// the object "server".
//
// FALWEN_SERVER, or else the block `net` `server` of the configuration, names the lobby. While neither does,
// nobody can sign in, and no port is opened.

#include "core/Msg.h"
#include "core/Str.h"

#include <memory>

namespace Nimbrel {
class ClientProtocol;
class FriendsClient;
class MatchMakingClient;
class MessagingClient;
class NintendoClient;
class SecureConnectionClient;
class ServiceClient;
} // namespace Nimbrel

class Server : public MsgSource {
    OBJECT_MIXIN(Server, "Server", MsgSource);

public:
    Server();
    ~Server() override;
    void Init();
    void Poll(); // once a frame
    void Terminate();

    // ---- The sign-in. Its listeners hear "server_status_changed".

    bool HasAddress() const { return !mAddress.empty(); }
    void Login();
    void Logout();
    bool IsConnected() const { return mConnected; }
    bool IsLoggingIn() const { return mLoggingIn; }
    int GetLoginError() const {
        return mLoginError;
    }                                    // of the last login: the low half of its result; 0 for none
    unsigned GetPlayerID(int pad) const; // the lobby's, for all who play here; 0 for nobody

    // ---- The player's name. Its listeners hear "naming_result_msg".

    bool HasName() const;                                            // a saved one, or a new one
    void SetNewUsername(const String& name) { mNewUsername = name; } // for the next login
    void RenameUser(const String& name);
    bool ReturnedNamingError(); // once for each name that was refused

    // ---- The lobby's services. Null while nobody is signed in.

    Nimbrel::NintendoClient* GetNintendoClient() const; // knows the friend codes; there from the start
    Nimbrel::SecureConnectionClient* GetSecureConnectionClient() const;
    Nimbrel::MatchMakingClient* GetMatchMakingClient() const;
    Nimbrel::ClientProtocol* GetCustomMatchMakingClient() const; // online/protocols/CustomMatchMaking.h
    Nimbrel::FriendsClient* GetFriendsClient() const;
    Nimbrel::MessagingClient* GetMessagingClient() const;
    Nimbrel::ServiceClient* GetCompetitionClient() const;
    Nimbrel::ServiceClient* GetPersistentStoreClient() const;

private:
    String mAddress;
    String mNewUsername;
    bool mConnected = false;
    bool mLoggingIn = false;
    int mLoginError = 0;
};

extern Server& TheServer;

// ---- What the listeners hear

struct ServerStatusChangedMsg : Message {
    explicit ServerStatusChangedMsg(bool connected) : Message(Type(), int(connected)) {}
    explicit ServerStatusChangedMsg(DataArray* message) : Message(message) {}
    static Symbol Type() { return "server_status_changed"; }
    bool Connected() const { return (*this)->Int(2) != 0; }
};
// A player has signed in.
struct UserLoginMsg : Message {
    explicit UserLoginMsg(int pad) : Message(Type(), pad) {}
    static Symbol Type() { return "user_login"; }
};

enum NamingResult {
    kNameAccepted,
    kNameTaken,
    kNameProfane,     // says the lobby
    kNameProfaneHere, // says the console
    kNameInvalid,
};
struct NamingResultMsg : Message {
    explicit NamingResultMsg(NamingResult result) : Message(Type(), int(result)) {}
    static Symbol Type() { return "naming_result_msg"; }
};
