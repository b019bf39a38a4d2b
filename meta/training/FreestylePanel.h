#pragma once
// Free drumming: no song and no notes, only pads that sound as hard as they are hit, and a metronome. The
// first user who takes part plays. The type hears "pad_hit" and "play_metronome".

#include "beatmatch/BeatMatchController.h"
#include "beatmatch/BeatMatchControllerSink.h"
#include "core/DataArray.h"
#include "core/ObjPtr.h"
#include "game/RovuUser.h"
#include "meta/training/DrumTrainerPanelBase.h"

class FreestylePanel : public DrumTrainerPanelBase, public BeatMatchControllerSink {
    OBJECT_CLASS(FreestylePanel, "FreestylePanel", DrumTrainerPanelBase);

public:
    ~FreestylePanel() override;

    void Enter() override;
    void Exit() override;
    void Poll() override;

    bool Swing(int slot, bool strum, bool second, bool solo) override;

private:
    void CreateController();
    void PollMetronome();
    void SetBPM(int tempo);
    DataNode OnConnection(Args args);

    DataArrayPtr mSamples; // a name for each virtual slot
    ObjPtr<RovuUser> mUser{this};
    std::unique_ptr<BeatMatchController> mController; // with a user alone
    float mPeriod = 0.5f;                             // of the metronome, in seconds
    float mCountdown = 0;
    int mBeat = 0; // 0 to 3
};
