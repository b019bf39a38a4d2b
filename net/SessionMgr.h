#pragma once
// The band's way into the session, at this console: its users come in one at a time, the first with a session
// of their own; when the user who holds it leaves, the others get a new one and keep their places. It also
// keeps the band's leader, whose console leads everybody through the menus. It is the object "session_mgr";
// its listeners hear "add_local_user_result_msg", "session_ready_complete_msg" and "wait_for_session".

#include "core/Msg.h"
#include "game/RovuUser.h"
#include "net/BandSeats.h"
#include "net/NetMessage.h"

#include <memory>
#include <vector>

class Matchmaker;
class RemotePlayersProvider;
class RovuNetGameData;
class SessionPlayersProvider;

class SessionMgr : public MsgSource {
    OBJECT_MIXIN(SessionMgr, "SessionMgr", MsgSource);

public:
    SessionMgr(); // by Net::Init
    ~SessionMgr() override;

    void Poll();

    void AddLocalUser(LocalRovuUser* user); // answers with "add_local_user_result_msg"
    void RemoveLocalUser(LocalRovuUser* user);
    // Everybody in a new session at once, with what they have chosen: for ways into a song without a lobby.
    // They are in when nobody is being added any more.
    void StartBand(const std::vector<LocalRovuUser*>& users);
    bool IsAddingUser() const { return mPending.mUser != nullptr; }
    bool IsPreservingSession() const { return mPending.mUser && mPendingKind == kRebuild; }
    bool IsBandKept() const { return mIsBandKept; } // it only gets a new session, in the midst of what it does

    // ---- The leader

    RovuUser* GetLeaderUser() const { return mLeader; } // null when there is none
    void SetLeaderUser(RovuUser* user);
    void SetLeader(const UserGuid& user);
    void ClearLeader() { SetLeaderUser(nullptr); }
    void UpdateRovuLeader(); // in the story, where the band's owner leads

    Matchmaker* GetMatchmaker() const { return mMatchmaker.get(); }

    // ---- Pads whose users join as soon as they can

    void SetPossibleAutoJoinPads(const std::vector<int>& pads) { mAutoJoinPads = pads; }
    void GetPossibleAutoJoinPads(std::vector<int>& pads) const { pads = mAutoJoinPads; }
    bool HasPossibleAutoJoinPads() const { return !mAutoJoinPads.empty(); }
    void ClearPossibleAutoJoinPads() { mAutoJoinPads.clear(); }

protected:
    DataNode Unanswered(DataArray* message, bool warn) override;

private:
    // What a user keeps through a new session, which forgets all users.
    struct SavePlayer {
        LocalRovuUser* mUser = nullptr;
        int mSlot = -1;
        ControllerType mController = kControllerNone;
        TrackType mTrack = kTrackNone;
        Difficulty mDifficulty = kDifficultyEasy;
        ScoreType mScore = kScoreVocals;
        bool mLefty = false;
        VocalStyle mVocalStyle = kVocalScrolling;
        bool mAutoplay = false;
        bool mHasGone = false; // while the session takes the user in
    };
    enum PendingKind { kFirstUser, kFurtherUser, kRebuild };

    static SavePlayer Save(LocalRovuUser* user);
    static void Restore(const SavePlayer& player);

    void StartPending(const SavePlayer& player, PendingKind kind);
    void Rebuild(const SavePlayer& host, std::vector<SavePlayer> others);
    SavePlayer TakePending();
    std::vector<SavePlayer> SaveOthers(const LocalRovuUser* leaving) const;
    static SavePlayer TakeNewHost(std::vector<SavePlayer>& players, const RovuUser* leader);
    DataNode OnSessionReady(Args args);
    DataNode OnAddUserResult(Args args);
    DataNode OnSigninChanged(Args args);
    void TellResult(LocalRovuUser* user); // null: nobody was added

    SavePlayer mPending; // whose addition is under way
    PendingKind mPendingKind = kFirstUser;
    std::vector<SavePlayer> mSavedPlayers; // to be added again after that
    std::vector<int> mAutoJoinPads;
    bool mIsBandKept = false;
    RovuUser* mLeader = nullptr;
    BandSeats mSeats;
    std::unique_ptr<Matchmaker> mMatchmaker;
    std::unique_ptr<RovuNetGameData> mRules;
    std::unique_ptr<RemotePlayersProvider> mRemotePlayers;
    std::unique_ptr<SessionPlayersProvider> mSessionPlayers;
};

extern SessionMgr* TheSessionMgr; // null without a band session

// Whether the leader plays at this console. In a session of this console's own, nobody else could lead.
bool IsLeaderLocal();

// A user was added, or not: then there is no user.
struct AddLocalUserResultMsg : Message {
    AddLocalUserResultMsg(bool success, LocalRovuUser* user)
        : Message(Type(), int(success), static_cast<Yrn::Object*>(user)) {}
    explicit AddLocalUserResultMsg(DataArray* message) : Message(message) {}
    static Symbol Type() { return "add_local_user_result_msg"; }
    bool Success() const { return (*this)->Int(2) != 0; }
};

// The receiving console has been sent out of the band.
struct KickPlayerMsg : NetMessage {
    NET_MESSAGE(KickPlayerMsg);
    void Dispatch() override;
};
