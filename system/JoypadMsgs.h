#pragma once
// What the joypad layer tells its subscribers: a button went down or up, a controller came or went.

#include "core/Msg.h"
#include "system/Joypad.h"

// A press or a release. Its arguments are the user (null for a pad without one), the button, the action that
// the button stands for in menus, and the pad.
class ButtonMsg : public Message {
public:
    LocalUser* GetUser() const;
    JoypadButton GetButton() const { return JoypadButton(Data()->Int(3)); }
    JoypadAction GetAction() const { return JoypadAction(Data()->Int(4)); }
    int GetPadNum() const { return Data()->Int(5); }
    void SetAction(JoypadAction action) { Data()->Node(4) = DataNode(int(action)); }

protected:
    ButtonMsg(Symbol type, LocalUser* user, JoypadButton button, JoypadAction action, int pad);
    explicit ButtonMsg(DataArray* message) : Message(message) {}

private:
    DataArray* Data() const { return *this; }
};

class ButtonDownMsg : public ButtonMsg {
public:
    ButtonDownMsg(LocalUser* user, JoypadButton button, JoypadAction action, int pad)
        : ButtonMsg(Type(), user, button, action, pad) {}
    explicit ButtonDownMsg(DataArray* message) : ButtonMsg(message) {}
    static Symbol Type();
};

class ButtonUpMsg : public ButtonMsg {
public:
    ButtonUpMsg(LocalUser* user, JoypadButton button, JoypadAction action, int pad)
        : ButtonMsg(Type(), user, button, action, pad) {}
    explicit ButtonUpMsg(DataArray* message) : ButtonMsg(message) {}
    static Symbol Type();
};

// Sent also when another instrument takes the place of the one that was connected.
class JoypadConnectionMsg : public Message {
public:
    JoypadConnectionMsg(LocalUser* user, bool connected, int pad);
    explicit JoypadConnectionMsg(DataArray* message) : Message(message) {}
    static Symbol Type();

    LocalUser* GetUser() const;
    bool Connected() const { return (*this)->Int(3) != 0; }
    int GetPadNum() const { return (*this)->Int(4); }
};
