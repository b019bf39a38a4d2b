#include "meta/training/DrumTrainerPanelBase.h"

#include "synth/Sequence.h"
#include "synth/Synth.h"
#include "ui/UI.h"

const Messages<DrumTrainerPanelBase> DrumTrainerPanelBase::kMessages = {
    {"set_metronome", [](DrumTrainerPanelBase& panel, Args args) { panel.mMetronomeOn = args.Bool(0); }},
    {"get_metronome", &DrumTrainerPanelBase::IsMetronomeOn},
    {"set_metronome_volume", &DrumTrainerPanelBase::SetMetronomeVolume},
    {"get_metronome_volume", &DrumTrainerPanelBase::GetMetronomeVolume},
};
const Properties<DrumTrainerPanelBase> DrumTrainerPanelBase::kProperties;

void DrumTrainerPanelBase::Enter() {
    UIPanel::Enter();
    mMetronomeFader = std::make_unique<Fader>();
    for (const char* const name : {"metronome.cue", "metronome_1.cue"}) {
        Sequence* cue = LoadedDir() ? LoadedDir()->TryFind<Sequence>(name) : nullptr;
        if (!cue) cue = TheSynth->TryFind<Sequence>(name);
        if (cue) cue->Faders().Add(mMetronomeFader.get());
    }
}

void DrumTrainerPanelBase::Exit() {
    UIPanel::Exit();
    mMetronomeFader.reset();
}

bool DrumTrainerPanelBase::HasFocus() const { return TheUI->FocusPanel() == this; }

static constexpr float kRangeDb = 10;

void DrumTrainerPanelBase::SetMetronomeVolume(float volume) {
    if (mMetronomeFader) mMetronomeFader->SetVal(kRangeDb * volume - kRangeDb);
}

float DrumTrainerPanelBase::GetMetronomeVolume() const {
    return mMetronomeFader ? (mMetronomeFader->GetVal() + kRangeDb) / kRangeDb : 1;
}
