#pragma once
// The game's manager of screens. It adds to the framework's what the game needs around any screen:
//
// - Messages go through its own answers, the screens' synchronisation with other consoles, and the input
//   manager before the framework sees them.
// - Changes of screens are made on the other consoles of a session as well, or refused.
// - Five overlay panels lie over everything: the help bar, the event dialog, notices of a busy network and of
//   packs that are being mounted, and short messages. The script `ui` `init` makes and loads them.
// - Disc errors, a lost connection and a band that breaks up become events (meta/shell/UIEventMgr.h).

#include "net/MenuHost.h"
#include "ui/UI.h"

class ContentLoadingPanel;
class EventDialogPanel;
class HelpBarPanel;
class NetworkBusyPanel;
class PassiveMessagesPanel;

class RovuUI : public UIManager, private MenuHost {
public:
    RovuUI();
    ~RovuUI() override;

    void Init() override;
    void Terminate() override;
    void Poll() override;
    void Draw() override;

    void GotoScreen(UIScreen* screen, bool force, bool back) override;
    void PushScreen(UIScreen* screen) override;
    void PopScreen(UIScreen* screen) override;
    bool IsBlockingTransition() override;
    bool IsTimelineResetAllowed() const override;
    DataNode Handle(DataArray* message, bool warn) override;

    // ---- The overlays, once a menu screen has entered

    void InitPanels();
    HelpBarPanel* GetHelpBar() const { return mHelpBar; }
    EventDialogPanel* GetEventDialog() const { return mEventDialog; }

    // ---- For play with other consoles

    void TriggerDisbandEvent(DisbandError error) override;
    void SetDisbandStatus(int status) override { mDisbandStatus = status; }
    bool GetInviteAccepted() const override { return mInviteAccepted; }
    void SetInviteAccepted(bool accepted) override { mInviteAccepted = accepted; }

private:
    bool HasActiveDialogEvent() const override;
    bool HasActiveTransitionEvent() const override;
    Symbol CurrentEvent() const override;
    bool IsTransitionAllowed(UIScreen* to) const override;
    void ResetInput() override;
    void ExportLimitChangedMsg() override;
    bool IsLedFromConsoleOf(const User* user) const override;
    void AllowContentLoadingPanel(bool allow) override;
    void ClearSetlist() override;
    void SubmitAchievement(LocalRovuUser* user, Symbol achievement) override;
    void FailOutstandingCalls() override;
    void UpdateLobby() override;
    bool IsMultiFocusScreen(const UIScreen* screen) const override;
    void UpdateMultiFocusScreen() override;

    static const Messages<RovuUI> kFirstMessages; // answered before anybody else sees them

    void PollPanels();

    DataNode OnTransitionComplete(Args args);
    DataNode OnRemoteUserLeft(Args args);
    DataNode OnConnectionStatusChanged(Args args);
    DataNode OnDiskError(Args args);
    DataNode OnOverflowGone();
    DataNode OnContentFileReadFailed(Args args);

    bool mInviteAccepted = false;
    int mDisbandStatus = 2; // what a disband triggers: 0 nothing, 1 "disband_error", 2 "disband"
    bool mLogoutPending = false;
    bool mDiscErrorPending = false; // until no change of screens is under way

    ObjPtr<HelpBarPanel> mHelpBar;
    ObjPtr<EventDialogPanel> mEventDialog;
    ObjPtr<NetworkBusyPanel> mNetworkBusy;
    ObjPtr<ContentLoadingPanel> mContentLoading;
    ObjPtr<PassiveMessagesPanel> mPassiveMessages;
};

extern RovuUI* TheRovuUI; // the program's TheUI; null before it is made
