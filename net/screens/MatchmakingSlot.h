#pragma once
// A place in the lobby's band: for one kind of instrument, or for any. What it offers follows from who sits
// there, who could, and the game's mode. A player with a fitting controller joins here, becomes ready, and
// leaves again; the leader starts the game. The place shows all that in its own scene: named groups appear
// and disappear, and its type's script hears the rest (see UpdateDisplay).

#include "core/ObjPtr.h"
#include "game/RovuUser.h"
#include "net/screens/UserNameProvider.h"
#include "ui/PanelDir.h"

#include <vector>

class ButtonDownMsg;
class MatchmakingScreen;

class MatchmakingSlot : public Yrn::Object {
    OBJECT_MIXIN(MatchmakingSlot, "MatchmakingSlot");

public:
    // By the names that scripts know: kNames in the source.
    enum Option {
        kNone, // before the first update
        kReady,
        kChoosePart,    // ranked duels: guitar or bass
        kRemoteOnly,    // for an opponent at another console
        kNoInstrument,  // nobody has a controller for it
        kSignIn,        // who could join must not play online,
        kGuestNotFirst, // or must not be the first
        kJoin,
        kWaiting, // to join, until the band has its new session
    };

    MatchmakingSlot(MatchmakingScreen& screen, int slot, PanelDir* scene);
    ~MatchmakingSlot() override;
    ObjectDir* DataDir() override { return mScene; }
    void Enter();
    void Update();

    Option GetOption() const { return mOption; }
    Symbol GetOptionSym() const;
    int GetSlotNum() const { return mSlot; }
    PanelDir* GetPanelDir() const { return mScene; }
    ControllerType GetInstrument() const; // none for any

    // ---- Who sits here, and who could

    RovuUser* GetUser() const; // null for nobody
    bool IsFreeHere() const;   // for players of this console
    bool IsLocal() const;
    bool IsReady() const; // or empty
    std::vector<LocalRovuUser*> GetCandidates() const;
    bool CanPadJoin(int pad) const;
    bool AllowButtonMsg(RovuUser* user) const;
    void RemovePlayer();

    // ---- Buttons

    bool IsAllowed(JoypadAction action) const;
    bool UseButtonExtendedOptions() const { return mOption != kChoosePart; }
    DataNode OnJoined(Args args); // the result of an addition

    // ---- Controllers

    // Whether who sits here holds something else than they joined with. Looking twice also puts it right, if
    // others hold what is missing.
    bool HasInvalidController();
    void VerifyControllerTypes();

protected:
    DataNode Unanswered(DataArray* message, bool warn) override;

private:
    enum JoinState { kNeedsOnlinePrivilege, kMustNotBeFirst, kMayJoin };
    static JoinState GetJoinState(const LocalRovuUser* user);

    bool IsForOpponentElsewhere() const;
    Option FindOption() const;
    Option FindOptionWhileEmpty() const;
    Yrn::Object* GetCandidate() const;
    bool IsLeader() const;
    bool WarnRemovePlayer() const;

    DataNode OnButtonDown(Args args);
    DataNode OnButtonWhileEmpty(LocalRovuUser* user, JoypadAction action);
    DataNode OnButtonWhileReady(LocalRovuUser* user, JoypadAction action);
    DataNode OnCancel(LocalRovuUser* user);
    void Join(LocalRovuUser* user);
    DataNode FindPlayers(LocalRovuUser* user);
    DataNode ToggleNoFail(LocalRovuUser* user);
    DataNode OnComponentSelect(Args args);
    DataNode OnComponentFocus(Args args);
    DataNode OnNetComponentFocus(Args args);
    static void PlayUserSfx(LocalRovuUser* user, const char* sound, bool everywhere = false);
    void Tell(const Message& message) { HandleType(message); }

    void UpdateDisplay();
    void ShowGroup(const char* property, bool show);
    const char* GetInstrumentIcon(ControllerType instrument) const;
    void ShowJoinIcons();
    void ReleaseNames();

    LocalRovuUser* FindInstrumentElsewhere(const LocalRovuUser* user, ControllerType type) const;

    MatchmakingScreen& mScreen;
    const int mSlot;
    ObjPtr<PanelDir> mScene{this};
    Option mOption = kNone;
    UserNameProvider mNames{*this};
    bool mSendFocus = true; // not while another console's is shown
};
