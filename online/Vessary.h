#pragma once
// The game's own online service: it ranks scores and keeps leaderboards. The gateway has the player signed in
// (online/Server.h) whenever a server is named, and makes the calls. Each names an object that hears how it
// ended, as "vessary_op_complete_msg"; the results are in their places by then. While nobody is signed in
// every call fails at once. It is the object "vessary"; its listeners hear "server_status_changed".

#include "core/Msg.h"
#include "core/Timer.h"
#include "game/TrackType.h"
#include "online/LeaderboardResults.h"

#include <memory>
#include <vector>

class ContextWrapperPool;
class JobMgr;
class Profile;
class ServerStatusChangedMsg;
struct Friend;

class VessaryGateway : public MsgSource {
    OBJECT_MIXIN(VessaryGateway, "VessaryGateway", MsgSource);

public:
    enum LoginState { kLoggedOut, kLoggingIn, kLoggedIn, kLoggingOut, kLoginFailed };

    VessaryGateway();
    ~VessaryGateway() override;
    void Init();
    void Poll(); // once a frame
    void Terminate();

    // ---- The sign-in

    LoginState State() const { return mState; }
    bool IsLoginMandatory() const; // the game mode is played online
    void ForceLogout();

    // ---- Leaderboards: of a song by its short name, or of "career", which is all songs together

    enum MiniLeaderBoardType { kAmongFriends, kAmongAll };
    void GetMiniLeaderboardStats(Symbol song, ScoreType type, MiniLeaderBoardType scope, int count,
                                 PlayerResultList& results, Yrn::Object* callback);
    void GetPlayerStatsByID(unsigned player, Symbol song, ScoreType type, int count,
                            PlayerResultList& results, Yrn::Object* callback);
    void GetPlayerStatsByRanking(int first, Symbol song, ScoreType type, int count, PlayerResultList& results,
                                 Yrn::Object* callback);
    // The player's own row is among them.
    void GetPlayerStatsByFriends(Symbol song, ScoreType type, const std::vector<Friend>& friends,
                                 PlayerResultList& results, Yrn::Object* callback);

    // ---- What players tell of themselves

    // For the players of these pads. With a place for it the service says how the score ranks
    // (online/Poltiva.h).
    void SubmitPlayerScore(Symbol song, ScoreType type, int difficulty, int score, int careerScore,
                           const std::vector<int>& pads, int numPlayers, Yrn::Object* callback,
                           bool rankAmongFriends, String* rank);
    void UpdatePlayerHardCoreStatus(Profile* profile, int id, int status, Yrn::Object* callback);
    void UpdateFriendList(int pad, const std::vector<Friend>& friends, Yrn::Object* callback);

    // ---- Calls under way

    void CancelOutstandingCalls(Yrn::Object* callback); // without a word
    void FailAllOutstandingCalls();

    // What the service wants the game to do, as text: a command that the configuration allows, with plain
    // values.
    void ExecuteConfig(const char* text) const;

private:
    struct Protocols; // of the service
    struct ConfigCall;

    template <class Method, class... Arguments>
    void Query(PlayerResultList& results, Yrn::Object* callback, Method method,
               const Arguments&... arguments);
    static void SendFailure(Yrn::Object* callback, int id = 0);

    void PollConnection();
    void PollLogin();
    void PollConfig();
    int OnServerStatusChanged(bool connected);
    int OnConnectionStatusChanged(bool connected);
    int OnProfileChanged(Profile* profile);
    int QueueFriendsUpdate(int pad);
    void OnConnected();
    void OnDisconnected();
    void ForgetProtocols();
    void RequestConfig();
    void RetryIn(float milliseconds);
    void OfferToSendLater();

    LoginState mState = kLoggedOut;
    Timer mClock;
    float mRetryMs = 0;                    // by the clock, when the next sign-in may begin
    std::unique_ptr<Protocols> mProtocols; // while signed in
    std::unique_ptr<ContextWrapperPool> mCalls;
    std::unique_ptr<JobMgr> mJobs;           // uploads of the friends' list
    std::unique_ptr<ConfigCall> mConfigCall; // while it is under way
};

extern VessaryGateway& Vessary;

// How a call ended. Its code is 11 when too many were under way, and 0 otherwise; its data is what the call
// was given to know it by.
struct VessaryOpCompleteMsg : Message {
    VessaryOpCompleteMsg(bool success, int code, int data) : Message(Type(), int(success), code, data) {}
    explicit VessaryOpCompleteMsg(DataArray* message) : Message(message) {}
    static Symbol Type() { return "vessary_op_complete_msg"; }
    bool Success() const { return (*this)->Int(2) != 0; }
    int Arg2() const { return (*this)->Int(4); }
};
