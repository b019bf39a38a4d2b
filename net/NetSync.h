#pragma once
// Keeps the consoles of a session on the same screen. The band's leader leads: a change of screens on the
// leader's console begins everywhere, and no console enters the new screen before all have it loaded. Moves
// of the focus, selections and scrolls are shown on the others. Off, and for play at one machine, it allows
// everything and sends nothing. It is the object "net_sync".

#include "core/ObjPtr.h"
#include "net/LockStepMgr.h"
#include "net/UISyncMessages.h"
#include "ui/UIScreen.h"

class NetSync : public Yrn::Object {
    OBJECT_MIXIN(NetSync, "NetSync");

public:
    // Kept by every user, and told to other consoles. Scripts may set others, which count as off.
    enum NetUIState { kOff = 0, kInStep = 1 };

    NetSync(); // by Net::Init
    ~NetSync() override;

    void Poll(); // by Net::Poll

    // ---- For the manager of screens

    bool IsTransitionAllowed(UIScreen* screen) const;
    void SendStartTransitionMsg(StartTransitionMsg& message); // after it began to go to, push or pop a screen
    bool IsBlockingTransition() const { return mLock.InLock(); }
    bool HasPendingScreen() const { return mPendingScreen.Ptr() != nullptr; }
    bool IsBlockingEvent(Symbol event) const; // a panel or the screen has the event wait

    // ---- On and off

    bool IsEnabled() const { return GetUIState() == kInStep; }
    int GetUIState() const; // of the first user here who is in the session
    void SetUIState(int state);
    void Disable() { SetUIState(kOff); }

    // ---- Going somewhere together, or alone

    void SyncScreen(UIScreen* screen, int depth);        // 0: to the bottom; otherwise pushed over it
    void DisableAndGoto(UIScreen* screen);               // leaves the session for it
    bool AttemptTransition(UIScreen* screen, int depth); // as soon as the interface can; whether that is now
    void HandleStartTransitionMsg(const StartTransitionMsg& message);

    void SendNetFocus(User* user, UIComponent* component);

private:
    DataNode OnComponentFocus(Args args);
    DataNode OnComponentSelect(Args args);
    DataNode OnComponentScroll(Args args);
    DataNode OnTransitionComplete();
    DataNode OnLockStepComplete();

    LockStepMgr mLock;
    ObjPtr<UIScreen> mPendingScreen{this}; // to go to once the interface can
    int mPendingDepth = 0;
    int mPendingState = kOff; // of the interface when it was asked to
    bool mSelecting = false; // a selection is being handed to the interface, and comes by here again
    bool mAllowAll = false;  // while another console's change is made
    bool mHoldBroadcast = false;
};

extern NetSync* TheNetSync; // null outside the network layer's life
