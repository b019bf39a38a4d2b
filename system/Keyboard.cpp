#include "system/Keyboard.h"

#include "platform/KBD.h"

namespace {

MsgSource& KeyboardSubscribers() {
    static MsgSource* source = new MsgSource;
    return *source;
}

} // namespace

KeyboardKeyMsg::KeyboardKeyMsg(int key, bool shift, bool ctrl, bool alt)
    : Message(Type(), DataNode(key), DataNode(int(shift)), DataNode(int(ctrl)), DataNode(int(alt))) {}

Symbol KeyboardKeyMsg::Type() {
    static const Symbol sType("key");
    return sType;
}

void KeyboardInit() { KBDInit(); }

void KeyboardPoll() {
    for (KBDPress press; KBDNextPress(press);) {
        KeyboardSubscribers().Export(KeyboardKeyMsg(press.mKey, press.mShift, press.mCtrl, press.mAlt),
                                     false);
    }
}

void KeyboardSubscribe(Yrn::Object* receiver) { KeyboardSubscribers().AddSink(receiver); }
void KeyboardUnsubscribe(Yrn::Object* receiver) { KeyboardSubscribers().RemoveSink(receiver); }
