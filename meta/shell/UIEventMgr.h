#pragma once
// What must interrupt the players whatever they are doing in the menus: a disc error, a lost connection, a
// band that broke up, a lost controller. Anybody triggers such an event by its name; the block `ui`
// `ui_event_mgr` of the configuration says what each one is. A dialog event is shown over the current screen
// by the event dialog panel, which answers everybody's buttons until the event is dismissed. A transition
// event takes this console to a named screen, and lasts until its destination is reached.
//
// Events wait in a queue, and its front is the current one. It is the object "ui_event_mgr"; its listeners
// hear "event_dialog_start" and "event_dialog_dismiss".

#include "core/Msg.h"
#include "core/Str.h"

#include <deque>

class UIScreen;

class UIEventMgr : public MsgSource {
    OBJECT_MIXIN(UIEventMgr, "UIEventMgr", MsgSource);

public:
    static void Init(); // makes TheUIEventMgr
    static void Terminate();

    // The arguments are a message "init", which the event's own script gets; null for one without values.
    void TriggerEvent(Symbol name, DataArray* args = nullptr);
    void DismissEvent(); // the current one

    bool HasActiveDialogEvent() const { return !mEvents.empty() && mEvents.front().mType == kDialog; }
    bool HasActiveTransitionEvent() const { return !mEvents.empty() && mEvents.front().mType == kTransition; }
    Symbol CurrentEvent() const; // empty for none
    bool HasEvent(Symbol name) const; // it is the current one, or waits for its turn
    bool IsTransitionEventStarted() const;
    bool IsTransitionEventFinished() const;
    // While a transition event runs, only its own screens may be gone to.
    bool IsTransitionAllowed(const UIScreen* screen) const;

private:
    enum EventType { kDialog, kTransition };
    struct RovuEvent {
        EventType mType;
        DataArray* mDefinition; // part of the configuration
        DataArrayPtr mArgs;
        String mDestination; // the screen that ends a transition event
        bool mActive = false;
    };

    bool IsRefusedByScreen(Symbol name) const;
    bool MakeRoom(Symbol name);
    void Activate();
    void StartTransition(RovuEvent& event);
    void DismissIfThere();

    std::deque<RovuEvent> mEvents;
};

extern UIEventMgr* TheUIEventMgr; // null before Init

// A dialog event is to be shown: its definition, which is the type of a panel, and its arguments.
struct EventDialogStartMsg : Message {
    EventDialogStartMsg(DataArray* definition, DataArray* args);
    explicit EventDialogStartMsg(DataArray* message) : Message(message) {}
    static Symbol Type() { return "event_dialog_start"; }
    DataArray* Definition() const { return (*this)->Array(2); }
    DataArray* Arguments() const { return (*this)->Array(3); }
};
struct EventDialogDismissMsg : Message {
    EventDialogDismissMsg() : Message(Type()) {}
    static Symbol Type() { return "event_dialog_dismiss"; }
};
