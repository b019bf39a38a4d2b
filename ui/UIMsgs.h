#pragma once
// What the interface tells the rest of the game. Each message goes through the UI manager, which offers it to
// its script, the current screen, the focus panel and the panel's scene, until one of them answers.
//
// Whoever wants to keep one copies what it holds: a handler may send others meanwhile.

#include "core/Msg.h"

class PanelDir;
class UIComponent;
class UIScreen;
class User;

// To TheUI, if there is one yet. What nobody answers is no fault.
DataNode TellUI(const Message& message);

// Going to a screen, or to none, from the current one.
struct UIScreenChangeMsg : Message {
    UIScreenChangeMsg(UIScreen* to, UIScreen* from, bool back);
    static Symbol Type();
};

// The screen is there and has entered; the other one is gone.
struct UITransitionCompleteMsg : Message {
    UITransitionCompleteMsg(UIScreen* to, UIScreen* from);
    explicit UITransitionCompleteMsg(DataArray* message) : Message(message) {}
    static Symbol Type();

    UIScreen* Screen() const;
};

// The focus of a panel's scene is about to move. `nav` is the type of the controller that moved it, "none"
// when a disabled component gave it away, and empty otherwise.
struct UIComponentFocusChangeMsg : Message {
    UIComponentFocusChangeMsg(UIComponent* to, UIComponent* from, PanelDir* scene, Symbol nav);
    explicit UIComponentFocusChangeMsg(DataArray* message) : Message(message) {}
    static Symbol Type();

    UIComponent* NewFocus() const;
    PanelDir* Scene() const;
};

// The messages about one component and the user who acted on it, who may be null.
struct UIComponentMsg : Message {
    UIComponent* Component() const;
    User* GetUser() const;

protected:
    UIComponentMsg(Symbol type, UIComponent* component, User* user);
    explicit UIComponentMsg(DataArray* message) : Message(message) {}
};

// Picked. It goes on as "done" a moment later, once the component has shown it.
struct UIComponentSelectMsg : UIComponentMsg {
    UIComponentSelectMsg(UIComponent* component, User* user) : UIComponentMsg(Type(), component, user) {}
    explicit UIComponentSelectMsg(DataArray* message) : UIComponentMsg(message) {}
    static Symbol Type();
};
struct UIComponentSelectDoneMsg : UIComponentMsg {
    UIComponentSelectDoneMsg(UIComponent* component, User* user) : UIComponentMsg(Type(), component, user) {}
    explicit UIComponentSelectDoneMsg(DataArray* message) : UIComponentMsg(message) {}
    static Symbol Type();
};

// A list or slider has another row or value.
struct UIComponentScrollMsg : UIComponentMsg {
    UIComponentScrollMsg(UIComponent* component, User* user) : UIComponentMsg(Type(), component, user) {}
    explicit UIComponentScrollMsg(DataArray* message) : UIComponentMsg(message) {}
    static Symbol Type();
};

// Directions now change the component's value (`on`), or move the focus again.
struct UIComponentScrollSelectMsg : Message {
    UIComponentScrollSelectMsg(UIComponent* component, User* user, bool on);
    static Symbol Type();
};
