#include "system/JoypadMsgs.h"

#include "system/User.h"

ButtonMsg::ButtonMsg(Symbol type, LocalUser* user, JoypadButton button, JoypadAction action, int pad)
    : Message(type, DataNode(static_cast<Yrn::Object*>(user)), DataNode(int(button)), DataNode(int(action)),
              DataNode(pad)) {}

LocalUser* ButtonMsg::GetUser() const { return dynamic_cast<LocalUser*>(Data()->GetObj(2)); }

Symbol ButtonDownMsg::Type() {
    static const Symbol sType("button_down");
    return sType;
}

Symbol ButtonUpMsg::Type() {
    static const Symbol sType("button_up");
    return sType;
}

JoypadConnectionMsg::JoypadConnectionMsg(LocalUser* user, bool connected, int pad)
    : Message(Type(), DataNode(static_cast<Yrn::Object*>(user)), DataNode(int(connected)), DataNode(pad)) {}

LocalUser* JoypadConnectionMsg::GetUser() const { return dynamic_cast<LocalUser*>((*this)->GetObj(2)); }

Symbol JoypadConnectionMsg::Type() {
    static const Symbol sType("joypad_connect");
    return sType;
}
