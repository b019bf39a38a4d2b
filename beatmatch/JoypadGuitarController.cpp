#include "beatmatch/JoypadGuitarController.h"

#include "beatmatch/BeatMatchControllerSink.h"
#include "core/DataArray.h"

#include <algorithm>

JoypadGuitarController::JoypadGuitarController(User* user, const DataArray* config,
                                               BeatMatchControllerSink* sink, bool disabled, bool lefty)
    : BeatMatchController(user, config, sink, disabled, lefty) {
    config->FindData("dpad_for_navigation", mDpadForNavigation);
    if (!disabled) JoypadGuitarController::ReconcileFretState();
}

void JoypadGuitarController::OnButtonDown(JoypadButton button) {
    if (button == mForceMercuryButton) return mSink->ForceMercurySwitch(true);
    if (mDpadForNavigation && button == kPadLeft) return mSink->ChangeTrack(-1);
    if (mDpadForNavigation && button == kPadRight) return mSink->ChangeTrack(1);
    const int slot = ButtonToSlot(button);
    if (slot == -1) return;
    mSink->FretButtonDown(slot);
    mSink->Swing(slot, false, true, false);
    mFretsHeld |= 1 << slot;
}

void JoypadGuitarController::OnButtonUp(JoypadButton button) {
    if (button == mForceMercuryButton) return mSink->ForceMercurySwitch(false);
    const int slot = ButtonToSlot(button);
    if (slot == -1) return;
    mSink->FretButtonUp(slot);
    mFretsHeld &= ~(1 << slot);
}

void JoypadGuitarController::ReconcileFretState() {
    if (!GetPad()) return;
    BeatMatchController::ReconcileFretState();
    mSink->ForceMercurySwitch(IsHeld(mForceMercuryButton));
}

// What was held while it was switched off is let go when it is switched on again.
void JoypadGuitarController::Disable(bool disable) {
    mDisabled = disable;
    if (!disable) ReconcileFretState();
}

float JoypadGuitarController::GetWhammyBar() const {
    const JoypadData* pad = GetPad();
    return pad ? std::min(pad->mAxes[kAxisLY], 0.0f) : 0;
}
