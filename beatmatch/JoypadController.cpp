#include "beatmatch/JoypadController.h"

#include "beatmatch/BeatMatchControllerSink.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "system/User.h"

#include <algorithm>

namespace {

// The drums that a kit can sound, by virtual slot; lanes 0 to 4 stand for kick, snare, toms and crash.
enum VirtualSlot { kTom1 = 2, kTom2 = 3, kCrash = 4, kHiHat = 5, kRide = 7, kTom3 = 8 };

} // namespace

JoypadController::JoypadController(User* user, const DataArray* config, BeatMatchControllerSink* sink,
                                   bool disabled, bool lefty)
    : BeatMatchController(user, config, sink, disabled, lefty),
      mVelocityAxes(config->FindArray("velocity_axes")),
      mVelocityPressures(config->FindArray("velocity_pressures")) {
    const LocalUser* local = user->GetLocalUser();
    const DataArray* pad =
        local ? SystemConfig("joypad", "controllers", JoypadControllerTypePadNum(local->GetPadNum()))
              : nullptr;
    int button;
    if (pad && pad->FindData("pad_shift_button", button)) mPadShiftButton = static_cast<JoypadButton>(button);
    if (pad && pad->FindData("cymbal_shift_button", button))
        mCymbalShiftButton = static_cast<JoypadButton>(button);
    if (!disabled) ReconcileFretState();
}

// The kick stays where it is, and so does the crash while it is struck on its cymbal.
int JoypadController::MapSlot(int slot) const {
    if (!mLefty || slot < 0) return slot;
    if (mDrumTrack != 1) return 4 - slot;
    if (slot == 0 || (slot == 4 && IsCymbal(4))) return slot;
    return 5 - slot;
}

int JoypadController::ButtonToSlot(JoypadButton button) const {
    return MapSlot(BeatMatchController::ButtonToSlot(button));
}
JoypadButton JoypadController::SlotToButton(int slot) const {
    return BeatMatchController::SlotToButton(MapSlot(slot));
}

// A cymbal holds the cymbal button. When a pad is struck at the same time, up and down say which lane is the
// cymbal's.
bool JoypadController::IsCymbal(int slot) const {
    if (slot < 2 || !IsHeld(mCymbalShiftButton)) return false;
    const bool up = IsHeld(kPadUp), down = IsHeld(kPadDown);
    const bool itsOwn = slot == 2 ? up : slot == 3 ? down : !up && !down;
    return itsOwn || !IsHeld(mPadShiftButton);
}

bool JoypadController::NoSlotButtonsThisFrame() const {
    const JoypadData* pad = GetPad();
    if (!pad) return true;
    for (int slot = 1; slot < kNumLanes; ++slot) {
        const JoypadButton button = BeatMatchController::SlotToButton(slot);
        if (button != kPadNoButton && pad->mNewPressed >> button & 1) return false;
    }
    return true;
}

// On a mirrored kit, the crash and the pad under it arrive as one button.
bool JoypadController::IsLeftCymbalAndPad(JoypadButton button) const {
    const auto held = [this](int slot) { return IsHeld(BeatMatchController::SlotToButton(slot)); };
    return mLefty && button == BeatMatchController::SlotToButton(4) && IsHeld(mCymbalShiftButton) &&
           IsHeld(mPadShiftButton) && !IsHeld(kPadUp) && !IsHeld(kPadDown) && !held(1) && !held(2) &&
           !held(3);
}

void JoypadController::OnButtonDown(JoypadButton button) {
    if (button == mForceMercuryButton) return mSink->ForceMercurySwitch(true);
    const bool cymbal = button == mCymbalShiftButton, pad = button == mPadShiftButton;
    if ((cymbal || pad) && NoSlotButtonsThisFrame()) {
        if (mLefty && IsHeld(SlotToButton(4))) mSink->Swing(cymbal ? 4 : 1, false, true, false);
        return;
    }
    const int slot = ButtonToSlot(button);
    if (slot == -1) return;
    mSink->Swing(slot, false, true, false);
    mFretsHeld |= 1 << slot;
    if (IsLeftCymbalAndPad(button)) mSink->Swing(1, false, true, false);
}

void JoypadController::OnButtonUp(JoypadButton button) {
    if (button == mForceMercuryButton) mSink->ForceMercurySwitch(false);
    const int slot = ButtonToSlot(button);
    if (slot == -1) return;
    mFretsHeld &= ~(1 << slot);
    mSink->FretButtonUp(slot);
}

float JoypadController::GetWhammyBar() const {
    const JoypadData* pad = GetPad();
    return pad ? std::min(pad->mAxes[kAxisLY], 0.0f) : 0;
}

int JoypadController::GetVelocityBucket(int slot) const {
    const JoypadData* pad = GetPad();
    if (!pad) return 0;
    const int lane = MapSlot(slot);
    if (mVelocityAxes) {
        const DataArray* axis = mVelocityAxes->FindArray(lane);
        return axis ? pad->GetVelocityBucket(axis->Sym(1)) : 0;
    }
    const DataArray* button = mVelocityPressures ? mVelocityPressures->FindArray(lane) : nullptr;
    return button ? pad->GetPressureBucket(static_cast<JoypadButton>(button->Int(1))) : 0;
}

int JoypadController::GetVirtualSlot(int slot) const {
    const JoypadData* pad = GetPad();
    if (!pad || mPadShiftButton == kPadNoButton || slot < 2) return slot;
    // On a mirrored kit the hi-hat and the ride change places.
    const int hiHatLane = mLefty ? 3 : 2, rideLane = mLefty ? 2 : 3;
    const auto struckOnCymbal = [&](int lane) {
        return pad->HasCymbal(lane) ? IsCymbal(lane) : mAlternateMapping;
    };
    if (slot == 2) return struckOnCymbal(hiHatLane) ? kHiHat : kTom1;
    if (slot == 3) return IsCymbal(rideLane) ? kRide : kTom2;
    return struckOnCymbal(4) ? kCrash : kTom3;
}
