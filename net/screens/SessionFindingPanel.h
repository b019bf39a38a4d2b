#pragma once
// Takes one player online to find a band: makes a session where there is none, then searches, or joins the
// band of an accepted invitation. What the player reads is up to the panel's script, which hears
// {set_presence token}, and decides how it goes on:
//
//     manual_retry            whether a failure waits for the player, after {enable_retry}. Otherwise the
//                             script hears {exit_due_to_error token}, or the search simply goes on.
//     save_user_settings      whether the player keeps the part with which the search began
//     join_invited_session    whether to join the invitation's band instead of searching
//     force_non_leader        whether this console's band is not to be found meanwhile
//     advance_when_joined     whether to {advance} when others come here, instead of when this player has
//                             gone to them

#include "game/TrackType.h"
#include "ui/UIPanel.h"

#include <vector>

class LocalRovuUser;

class SessionFindingPanel : public UIPanel {
    OBJECT_CLASS(SessionFindingPanel, "SessionFindingPanel", UIPanel);

public:
    enum PresenceInfo {
        kSearching,
        kJoinFailed,
        kJoining,
        kJoined,
        kNoInstrument,
        kNoPrivilege,
        kMissingMic,
    };
    struct JoinFailure {
        int mError;
        int mCustomError;
    };

    void Enter() override;
    void Poll() override;
    void Exit() override;
    void SetJoiningUser(LocalRovuUser* user);

    // Null: nobody has answered at all.
    static Symbol GetPresenceToken(PresenceInfo info, const JoinFailure* failure);

private:
    void SetPresenceInfo(PresenceInfo info, const JoinFailure* failure = nullptr);
    void SetJoiningPadsFromSession();
    void SetSessionMgrAutoJoinCandidates();

    void StartBuildingSession();
    void OnSessionBuilt(bool success);
    void StartSearching();
    void JoinInvite();
    void GiveUp(PresenceInfo problem);
    bool TakeOtherInstrument();
    void TryOtherInstrument();
    DataNode OnJoinResult(Args args);
    DataNode OnProcessedJoinRequest(Args args);

    bool Ask(const char* question);
    void Tell(const char* what) { Offer(Message(what)); }

    LocalRovuUser* mJoiningUser = nullptr;
    std::vector<int> mJoiningPads;
    TrackType mJoiningTrack = kTrackNone;

    // What the band has no room for, and what the player is to be instead.
    std::vector<ControllerType> mRefused;
    ControllerType mNextInstrument = kControllerNone;
    float mPatienceEnds = 0; // in UI seconds
};
