#pragma once
// A plain pad on a guitar part: each lane's button is a fret and a swing in one.

#include "beatmatch/BeatMatchController.h"

class JoypadGuitarController : public BeatMatchController {
public:
    JoypadGuitarController(User* user, const DataArray* config, BeatMatchControllerSink* sink, bool disabled,
                           bool lefty);

    void Disable(bool disable) override;
    float GetWhammyBar() const override;
    int GetFretButtons() const override { return mFretsHeld; }

private:
    void OnButtonDown(JoypadButton button) override;
    void OnButtonUp(JoypadButton button) override;
    void ReconcileFretState() override;

    bool mDpadForNavigation = true; // left and right change the track
};
