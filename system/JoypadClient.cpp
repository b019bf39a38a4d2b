#include "system/JoypadClient.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/DataArray.h"
#include "platform/OS.h"

#include <algorithm>

const Messages<JoypadClient> JoypadClient::kMessages = {
    {"button_down", [](JoypadClient& client, Args args) { return client.OnButtonDown(args); }},
    {"button_up", [](JoypadClient& client, Args args) { return client.OnButtonUp(args); }},
    {"joypad_connect",
     [](JoypadClient& client, Args args) {
         client.mReceiver->Offer(args.Message());
         return 0;
     }},
};
const Properties<JoypadClient> JoypadClient::kProperties;

namespace {

std::vector<JoypadClient*> sClients;

bool Exists(JoypadClient* client) { return Contains(sClients, client); }

bool IsNavigation(JoypadButton button) { return button >= kPadUp && button <= kPadLeft; }

int64_t Ticks(const char* key, float milliseconds) {
    if (const DataArray* joypad = SystemConfig("joypad")) joypad->FindData(key, milliseconds);
    return static_cast<int64_t>(milliseconds * kOSTicksPerMillisecond);
}

int64_t HoldTicks() {
    static const int64_t ticks = Ticks("hold_ms", 400);
    return ticks;
}

int64_t RepeatTicks() {
    static const int64_t ticks = std::max<int64_t>(Ticks("repeat_ms", 100), 1);
    return ticks;
}

} // namespace

JoypadClient::JoypadClient(Yrn::Object* receiver) : mReceiver(receiver) {
    sClients.push_back(this);
    JoypadSubscribe(this);
}

JoypadClient::~JoypadClient() {
    JoypadUnsubscribe(this);
    std::erase(sClients, this);
}

void JoypadClient::SetRepeatMask(int buttons) {
    mRepeatMask = buttons;
    mRepeats.clear();
}

void JoypadClient::PollAll() {
    // A receiver may delete its client, or make another.
    for (JoypadClient* client : std::vector(sClients)) {
        if (!Exists(client)) continue;
        for (const ButtonDownMsg& message : client->TakeDue()) {
            if (Exists(client)) client->mReceiver->Offer(message);
        }
    }
}

DataNode JoypadClient::OnButtonDown(Args args) {
    const ButtonDownMsg original(args.Message());
    if (!original.GetUser()) return DataNode(0);
    const ButtonDownMsg message(original.GetUser(), Translate(original.GetButton()), original.GetAction(),
                                original.GetPadNum());
    StartRepeat(message);
    mReceiver->Offer(message);
    return DataNode(0);
}

DataNode JoypadClient::OnButtonUp(Args args) {
    const ButtonUpMsg original(args.Message());
    const JoypadButton button = Translate(original.GetButton());
    StopRepeat(original.GetPadNum(), button);
    if (!original.GetUser()) return DataNode(0);
    const ButtonUpMsg message(original.GetUser(), button, original.GetAction(), original.GetPadNum());
    mReceiver->Offer(message);
    return DataNode(0);
}

JoypadButton JoypadClient::Translate(JoypadButton button) const {
    const bool leftStick = button >= kPadLStickUp && button <= kPadLStickLeft;
    return mVirtualDpad && leftStick ? JoypadButton(button - kPadLStickUp + kPadUp) : button;
}

void JoypadClient::StartRepeat(const ButtonDownMsg& message) {
    const JoypadButton button = message.GetButton();
    if (!(mRepeatMask >> button & 1)) return;
    const int64_t first = OSGetTime() + HoldTicks();
    StopRepeat(message.GetPadNum(), button);
    if (IsNavigation(button)) { // two players do not scroll the same list against each other
        for (Repeat& repeat : mRepeats) {
            const bool otherPad = repeat.mMessage.GetPadNum() != message.GetPadNum();
            if (otherPad && IsNavigation(repeat.mMessage.GetButton())) repeat.mNext = first;
        }
    }
    mRepeats.push_back({message, first});
}

void JoypadClient::StopRepeat(int pad, JoypadButton button) {
    std::erase_if(mRepeats, [=](const Repeat& repeat) {
        return repeat.mMessage.GetPadNum() == pad && repeat.mMessage.GetButton() == button;
    });
}

std::vector<ButtonDownMsg> JoypadClient::TakeDue() {
    std::vector<ButtonDownMsg> due;
    const int64_t now = OSGetTime();
    for (Repeat& repeat : mRepeats) {
        if (now < repeat.mNext) continue;
        const ButtonDownMsg& held = repeat.mMessage;
        // A fresh copy each time: receivers may change a message.
        due.emplace_back(held.GetUser(), held.GetButton(), held.GetAction(), held.GetPadNum());
        repeat.mNext = now + RepeatTicks();
    }
    return due;
}
