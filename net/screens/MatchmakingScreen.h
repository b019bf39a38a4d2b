#pragma once
// The lobby: where a band comes together before it chooses songs. It has a place for each player
// (net/screens/MatchmakingSlot.h), gives everybody's buttons to their own place, and says below what can be
// done. When the leader wants to go on, all consoles must agree: its script sends "start_continue_lock", and
// hears "releasing_lock_step" with whether they do.
//
// It is the object "matchmaking_screen". Its type has "player_panels" (net/screens/PlayerPanels.h) and
// answers "on_start", "on_confirm_back", "on_confirm_abandon", "allow_leader_to_continue" and "update".

#include "meta/profile/AutoloadScreen.h"
#include "net/LockStepMgr.h"
#include "net/screens/MatchmakingSlot.h"
#include "net/screens/PlayerPanels.h"

#include <deque>
#include <map>
#include <memory>
#include <vector>

class MatchmakingScreen : public AutoloadScreen {
    OBJECT_CLASS(MatchmakingScreen, "MatchmakingScreen", AutoloadScreen);

public:
    MatchmakingScreen();
    ~MatchmakingScreen() override;
    void SetTypeDef(DataArray* def) override;

    void Enter(UIScreen* from) override;
    void Poll() override;
    void Exit(UIScreen* to) override;
    void UnloadPanels() override;

    // ---- For the places

    bool IsEveryoneReady();
    bool IsFull() const;
    bool LacksOpponent() const; // for a duel with somebody elsewhere
    void UpdateAll();
    void UpdateH2hSlotNames(); // in a duel both places want what the first player has
    void GoBack();

private:
    using Slots = std::vector<std::unique_ptr<MatchmakingSlot>>;

    void MakeSlots();
    bool IsHere() const; // at rest on this screen
    MatchmakingSlot* FindSlot(int slot) const;
    MatchmakingSlot* FindSlot(const User* user) const;
    DataNode OptionHandle(MatchmakingSlot* slot, DataArray* message);
    void TellAll(Symbol message);
    bool IsEveryLocalSlotReady() const;

    // Buttons and components
    DataNode OnButtonDown(Args args);
    DataNode OnButtonWithoutPlace(LocalRovuUser* user, JoypadAction action);
    DataNode OnComponentMsg(Args args);
    DataNode OnComponentFocus(Args args);
    DataNode OnNetComponentMsg(Args args);
    JoypadAction ActionFor(JoypadButton button, const RovuUser* user) const;
    bool HasPlaceFor(ControllerType instrument) const;
    bool ChooseInstrument(const LocalRovuUser* user, JoypadAction action);
    bool CanSomebodyChooseInstrument() const;
    std::vector<const MatchmakingSlot*> PlacesFor(const LocalRovuUser* user) const;
    DataNode JoiningKeys() const;

    // Users who come by themselves, leave, or break the band up
    DataNode OnConnection();
    void NoticeNewPads();
    void AutoJoinProcessNext();
    void GiveInstrument(const LocalRovuUser* user, ControllerType instrument);
    void GiveBackInstruments();
    bool TakeHostsInstrument(const LocalRovuUser* user);
    const MatchmakingSlot* KeptPlace() const;
    void TakeFittingInstruments();
    bool TakeOpenInstrument(const LocalRovuUser* user);
    DataNode OnAddLocalUserResult(Args args);
    DataNode OnTransitionComplete();
    DataNode OnSessionBusy();
    DataNode OnRemoteUserLeft(Args args);
    DataNode OnSigninChanged();
    void RemovePlayers(std::vector<LocalRovuUser*> users);
    void AbandonSession();
    Yrn::Object* GetUserWithInvalidController();

    // Going on
    DataNode OnLockStepStart();
    DataNode OnLockStepComplete();

    void UpdateHelpbar();

    PlayerPanels mPanels;
    Slots mSlots;
    LockStepMgr mLock{"mm_screen_lock", this};
    const LocalRovuUser* mHost = nullptr; // who led the way here; each pad keeps its user
    // What players had before they came where all play the same
    std::map<const LocalRovuUser*, ControllerType> mOwnInstruments;
    std::vector<int> mKnownPads; // connected when last looked: another instrument at one is no newcomer
    std::deque<int> mAutoJoinPads;
    int mAutoJoinSlot = kNoSlot; // the one that a user is being added to
    static constexpr int kNoSlot = -1;
    bool mAbandonPending = false; // until the session has time for it
};
