#pragma once
// A controller whose lanes are struck one by one: above all the drum kit, with pads, a kick pedal and
// cymbals.

#include "beatmatch/BeatMatchController.h"

class JoypadController : public BeatMatchController {
public:
    JoypadController(User* user, const DataArray* config, BeatMatchControllerSink* sink, bool disabled,
                     bool lefty);

    int ButtonToSlot(JoypadButton button) const override;
    JoypadButton SlotToButton(int slot) const override;
    int MapSlot(int slot) const; // mirrors the lanes of a left-handed player

    float GetWhammyBar() const override;
    int GetFretButtons() const override { return 0; }

    int GetVelocityBucket(int slot) const override;
    int GetVirtualSlot(int slot) const override;
    bool IsCymbal(int slot) const; // the lane is being struck on its cymbal, not on its pad
    // Lanes 2 and 4 sound as cymbals on kits that have none there.
    void UseAlternateMapping(bool use) override { mAlternateMapping = use; }
    bool IsAlternateMapping() const override { return mAlternateMapping; }

private:
    void OnButtonDown(JoypadButton button) override;
    void OnButtonUp(JoypadButton button) override;
    bool NoSlotButtonsThisFrame() const;
    bool IsLeftCymbalAndPad(JoypadButton button) const;

    bool mAlternateMapping = false;
    // Held along with a lane's button to say that it is a cymbal or a pad.
    JoypadButton mPadShiftButton = kPadNoButton;
    JoypadButton mCymbalShiftButton = kPadNoButton;
    const DataArray* mVelocityAxes;      // (velocity_axes (lane axis) ...)
    const DataArray* mVelocityPressures; // (velocity_pressures (lane button) ...)
};
