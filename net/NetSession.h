#pragma once
// The session: who takes part, at this console and at others, and which console holds it. It lets users in
// and out, starts the game at one agreed moment and ends it, and tells its listeners of every change. Play at
// one machine goes through it as well, with nobody else in it. It is the object "session".
//
// What needs other machines to find this one (publishing the session, connecting to another) is left to a
// class derived from this, which the link to the middleware provides.

#include "core/Msg.h"
#include "core/Timer.h"
#include "net/JobMgr.h"
#include "net/MatchmakingSettings.h"
#include "net/NetMessage.h"
#include "net/SessionMsgs.h"

#include <memory>
#include <optional>
#include <vector>

class NetBlock;
class NetSearchResult;
struct AddUserRequestMsg;
struct AddUserResponseMsg;
struct EndGameMsg;
struct Friend;
struct JoinRequestMsg;
struct JoinResponseMsg;
struct Newcomer;
struct NewUserMsg;
struct UpdateUserDataMsg;
struct UserStat;
struct VoiceDataMsg;

// Which session it is: the lobby's id for it, and for the player who hosts it.
struct SessionData {
    unsigned mGatheringID = 0;
    unsigned mHostPlayerID = 0;
    bool operator==(const SessionData&) const = default;
    void SyncRecord(Record& record) { record(mGatheringID, mHostPlayerID); }
};

class NetSession : public MsgSource {
    OBJECT_MIXIN(NetSession, "NetSession", MsgSource);

public:
    enum SessionState {
        kNone,
        kCreating,         // what the stations share is being made
        kRegistering,      // the lobby is told of the session
        kInSession,        // idle
        kAskingToJoin,     // the same still, until the lobby agrees that another console's is joined
        kJoinCreating,     // on the way to another console's session:
        kConnecting,       //
        kAwaitingResponse, // its host has been asked
        kJoinRefused,      // an own session is being made again
        kAddingUser,       // the host has been asked to let in one more user of this console
        kArbitrating,      // a ranked game waits for every console,
        kDoneArbitrating,  // and for the lobby
        kCountingDown,     // to the moment that all consoles start at
        kPlaying,
    };

    NetSession();
    ~NetSession() override;

    static void RegisterMessages();
    void Poll(); // once a frame

    // ---- A session of this console's own, another's, or none

    void Reset(LocalUser* host, bool viaJobQueue); // answers with "session_ready"
    void Join(const NetSearchResult* result);      // answers with "join_result"
    void GiveUpJoining();                          // likewise
    void Clear();                                  // no session, and every user as new
    void Disconnect();                             // whoever plays elsewhere is gone
    void TerminateSession();

    bool IsDisabled() const { return mState == kNone; }
    bool IsBusy() const;
    bool IsJoining() const { return mState >= kJoinCreating && mState <= kJoinRefused; }
    bool IsInGame() const { return mState == kPlaying; }
    bool IsHost() const;
    bool IsLocal() const; // nobody plays elsewhere
    SessionState GetState() const { return mState; }
    SessionSettings& GetSettings() { return mSettings; }

    // ---- Users, in the order in which they came

    void AddLocalUser(LocalUser* user); // answers with "add_user_result"
    void RemoveLocalUser(LocalUser* user);
    bool HasUser(const User* user) const;
    const std::vector<User*>& Users() const { return mUsers; }
    void GetUserList(std::vector<User*>& users) const;
    void GetLocalUserList(std::vector<LocalUser*>& users) const;
    int NumUsers() const { return static_cast<int>(mUsers.size()); }
    int NumOpenSlots() const;
    void SendAway(unsigned station); // by who holds the session: at once, whatever that console says
    // The same, if it has kept this console waiting for too long since that was ready.
    void LosePatience(unsigned station, Timer& sinceReady);
    LocalUser* GetLocalHost() const { return mLocalHost; }
    void UpdateUserData(User* user, unsigned dirtyMask); // tells the others what changed

    // ---- The game

    void StartGame(); // on the leader's console, once everybody is ready; answers with "sync_start_game"
    void EndGame(int result, bool flag);

    // ---- Messages to other consoles. Without any, they go nowhere.

    void SendMsg(const User* user, const NetMessage& message, PacketType type);
    void SendMsgToAll(const NetMessage& message, PacketType type);
    void SendToAllClientsExcept(const NetMessage& message, PacketType type, unsigned station);
    bool IsBelieved(const NetMessage& message, NetSender rule, unsigned station) const;
    bool IsStationInSession(unsigned station) const;
    bool IsHostStation(unsigned station) const;
    bool IsLeaderStation(unsigned station) const; // the host's while there is no leader

    // ---- What other consoles say (net/SessionMessages.h)

    bool OnMsg(const JoinRequestMsg& request); // whether they are let in
    void OnMsg(const JoinResponseMsg& response);
    void OnMsg(const NewUserMsg& message);
    bool OnMsg(const AddUserRequestMsg& request);
    void OnMsg(const AddUserResponseMsg& response);
    void OnMsg(const UpdateUserDataMsg& message);
    void OnMsg(const EndGameMsg& message);
    virtual void OnMsg(const VoiceDataMsg&) {}
    void ProcessUserLeftMsg(const UserGuid& user);
    void OnBeginArbitration(unsigned starter);
    void SetDoneArbitrating(unsigned station);
    void OnStartGameOnTime(unsigned long long time);

    // ---- For the jobs, when they end

    void OnAskToJoinJobComplete(bool success);
    void OnCreateSessionJobComplete();
    void OnRegisterSessionJobComplete(bool success);
    void OnConnectSessionJobComplete(bool success);

    // ---- What depends on the lobby. Play at one machine needs none of it.

    virtual void WriteStats(const std::vector<UserStat>& /*stats*/) {}
    virtual void SetInvitesAllowed(bool /*allowed*/) {}
    virtual void InviteFriend(Friend* /*to*/, const char* /*subject*/, const char* /*text*/) {}
    virtual void UpdateSettings() {} // publishes them anew
    virtual void OnSetPublic(bool /*isPublic*/) {}
    virtual void MigrateHost() {}

protected:
    // Null where that cannot be done.
    virtual std::unique_ptr<Job> PrepareRegisterHostSessionJob(); // makes the session known to the lobby
    virtual std::unique_ptr<Job> PrepareAskToJoinJob() { return nullptr; }      // nobody has to be asked
    virtual std::unique_ptr<Job> PrepareConnectSessionJob() { return nullptr; } // to the one that is joined
    virtual std::unique_ptr<Job> PrepareRegisterArbitrationJob() { return nullptr; }
    virtual void FinishJoin(const JoinResponseMsg& /*response*/) {}
    virtual void DeleteSession() {} // withdraws it from the lobby
    virtual void StartSession();
    virtual void EndSession(bool flag);

    SessionData mData;                       // of the session that this console is in
    std::optional<SessionData> mPendingData; // of the one being joined
    SessionSettings mSettings;
    JobMgr mJobs{this};

private:
    void SetState(SessionState state);
    void QueueAwaited(std::unique_ptr<Job> job);
    void OpenLinkSession(bool own);
    void Tell(const Message& message) { Export(message, true); }
    void SendToHost(const NetMessage& message);
    void SendToHostOrClients(const NetMessage& message); // whichever this console has

    // Users
    void AddLocalToSession(LocalUser* user);
    void RemoveFromSession(const User* user);
    void RemoveClient(unsigned station);
    void RemoveRemoteUsers();
    void FreeDepartedUsers() const;
    bool IsNewUser(const UserGuid& id) const;
    std::vector<RemoteUser*> TakeIn(const std::vector<Newcomer>& newcomers, std::optional<unsigned> station);
    void Welcome(const std::vector<RemoteUser*>& users);

    // Joining
    struct JoinVerdict {
        JoinResponseError mError = kJoinAccepted;
        int mCustomError = -1;
    };
    JoinVerdict CheckJoinable(const std::vector<Newcomer>& newcomers, const NetBlock& authentication) const;
    void IntroduceSession(unsigned joiner, const User* first);
    void Stay();
    void FinishJoining(const JoinResponseMsg& response);

    // The game
    bool IsGameUnderWay() const { return mState >= kArbitrating; }
    void StartArbitration();
    void BeginGameStartCountdown();

    SessionState mState = kNone;
    std::vector<User*> mUsers; // they belong to the user manager
    LocalUser* mLocalHost = nullptr;
    LocalUser* mUserToAdd = nullptr; // whom the host has been asked to let in
    Timer mJoinTimer;
    static constexpr int kNoJob = -1;
    int mAwaitedJob = kNoJob;
    float mDeadline = 0; // of the host's answer, on the join timer; 0 while none is awaited
    std::optional<JoinResultMsg> mPendingJoinResult; // told once this console has a session of its own again
    std::vector<unsigned> mArbitrating;              // stations
    Timer mSinceArbitration;
    std::optional<unsigned long long> mStartTime; // on the clock that the stations share
    int mJoinWaitMs = 10000;
    int mStartDelayMs = 1000;
};

// The program's; null outside its network layer's life.
extern NetSession* TheNetSession;
