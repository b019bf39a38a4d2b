#include "online/Server.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "middleware/lobby/CompetitionClient.h"
#include "middleware/lobby/FriendsClient.h"
#include "middleware/lobby/LobbyResult.h"
#include "middleware/lobby/MatchMakingClient.h"
#include "middleware/lobby/MessagingClient.h"
#include "middleware/lobby/NATTraversalClient.h"
#include "middleware/lobby/NintendoClient.h"
#include "middleware/lobby/PersistentStoreClient.h"
#include "middleware/lobby/SecureConnectionClient.h"
#include "middleware/lobby/StreamManager.h"
#include "online/LobbyCall.h"
#include "online/protocols/CustomMatchMaking.h"
#include "platform/Settings.h"
#include "system/PlatformMgr.h"

#include <cstdlib>
#include <optional>

using Nimbrel::MakeRef, Nimbrel::qResult, Nimbrel::Ref, Nimbrel::Scheduler, Nimbrel::ScopedCS;

Server& TheServer = *new Server;

const Messages<Server> Server::kMessages = {
    {"has_address", &Server::HasAddress},
    {"login", &Server::Login},
    {"logout", &Server::Logout},
    {"is_connected", &Server::IsConnected},
    {"get_dwc_error", &Server::GetLoginError},
    {"clear_dwc_error", [](Server& self) { self.mLoginError = 0; }},

    // The player's name
    {"set_new_username", &Server::SetNewUsername},
    {"get_username", [](Server& self) { return self.mNewUsername; }},
    {"check_for_new_username", [](Server& self) { return !self.mNewUsername.empty(); }},
    {"clear_new_username",
     [](Server& self) {
         self.mNewUsername = "";
         return "";
     }},
    {"rename_user", &Server::RenameUser},
};
const Properties<Server> Server::kProperties;

// ---- The middleware's side. Its own thread uses all of this as well, so nothing of it comes or goes but
// under the scheduler's lock.

struct Server::Lobby {
    const Nimbrel::SandboxConnectionInfo mInfo;
    Ref<Nimbrel::Credentials> mCredentials = {};         // of the login
    std::optional<LobbyCall<>> mLogin, mRename, mLogout; // the latest of each kind
    Nimbrel::NintendoClient mClient = {}; // goes first, and waits for a login that is under way
};

struct Server::Services {
    bool Bind(Nimbrel::Credentials& credentials) {
        return mMatchMaking.Bind(&credentials) &&
               mMatchMaking.RegisterExtraProtocol(mCustomMatchMaking,
                                                  Nimbrel::CustomMatchMaking::kProtocolID) &&
               mFriends.Bind(&credentials) && mMessaging.Bind(&credentials) &&
               mPersistentStore.Bind(&credentials) && mCompetition.Bind(&credentials) &&
               mNATTraversal.Bind(&credentials);
    }

    Ref<Nimbrel::ClientProtocol> mCustomMatchMaking = MakeRef<Nimbrel::ClientProtocol>();
    Nimbrel::MatchMakingClient mMatchMaking;
    Nimbrel::FriendsClient mFriends;
    Nimbrel::MessagingClient mMessaging{true};
    Nimbrel::PersistentStoreClient mPersistentStore;
    Nimbrel::CompetitionClient mCompetition;
    Nimbrel::NATTraversalClient mNATTraversal;
};

static bool IsOver(const std::optional<LobbyCall<>>& call) { return call && !call->IsInProgress(); }

// ---- Start and end

Server::Server() = default;
Server::~Server() = default;

void Server::Init() {
    SetName("server", ObjectDir::sMainDir);
    ReadSettings();
}

// FALWEN_SERVER may name another port, too: "name:9300".
void Server::ReadSettings() {
    const DataArray* const settings = SystemConfig("net", "server");
    if (!settings) return;
    mHost = settings->FindArray("address")->Str(1);
    mPort = settings->FindArray("port")->Int(1);
    Nimbrel::StreamManager::SetSandboxAccessKey(settings->FindArray("access_key")->Str(1));

    const std::string named = SettingText(Setting::Server);
    if (named.empty()) return;
    const size_t colon = named.find(':');
    mHost = named.substr(0, colon).c_str();
    if (colon == std::string::npos) return;
    const int port = std::atoi(named.c_str() + colon + 1);
    constexpr int kLast = 65534; // the server has the next one, too
    if (port < 1 || port > kLast)
        return TheDebug.Tell(MakeString("FALWEN_SERVER names no port: %s", named.c_str()));
    mPort = port;
}

void Server::Terminate() {
    if (IsConnected()) LogoutImpl(false);
    // Nobody who quits waits for a server that may be silent: such a login or logout ends with the program.
    constexpr uint32_t kPatience = 500; // ms
    const bool isSilent =
        mStep == kLoggingIn || (mLobby && mLobby->mLogout && !(**mLobby->mLogout).Wait(kPatience));
    if (isSilent) (void)mLobby.release();
    mStep = kOffline;
    mLobby.reset();
    SetName(nullptr, nullptr);
}

void Server::Poll() {
    if (mStep == kLookingUp) PollLookup();
    if (mStep == kLoggingIn) PollLogin();
    if (IsConnected() && !mLobby->mClient.IsConnected()) Logout(); // it has been lost
    if (IsConnected()) PollRename();
}

// ---- Signing in

bool Server::HasName() const { return !mNewUsername.empty() || !ThePlatformMgr.GetUsername().empty(); }

void Server::Login() {
    if (IsConnected()) {
        Export(ServerStatusChangedMsg(true), false);
        return;
    }
    if (IsLoggingIn() || !HasAddress()) return;
    mNamingError = mLogoutPending = false;
    mLoginError = 0;
    mStep = kLookingUp;
    if (mAddress.empty()) ThePlatformMgr.StartDNSLookup(mHost.c_str());
}

// A logout may still be under way, and keeps the connection to itself.
void Server::PollLookup() {
    if (mLobby && mLobby->mLogout && !IsOver(mLobby->mLogout)) return;
    if (mAddress.empty() && !ThePlatformMgr.CheckDNSLookup(mAddress)) return;
    if (mLogoutPending) return FailLogin(0);
    if (mAddress.empty())
        return FailLogin(qResult::kTimeout); // nobody knows the name; it may be known next time

    // A name that the console refuses must not reach the lobby, which might take it.
    mIsNaming = !mNewUsername.empty();
    if (mIsNaming && ThePlatformMgr.IsProfane()) return FailLogin(0, kNameProfaneHere);
    const DataArray& settings = *SystemConfig("net", "server");
    if (!mLobby)
        mLobby = std::make_unique<Lobby>(Nimbrel::SandboxConnectionInfo{
            mAddress.c_str(), static_cast<uint16_t>(mPort), settings.FindArray("guest_password")->Str(1),
            static_cast<uint32_t>(settings.FindArray("login_timeout")->Int(1))});
    const String& name = mIsNaming ? mNewUsername : ThePlatformMgr.GetUsername();
    mStep = kLoggingIn;
    if (!mLobby->mClient.Login(*mLobby->mLogin.emplace(), name.c_str(), mLobby->mInfo, &mLobby->mCredentials))
        FailLogin(qResult::kOperationAborted);
}

void Server::PollLogin() {
    if (!IsOver(mLobby->mLogin)) return;
    mLobby->mLogin->HasSucceeded() ? OnLoggedIn() : FailLogin(mLobby->mLogin->GetOutcome());
}

void Server::OnLoggedIn() {
    mStep = kConnected;
    if (mLogoutPending) return Logout();
    bool isBound;
    {
        ScopedCS lock(Scheduler::GlobalSystemLock());
        mServices = std::make_unique<Services>();
        isBound = mServices->Bind(*mLobby->mCredentials);
    }
    if (!isBound) return Logout();
    // Whoever hears of this may sign the player out again.
    if (std::exchange(mIsNaming, false)) Export(NamingResultMsg(kNameAccepted), false);
    if (IsConnected()) Export(ServerStatusChangedMsg(true), false);
    if (IsConnected()) Export(UserLoginMsg(0), false);
}

// ---- Refusals

static constexpr struct {
    qResult mResult;
    NamingResult mNaming;
} kNamingResults[] = {
    {Nimbrel::kInvalidUsername, kNameInvalid},
    {Nimbrel::kInvalidPassword, kNameTaken},
    {Nimbrel::kProfaneUsername, kNameProfane},
};

static std::optional<NamingResult> NamingResultOf(unsigned result) {
    for (const auto& [refusal, naming] : kNamingResults)
        if (result == refusal.GetCode()) return naming;
    return {};
}

// Whoever hears of it may try the next name at once.
void Server::RefuseName(NamingResult result) {
    mNamingError = true;
    Export(NamingResultMsg(result), false);
}

void Server::FailLogin(unsigned result, std::optional<NamingResult> refusal) {
    mStep = kOffline;
    mLoginError = static_cast<int>(result & 0xFFFF);
    mNewUsername = "";
    ThePlatformMgr.CloseNintendoConnection();
    if (result) TheDebug.Notify(Nimbrel::FormatQErrorCodeString("Signing in has failed", result).c_str());
    if (!refusal) refusal = NamingResultOf(result);
    if (refusal) RefuseName(*refusal);
    Export(ServerStatusChangedMsg(false), false);
}

// ---- Signing out

void Server::Logout() {
    if (IsLoggingIn()) mLogoutPending = true;
    if (IsConnected()) LogoutImpl(true);
}

void Server::LogoutImpl(bool notify) {
    mStep = kOffline;
    mLogoutPending = false;
    {
        ScopedCS lock(Scheduler::GlobalSystemLock());
        mServices.reset();
        mLobby->mCredentials = nullptr;
    }
    mLobby->mRename.reset();
    mLobby->mClient.Logout(*mLobby->mLogout.emplace());
    ThePlatformMgr.CloseNintendoConnection();
    if (notify) Export(ServerStatusChangedMsg(false), false);
}

// ---- A new name for the account

void Server::RenameUser(const char* name) {
    if (!IsConnected() || mLobby->mRename) return;
    if (ThePlatformMgr.IsProfane()) {
        ThePlatformMgr.ClearProfane();
        return RefuseName(kNameProfaneHere);
    }
    mNewUsername = name;
    mLobby->mClient.UpdateAccountNameByGuest(*mLobby->mRename.emplace(), mLobby->mInfo,
                                             ThePlatformMgr.GetUsername().c_str(), name);
}

// A name that is refused also ends the login, as it does when it is a first one.
void Server::PollRename() {
    if (!IsOver(mLobby->mRename)) return;
    const bool success = mLobby->mRename->HasSucceeded();
    const auto refusal = NamingResultOf(mLobby->mRename->GetOutcome());
    mLobby->mRename.reset();
    if (success) {
        Export(NamingResultMsg(kNameAccepted), false);
        return;
    }
    mNewUsername = "";
    if (refusal) RefuseName(*refusal);
    Logout();
}

// ---- Who is signed in, and to what

unsigned Server::GetPlayerID(int) const { return IsConnected() ? mLobby->mCredentials->GetPrincipalID() : 0; }

Nimbrel::SecureConnectionClient* Server::GetSecureConnectionClient() const {
    return mServices ? mLobby->mClient.GetSecureConnectionClient() : nullptr;
}
Nimbrel::MatchMakingClient* Server::GetMatchMakingClient() const {
    return mServices ? &mServices->mMatchMaking : nullptr;
}
Nimbrel::ClientProtocol* Server::GetCustomMatchMakingClient() const {
    return mServices ? mServices->mCustomMatchMaking.Get() : nullptr;
}
Nimbrel::FriendsClient* Server::GetFriendsClient() const {
    return mServices ? &mServices->mFriends : nullptr;
}
Nimbrel::MessagingClient* Server::GetMessagingClient() const {
    return mServices ? &mServices->mMessaging : nullptr;
}
Nimbrel::ServiceClient* Server::GetCompetitionClient() const {
    return mServices ? &mServices->mCompetition : nullptr;
}
Nimbrel::ServiceClient* Server::GetPersistentStoreClient() const {
    return mServices ? &mServices->mPersistentStore : nullptr;
}
