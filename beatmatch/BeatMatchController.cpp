#include "beatmatch/BeatMatchController.h"

#include "beatmatch/BeatMatchControllerSink.h"
#include "beatmatch/BeatMatchUtl.h"
#include "beatmatch/GuitarController.h"
#include "beatmatch/JoypadController.h"
#include "beatmatch/JoypadGuitarController.h"
#include "core/Config.h"
#include "system/JoypadMsgs.h"
#include "system/User.h"

const Messages<BeatMatchController> BeatMatchController::kMessages = {
    {"button_down", [](BeatMatchController& self, Args args) { self.OnMsg(ButtonDownMsg(args.Message())); }},
    {"button_up", [](BeatMatchController& self, Args args) { self.OnMsg(ButtonUpMsg(args.Message())); }},
};
const Properties<BeatMatchController> BeatMatchController::kProperties;

BeatMatchController::BeatMatchController(User* user, const DataArray* config, BeatMatchControllerSink* sink,
                                         bool disabled, bool lefty)
    : mUser(user), mSink(sink), mLefty(lefty), mDisabled(disabled), mSlots(config->FindArray("slots")) {
    int button;
    if (config->FindData("force_mercury", button)) mForceMercuryButton = static_cast<JoypadButton>(button);
    JoypadSubscribe(this);
}

BeatMatchController::~BeatMatchController() { JoypadUnsubscribe(this); }

JoypadButton BeatMatchController::SlotToButton(int slot) const {
    for (int i = 1; i < mSlots->Size(); ++i)
        if (mSlots->Array(i)->Int(1) == slot) return static_cast<JoypadButton>(mSlots->Array(i)->Int(0));
    return kPadNoButton;
}

int BeatMatchController::ButtonToSlot(JoypadButton button) const {
    for (int i = 1; i < mSlots->Size(); ++i)
        if (mSlots->Array(i)->Int(0) == button) return mSlots->Array(i)->Int(1);
    return -1;
}

bool BeatMatchController::IsMine(const LocalUser* user) const {
    return !mDisabled && user && user == mUser->GetLocalUser();
}

void BeatMatchController::OnMsg(const ButtonDownMsg& message) {
    if (IsMine(message.GetUser())) OnButtonDown(message.GetButton());
}
void BeatMatchController::OnMsg(const ButtonUpMsg& message) {
    if (IsMine(message.GetUser())) OnButtonUp(message.GetButton());
}

const JoypadData* BeatMatchController::GetPad() const {
    const LocalUser* user = mUser->GetLocalUser();
    return user && UserHasController(user) ? JoypadGetPadData(user->GetPadNum()) : nullptr;
}

bool BeatMatchController::IsHeld(JoypadButton button) const {
    const JoypadData* pad = GetPad();
    return pad && button != kPadNoButton && pad->IsHeld(button);
}

void BeatMatchController::Disable(bool disable) {
    mDisabled = disable;
    if (disable)
        ReleaseFrets();
    else
        ReconcileFretState();
}

void BeatMatchController::ReconcileFretState() {
    if (!GetPad()) return;
    for (int slot = 0; slot < kNumLanes; ++slot) {
        const bool held = IsHeld(SlotToButton(slot));
        if (held == HasSlot(mFretsHeld, slot)) continue;
        mFretsHeld ^= 1 << slot;
        if (held)
            mSink->FretButtonDown(slot);
        else
            mSink->FretButtonUp(slot);
    }
}

void BeatMatchController::ReleaseFrets() {
    for (int slot = 0; slot < kNumLanes; ++slot)
        if (HasSlot(mFretsHeld, slot)) mSink->FretButtonUp(slot);
    mFretsHeld = 0;
}

BeatMatchController* NewController(User* user, const DataArray* config, BeatMatchControllerSink* sink,
                                   bool disabled, bool lefty) {
    const DataArray* mapping = SystemConfig("beatmatcher", "controllers", "beatmatch_controller_mapping");
    const Symbol kind =
        mapping && mapping->FindArray(config->Sym(0)) ? mapping->FindSym(config->Sym(0)) : Symbol();
    BeatMatchController* controller = nullptr;
    if (kind == "guitar")
        controller = new GuitarController(user, config, sink, disabled, lefty);
    else if (kind == "joypad")
        controller = new JoypadController(user, config, sink, disabled, lefty);
    else if (kind == "joypad_guitar")
        controller = new JoypadGuitarController(user, config, sink, disabled, lefty);
    sink->SetController(controller);
    return controller;
}
