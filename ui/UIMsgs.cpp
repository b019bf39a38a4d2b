#include "ui/UIMsgs.h"

#include "system/User.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"
#include "ui/UIComponent.h"
#include "ui/UIScreen.h"

DataNode TellUI(const Message& message) { return TheUI ? TheUI->Offer(message) : DataNode::Unhandled(); }

// ---- Screens

Symbol UIScreenChangeMsg::Type() {
    static const Symbol sType("screen_change");
    return sType;
}

UIScreenChangeMsg::UIScreenChangeMsg(UIScreen* to, UIScreen* from, bool back)
    : Message(Type(), DataNode(to), DataNode(from), DataNode(back)) {}

Symbol UITransitionCompleteMsg::Type() {
    static const Symbol sType("transition_complete");
    return sType;
}

UITransitionCompleteMsg::UITransitionCompleteMsg(UIScreen* to, UIScreen* from)
    : Message(Type(), DataNode(to), DataNode(from)) {}

UIScreen* UITransitionCompleteMsg::Screen() const { return dynamic_cast<UIScreen*>((*this)->GetObj(2)); }

// ---- Focus

Symbol UIComponentFocusChangeMsg::Type() {
    static const Symbol sType("component_focus");
    return sType;
}

UIComponentFocusChangeMsg::UIComponentFocusChangeMsg(UIComponent* to, UIComponent* from, PanelDir* scene,
                                                     Symbol nav)
    : Message(Type(), DataNode(to), DataNode(from), DataNode(scene), DataNode(nav)) {}

UIComponent* UIComponentFocusChangeMsg::NewFocus() const {
    return dynamic_cast<UIComponent*>((*this)->GetObj(2));
}
PanelDir* UIComponentFocusChangeMsg::Scene() const { return dynamic_cast<PanelDir*>((*this)->GetObj(4)); }

// ---- Components

UIComponentMsg::UIComponentMsg(Symbol type, UIComponent* component, User* user)
    : Message(type, DataNode(component), DataNode(user)) {}

UIComponent* UIComponentMsg::Component() const { return dynamic_cast<UIComponent*>((*this)->GetObj(2)); }
User* UIComponentMsg::GetUser() const { return dynamic_cast<User*>((*this)->GetObj(3)); }

Symbol UIComponentSelectMsg::Type() {
    static const Symbol sType("component_select");
    return sType;
}
Symbol UIComponentSelectDoneMsg::Type() {
    static const Symbol sType("component_select_done");
    return sType;
}
Symbol UIComponentScrollMsg::Type() {
    static const Symbol sType("component_scroll");
    return sType;
}
Symbol UIComponentScrollSelectMsg::Type() {
    static const Symbol sType("component_scroll_select");
    return sType;
}

UIComponentScrollSelectMsg::UIComponentScrollSelectMsg(UIComponent* component, User* user, bool on)
    : Message(Type(), DataNode(component), DataNode(user), DataNode(on)) {}
