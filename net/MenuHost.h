#pragma once
// What the session asks of the menus built on it. Whoever has them derives from this and provides itself;
// until then it answers as for screens that hold nothing up.

#include "game/GameHost.h"

class LocalRovuUser;
class UIScreen;

// Why a band breaks up. The numbers belong to the scripts.
enum DisbandError : int {
    kDisbandOpponentLeft = 0,
    kDisbandRankedOpponentLeft = 1,
    kDisbandLeaderLeft = 2,
    kDisbandKicked = 3,
    kDisbandStoryHostLeft = 4,
    kDisbandUnplayableSet = 5, // by the parts that the band has
    kDisbandLineBroken = 6,    // to another guest, whom the leader still has
};

class MenuHost {
public:
    virtual ~MenuHost() = default;

    // ---- Events: dialogs, and ways out of what the players are doing

    virtual bool HasActiveDialogEvent() const { return false; }
    virtual bool HasActiveTransitionEvent() const { return false; }
    virtual Symbol CurrentEvent() const { return Symbol(); }
    virtual bool IsTransitionAllowed(UIScreen* /*to*/) const { return true; }
    virtual void TriggerDisbandEvent(DisbandError /*error*/) {}
    virtual void SetDisbandStatus(int /*status*/) {}

    // ---- Input

    virtual void ResetInput() {}
    virtual void ExportLimitChangedMsg() {}
    virtual bool IsLedFromConsoleOf(const User*) const { return true; } // whom the menus here follow

    // ---- An invitation that this console joins through

    virtual bool GetInviteAccepted() const { return false; }
    virtual void SetInviteAccepted(bool /*accepted*/) {}

    // ---- The rest

    virtual void ClearSetlist() {}
    virtual void SubmitAchievement(LocalRovuUser* /*user*/, Symbol /*achievement*/) {}
    virtual void AllowContentLoadingPanel(bool /*allow*/) {}
    virtual void FailOutstandingCalls() {} // to the online service
    virtual void UpdateLobby() {}          // shows the band as it is now, where a screen does
    virtual bool IsMultiFocusScreen(const UIScreen*) const { return false; } // each player has an own focus
    virtual void UpdateMultiFocusScreen() {} // if that is where the players are
};

extern Provided<MenuHost> TheMenus;
