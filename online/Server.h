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
#include <optional>
#include <utility>

namespace Nimbrel {
class ClientProtocol;
class FriendsClient;
class MatchMakingClient;
class MessagingClient;
class SecureConnectionClient;
class ServiceClient;
} // namespace Nimbrel

enum NamingResult {
    kNameAccepted,
    kNameTaken,
    kNameProfane,     // says the lobby
    kNameProfaneHere, // says the console
    kNameInvalid,
};

class Server : public MsgSource {
    OBJECT_MIXIN(Server, "Server", MsgSource);

public:
    Server();
    ~Server() override;
    void Init();
    void Poll(); // once a frame
    void Terminate();

    // ---- The sign-in. Its listeners hear "server_status_changed".

    bool HasAddress() const { return !mHost.empty(); }
    void Login();
    void Logout();
    bool IsConnected() const { return mStep == kConnected; }
    bool IsLoggingIn() const { return mStep == kLookingUp || mStep == kLoggingIn; }
    // Of the last login: the low half of its result; 0 for none.
    int GetLoginError() const { return mLoginError; }
    unsigned GetPlayerID(int pad) const; // the lobby's, for all who play here; 0 for nobody

    // ---- The player's name. Its listeners hear "naming_result_msg".

    bool HasName() const;                                          // a saved one, or a new one
    void SetNewUsername(const char* name) { mNewUsername = name; } // for the next login
    void RenameUser(const char* name);
    bool ReturnedNamingError() { return std::exchange(mNamingError, false); } // once for each refusal

    // ---- The lobby's services. Null while nobody is signed in.

    Nimbrel::SecureConnectionClient* GetSecureConnectionClient() const;
    Nimbrel::MatchMakingClient* GetMatchMakingClient() const;
    Nimbrel::ClientProtocol* GetCustomMatchMakingClient() const; // online/protocols/CustomMatchMaking.h
    Nimbrel::FriendsClient* GetFriendsClient() const;
    Nimbrel::MessagingClient* GetMessagingClient() const;
    Nimbrel::ServiceClient* GetCompetitionClient() const;
    Nimbrel::ServiceClient* GetPersistentStoreClient() const;

private:
    enum Step { kOffline, kLookingUp, kLoggingIn, kConnected };
    struct Lobby; // the middleware's side
    struct Services;

    void ReadSettings();
    void PollLookup();
    void PollLogin();
    void PollRename();
    void OnLoggedIn();
    void FailLogin(unsigned result, std::optional<NamingResult> refusal = {});
    void LogoutImpl(bool notify);
    void RefuseName(NamingResult result);

    String mHost;
    int mPort = 0;
    String mAddress; // the host's, once it was looked up

    Step mStep = kOffline;
    bool mLogoutPending = false;
    int mLoginError = 0;
    String mNewUsername;
    bool mIsNaming = false; // the login has a new name
    bool mNamingError = false;

    std::unique_ptr<Lobby> mLobby;       // since the first login
    std::unique_ptr<Services> mServices; // while connected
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

struct NamingResultMsg : Message {
    explicit NamingResultMsg(NamingResult result) : Message(Type(), int(result)) {}
    static Symbol Type() { return "naming_result_msg"; }
};
