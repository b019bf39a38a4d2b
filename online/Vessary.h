#pragma once
// The game's own online service: it keeps scores and leaderboards. Callers name an object that hears how the
// call ended, as "vessary_op_complete_msg"; while nobody is logged in, every call fails at once. It is the
// object "vessary"; its listeners hear "server_status_changed".

#include "core/Msg.h"
#include "game/TrackType.h"

#include <vector>

class PoltivaResult;
class Profile;

class VessaryGateway : public MsgSource {
    OBJECT_MIXIN(VessaryGateway, "VessaryGateway", MsgSource);

public:
    enum LoginState { kLoggedOut, kLoggingIn, kLoggedIn, kLoggingOut, kLoginFailed };

    void Init(); // its name for scripts
    LoginState State() const { return kLoggedOut; }
    bool IsLoginMandatory() const; // the game mode is played online
    void ForceLogout() {}

    void SubmitPlayerScore(Symbol song, ScoreType type, int difficulty, int score, int careerScore,
                           const std::vector<int>& pads, int numPlayers, Yrn::Object* callback,
                           bool rankAmongFriends, PoltivaResult& result, bool wantRank);
    void UpdatePlayerHardCoreStatus(Profile* profile, int id, int status, Yrn::Object* callback);

    void CancelOutstandingCalls(Yrn::Object* /*callback*/) {} // without a word
    void FailAllOutstandingCalls() {}

private:
    static void SendFailure(Yrn::Object* callback, int data);
};

extern VessaryGateway& Vessary;

struct VessaryOpCompleteMsg : Message {
    VessaryOpCompleteMsg(bool success, int call, int data) : Message(Type(), int(success), call, data) {}
    explicit VessaryOpCompleteMsg(DataArray* message) : Message(message) {}
    static Symbol Type() { return "vessary_op_complete_msg"; }
    bool Success() const { return (*this)->Int(2) != 0; }
    int Arg2() const { return (*this)->Int(4); } // what the call was given to know it by
};
