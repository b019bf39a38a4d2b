#pragma once
// What the drum trainer and free drumming share: a metronome that can be switched off and made louder.

#include "synth/Faders.h"
#include "ui/UIPanel.h"

#include <memory>

class DrumTrainerPanelBase : public UIPanel {
    OBJECT_MIXIN(DrumTrainerPanelBase, "DrumTrainerPanelBase", UIPanel);

public:
    void Enter() override;
    void Exit() override;

protected:
    bool HasFocus() const; // otherwise the screen is behind a menu, and quiet
    bool IsMetronomeOn() const { return mMetronomeOn; }

private:
    // From 0 to 1: -10 to 0 decibels.
    void SetMetronomeVolume(float volume);
    float GetMetronomeVolume() const;

    bool mMetronomeOn = false;
    std::unique_ptr<Fader> mMetronomeFader; // while it is up
};
