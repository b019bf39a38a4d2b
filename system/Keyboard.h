#pragma once
// The keyboard's keys as messages, for cheats and typed text.

#include "core/Msg.h"

// "key": the key (platform/KBD.h), then whether shift, control and alt are held.
class KeyboardKeyMsg : public Message {
public:
    KeyboardKeyMsg(int key, bool shift, bool ctrl, bool alt);
    explicit KeyboardKeyMsg(DataArray* message) : Message(message) {}
    static Symbol Type();

    int GetKey() const { return (*this)->Int(2); }
    bool GetShift() const { return (*this)->Int(3) != 0; }
    bool GetCtrl() const { return (*this)->Int(4) != 0; }
    bool GetAlt() const { return (*this)->Int(5) != 0; }
};

void KeyboardInit();
void KeyboardPoll(); // after the joypads', which takes the host's events

void KeyboardSubscribe(Yrn::Object* receiver);
void KeyboardUnsubscribe(Yrn::Object* receiver);
