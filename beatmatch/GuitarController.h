#pragma once
// A guitar: a strum bar, five frets and often a second row of them for solos, a whammy bar, and a sense of
// tilt.

#include "beatmatch/BeatMatchController.h"

#include <vector>

class GuitarController : public BeatMatchController {
public:
    GuitarController(User* user, const DataArray* config, BeatMatchControllerSink* sink, bool disabled,
                     bool lefty);

    void Poll() override; // reports the tilt
    float GetWhammyBar() const override;
    int GetFretButtons() const override { return mFretsHeld; }
    bool IsShifted() const override;
    void SetAutoSoloButtons(bool on) override { mAutoSoloButtons = on; } // every fret counts as a solo fret

    int GetCurrentSlot() const; // the highest fret held, -1 for none

private:
    // Where a pad of some type has its tilt and its whammy bar.
    struct Layout {
        enum { kNoTilt, kTiltOnRY, kTiltOnSX } mTilt = kNoTilt;
        enum { kNoWhammy, kWhammyOnLY, kWhammyOnRX, kWhammyOnHalfRX } mWhammy = kNoWhammy;
    };

    void OnButtonDown(JoypadButton button) override;
    void OnButtonUp(JoypadButton button) override;
    void ReconcileFretState() override;
    int StrumIndex(JoypadButton button) const; // -1 for other buttons
    const Layout& GetLayout(const JoypadData& pad) const;

    bool mAutoSoloButtons = false;
    JoypadButton mShiftButton = kPadNoButton;
    JoypadButton mTiltButton;
    std::vector<JoypadButton> mStrumButtons; // the first strums one way, the others the other

    mutable Symbol mLayoutType; // the pad type whose layout this is
    mutable Layout mLayout;
};
