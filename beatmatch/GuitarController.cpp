#include "beatmatch/GuitarController.h"

#include "beatmatch/BeatMatchControllerSink.h"
#include "core/Config.h"
#include "core/DataArray.h"

#include <algorithm>
#include <bit>

namespace {

// Guitars that tell of their tilt by a button, and by which; on others that number is a fret or nothing.
JoypadButton TiltButton(Symbol style) {
    static const struct {
        Symbol mStyle;
        JoypadButton mButton;
    } kStyles[] = {{"yr_ps3", kPadR1}, {"yr_xbox", kPadR1}, {"yr_wii", kPadR1}, {"kv_xbox", kPadNoButton}};
    for (const auto& entry : kStyles)
        if (entry.mStyle == style) return entry.mButton;
    return kPadL2;
}

} // namespace

GuitarController::GuitarController(User* user, const DataArray* config, BeatMatchControllerSink* sink,
                                   bool disabled, bool lefty)
    : BeatMatchController(user, config, sink, disabled, lefty) {
    int shift;
    if (config->FindData("shift_button", shift)) mShiftButton = static_cast<JoypadButton>(shift);
    Symbol style("ps2");
    config->FindData("controller_style", style);
    mTiltButton = TiltButton(style);

    mStrumButtons = {kPadUp, kPadDown};
    if (lefty) std::reverse(mStrumButtons.begin(), mStrumButtons.end());
    if (const DataArray* buttons = config->FindArray("strum_buttons")) {
        mStrumButtons.clear();
        for (int i = 1; i < buttons->Size(); ++i)
            mStrumButtons.push_back(static_cast<JoypadButton>(buttons->Int(i)));
    }
    if (!disabled) GuitarController::ReconcileFretState();
}

int GuitarController::StrumIndex(JoypadButton button) const {
    const auto found = std::find(mStrumButtons.begin(), mStrumButtons.end(), button);
    return found == mStrumButtons.end() ? -1 : static_cast<int>(found - mStrumButtons.begin());
}

int GuitarController::GetCurrentSlot() const { return std::bit_width(static_cast<unsigned>(mFretsHeld)) - 1; }

// A press of a solo fret is a tap; what the sink has no use for may still be a hammer-on.
void GuitarController::OnButtonDown(JoypadButton button) {
    const int strum = StrumIndex(button);
    if (strum != -1) {
        mSink->Swing(GetCurrentSlot(), true, strum != 0, false);
        return;
    }
    if (button == mForceMercuryButton) return mSink->ForceMercurySwitch(true);
    if (button == mTiltButton) return mSink->MercurySwitch(1);
    const int slot = ButtonToSlot(button);
    if (slot == -1) return;
    mFretsHeld |= 1 << slot;
    mSink->FretButtonDown(slot);
    if (!IsShifted() || !mSink->Swing(slot, false, true, true)) mSink->NonStrumSwing(slot, true);
}

void GuitarController::OnButtonUp(JoypadButton button) {
    if (StrumIndex(button) != -1) return mSink->ReleaseSwing();
    if (button == mTiltButton) return mSink->MercurySwitch(0);
    if (button == mForceMercuryButton) return mSink->ForceMercurySwitch(false);
    const int slot = ButtonToSlot(button);
    if (slot == -1) return;
    mFretsHeld &= ~(1 << slot);
    mSink->FretButtonUp(slot);
    if (mFretsHeld != 0) mSink->NonStrumSwing(GetCurrentSlot(), false);
}

void GuitarController::ReconcileFretState() {
    if (!GetPad()) return;
    BeatMatchController::ReconcileFretState();
    mSink->ForceMercurySwitch(IsHeld(mForceMercuryButton));
    if (mTiltButton != kPadNoButton) mSink->MercurySwitch(IsHeld(mTiltButton) ? 1 : 0);
}

bool GuitarController::IsShifted() const { return GetPad() && (mAutoSoloButtons || IsHeld(mShiftButton)); }

const GuitarController::Layout& GuitarController::GetLayout(const JoypadData& pad) const {
    if (mLayoutType == pad.mControllerType) return mLayout;
    mLayoutType = pad.mControllerType;
    mLayout = Layout();
    const DataArray* config = SystemConfig("joypad", "controllers", pad.mControllerType);
    const auto has = [config](const char* key) { return config && config->FindArray(Symbol(key)); };
    if (has("xbox_mercury_switch"))
        mLayout.mTilt = Layout::kTiltOnRY;
    else if (has("ps3_mercury_switch"))
        mLayout.mTilt = Layout::kTiltOnSX;
    if (has("ly_whammy"))
        mLayout.mWhammy = Layout::kWhammyOnLY;
    else if (has("negative_rx_whammy_val"))
        mLayout.mWhammy = Layout::kWhammyOnRX;
    else if (has("traditional_whammy_val"))
        mLayout.mWhammy = Layout::kWhammyOnHalfRX;
    return mLayout;
}

void GuitarController::Poll() {
    constexpr float kMotionToTilt = -4.65f;
    const JoypadData* pad = mDisabled ? nullptr : GetPad();
    if (!pad) return;
    const auto tilt = GetLayout(*pad).mTilt;
    if (tilt == Layout::kTiltOnRY) mSink->MercurySwitch(-pad->mAxes[kAxisRY]);
    if (tilt == Layout::kTiltOnSX) mSink->MercurySwitch(kMotionToTilt * pad->mAxes[kAxisSX]);
}

float GuitarController::GetWhammyBar() const {
    const JoypadData* pad = GetPad();
    if (!pad) return 0;
    switch (GetLayout(*pad).mWhammy) {
    case Layout::kWhammyOnLY:
        return std::min(pad->mAxes[kAxisLY], 0.0f);
    case Layout::kWhammyOnRX:
        return std::min(-pad->mAxes[kAxisRX], 0.0f);
    case Layout::kWhammyOnHalfRX:
        return std::min(-(1 + pad->mAxes[kAxisRX]) / 2, 0.0f);
    default:
        return 0;
    }
}
