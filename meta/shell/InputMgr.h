#pragma once
// Who may drive the menus. Every press passes here after the screens' synchronisation and before the
// framework of screens. Some are swallowed: those of players who have no say at the moment, those that come
// while the network is busy, and the second strum of a bouncing strum bar. A cancel by somebody whose band is
// led from another console asks to leave it. It also sees to it that everybody who takes part holds the
// instrument that they chose, and triggers the event "pad_lost" for who doesn't.
//
// It is the object "input_mgr"; its listeners hear "input_limit_changed" and "input_status_changed".

#include "core/Msg.h"
#include "core/Timer.h"
#include "game/RovuUser.h"
#include "system/JoypadMsgs.h"

#include <array>

// Whose buttons count while no event is shown. The numbers belong to scripts.
enum InputLimitType : int {
    kLimitNone = 0,
    kLimitParticipants = 1, // at this console
    kLimitLeaders = 2,      // the same, where the band's leader plays
    kLimitUsers = 3,        // the same, where the one user plays who was set
};

class InputMgr : public MsgSource {
    OBJECT_MIXIN(InputMgr, "InputMgr", MsgSource);

public:
    static void Init(); // makes TheInputMgr
    static void Terminate();
    InputMgr();
    ~InputMgr() override;

    void SetLimit(InputLimitType limit);
    InputLimitType GetLimit() const { return mLimit; }
    void SetUser(RovuUser* user); // the only one whose buttons count, or null
    RovuUser* GetUser() const { return mUser; }
    void Reset();
    void SetNetworkBusy(bool busy) { mNetworkBusy = busy; }
    bool IsNetworkBusy() const; // also while players are shown that it is

    bool AllowInput(RovuUser* user) const;
    bool AllowRemoteExit() const;
    // Whose buttons count, at whatever console: the one user who was set, or the band's leader. May be null.
    const RovuUser* GetLeader() const;
    // Whether somebody who may press buttons, or leave the band, has a controller of that type.
    bool IsActiveAndConnected(ControllerType type) const;
    // False, with the event "pad_lost", when somebody lacks the instrument that they chose.
    bool CheckControllers();

    void ExportLimitChangedMsg();
    void ExportStatusChangedMsg();

    static bool IsValidButtonForShell(JoypadButton button, ControllerType type);

private:
    DataNode OnButtonDown(Args args);
    DataNode OnButtonUp(Args args);
    DataNode OnConnection();
    DataNode OnSessionBusy();

    bool AllowInSession(const RovuUser* user) const;
    bool AllowWhileNetworkBusy() const;
    bool AllowFromNonLeader(const RovuUser* user, JoypadAction action) const;
    bool TriggerRemoteExit(const RovuUser* user, JoypadAction action) const;
    JoypadAction FilterAction(const LocalRovuUser* user, JoypadAction action) const;
    bool IsDoubleStrum(int pad, JoypadButton button);

    bool HasValidController(LocalRovuUser* user, ControllerType type, bool fix) const;
    RovuUser* GetUserWithInvalidController(bool fix) const;

    InputLimitType mLimit = kLimitNone;
    RovuUser* mUser = nullptr;
    bool mNetworkBusy = false;
    bool mRemapping = false; // a message with another action is on its way, and comes by here again
    Timer mStrumTimer;
    std::array<float, kNumPads> mLastStrums = {}; // milliseconds
};

extern InputMgr* TheInputMgr; // null before Init

struct InputLimitChangedMsg : Message {
    InputLimitChangedMsg() : Message(Type()) {}
    static Symbol Type() { return "input_limit_changed"; }
};
struct InputStatusChangedMsg : Message {
    InputStatusChangedMsg() : Message(Type()) {}
    static Symbol Type() { return "input_status_changed"; }
};
