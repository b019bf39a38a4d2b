#pragma once
// Brings the local users' button messages to one receiver in the form that menus want: the stick can act as
// the d-pad, and held buttons repeat. It also hears of controllers that come and go. The UI manager owns one.

#include "core/Object.h"
#include "system/JoypadMsgs.h"

#include <cstdint>
#include <vector>

class JoypadClient : public Yrn::Object {
    OBJECT_MIXIN(JoypadClient, "JoypadClient");

public:
    explicit JoypadClient(Yrn::Object* receiver);
    ~JoypadClient() override;

    void SetVirtualDpad(bool on) { mVirtualDpad = on; }
    void SetRepeatMask(int buttons); // one bit a button

    // Sends the repeats that are due: once a frame, after the pads' own messages.
    static void PollAll();

private:
    struct Repeat {
        ButtonDownMsg mMessage;
        int64_t mNext; // in ticks
    };

    DataNode OnButtonDown(Args args);
    DataNode OnButtonUp(Args args);
    JoypadButton Translate(JoypadButton button) const;
    void StartRepeat(const ButtonDownMsg& message);
    void StopRepeat(int pad, JoypadButton button);
    std::vector<ButtonDownMsg> TakeDue();

    Yrn::Object* mReceiver; // outlives the client
    bool mVirtualDpad = false;
    unsigned mRepeatMask = 0;
    std::vector<Repeat> mRepeats;
};
