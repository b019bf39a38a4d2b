#include "meta/training/GuitarTutorialPanel.h"

#include "core/MakeString.h"
#include "core/Msg.h"
#include "synth/Synth.h"
#include "system/Joypad.h"

#include <algorithm>

const Messages<GuitarTutorialPanel> GuitarTutorialPanel::kMessages = {
    {"start_tuning_mode",
     [](GuitarTutorialPanel& panel, Args args) { panel.SetTuningMode(true, args.Obj(0)); }},
    {"end_tuning_mode", [](GuitarTutorialPanel& panel) { panel.SetTuningMode(false, nullptr); }},
    {"is_tuning", [](GuitarTutorialPanel& panel) { return panel.mTuning; }},
    {"get_tune_count", // of a fret's strums
     [](GuitarTutorialPanel& panel, Args args) {
         const int fret = args.Int(0);
         return fret >= 0 && fret < kFrets ? panel.mTuneCounts[fret] : 0;
     }},
    {"start_hopo_train",
     [](GuitarTutorialPanel& panel, Args args) { panel.SetHopoTraining(true, args.Obj(0)); }},
    {"end_hopo_train", [](GuitarTutorialPanel& panel) { panel.SetHopoTraining(false, nullptr); }},
    {"is_hopo_training", [](GuitarTutorialPanel& panel) { return panel.mHopoTraining; }},
    {"hopos_successful", [](GuitarTutorialPanel& panel) { return panel.mRunsDone == kRuns; }},
    {"all_frets_off", &GuitarTutorialPanel::AllFretsOff},
};
const Properties<GuitarTutorialPanel> GuitarTutorialPanel::kProperties = {};

// ---- Coming and going

static std::vector<ObjPtr<Sfx>> FindSounds(int first, int count) {
    std::vector<ObjPtr<Sfx>> sounds;
    for (int i = 0; i < count; ++i)
        sounds.emplace_back(nullptr, TheSynth->Find<Sfx>(MakeString("s%d", first + i)));
    return sounds;
}

void GuitarTutorialPanel::Enter() {
    mTuneSounds = FindSounds(10101, kFrets * kStrums);
    mFretSounds = FindSounds(20601, kFrets);
    mTuning = mHopoTraining = false;
    TutorialPanel::Enter();
}

void GuitarTutorialPanel::Exit() {
    mTuning = mHopoTraining = false;
    TutorialPanel::Exit();
}

void GuitarTutorialPanel::Poll() {
    if (!Paused()) { // the listener may end a drill, too
        if (mTuning && PollTune(GetPad())) mTuning = false;
        if (mHopoTraining && !PollHopos(GetPad())) mHopoTraining = false;
    }
    TutorialPanel::Poll();
}

// What was done before the drill begins doesn't count, nor does a strum that is still held.
void GuitarTutorialPanel::Init() {
    mTuneCounts.fill(0);
    EndRun();
    mNotesInRun = mRunsDone = 0;
    mFretsHeld = 0;
    mStrumHeld = StrumBarPressed(GetPad());
}

void GuitarTutorialPanel::Tell(Yrn::Object* listener, Symbol what, int fret) {
    if (!listener) return;
    if (fret < 0)
        listener->Send(Message(what));
    else
        listener->Send(Message(what, DataNode(fret)));
}

// ---- The pad

const JoypadData* GuitarTutorialPanel::GetPad() const {
    return GetTutorialUser() && GetController() ? JoypadGetPadData(GetTutorialUser()->GetPadNum()) : nullptr;
}

bool GuitarTutorialPanel::StrumBarPressed(const JoypadData* pad) {
    return pad && (pad->IsHeld(kPadUp) || pad->IsHeld(kPadDown));
}

int GuitarTutorialPanel::AnimateFrets(const JoypadData& pad, int& count) {
    int highest = -1;
    count = 0;
    for (int fret = 0; fret < kFrets; ++fret) {
        const JoypadButton button = GetController()->SlotToButton(fret);
        if (button == kPadNoButton || !pad.IsHeld(button)) {
            FretOff(fret);
            continue;
        }
        FretOn(fret);
        ++count;
        highest = fret;
    }
    return highest;
}

void GuitarTutorialPanel::FretOn(int fret) {
    if (mFretsHeld >> fret & 1) return;
    mFretsHeld |= 1 << fret;
    Tell(mTuningListener, "fret_down", fret);
}

void GuitarTutorialPanel::FretOff(int fret) {
    if (!(mFretsHeld >> fret & 1)) return;
    mFretsHeld &= ~(1 << fret);
    Tell(mTuningListener, "fret_up", fret);
}

void GuitarTutorialPanel::AllFretsOff() {
    for (int fret = 0; fret < kFrets; ++fret) FretOff(fret);
}

// ---- Tuning

void GuitarTutorialPanel::SetTuningMode(bool on, Yrn::Object* listener) {
    if (on && !mTuning) Init();
    mTuning = on;
    mTuningListener = listener;
}

bool GuitarTutorialPanel::PollTune(const JoypadData* pad) {
    if (!pad) return false;
    int held;
    const int fret = AnimateFrets(*pad, held);
    const bool strummed = StrumBarPressed(pad) && !mStrumHeld;
    mStrumHeld = StrumBarPressed(pad);
    if (strummed && held == 1) StringTuned(fret);
    if (strummed && held > 1) Tell(mTuningListener, "miss_tune");
    return std::ranges::all_of(mTuneCounts, [](int count) { return count >= kStrums; });
}

void GuitarTutorialPanel::StringTuned(int fret) {
    mTuneCounts[fret] = std::min(mTuneCounts[fret] + 1, kStrums);
    PlayTuneSfx(fret);
    Tell(mTuningListener, "fret_played", fret);
}

// Each strum sounds nearer to the right pitch.
void GuitarTutorialPanel::PlayTuneSfx(int fret) {
    const auto first = mTuneSounds.begin() + kStrums * fret;
    for (auto sound = first; sound != first + kStrums; ++sound)
        if (*sound && (*sound)->IsPlaying()) (*sound)->Stop(false);
    if (Sfx* const sound = first[mTuneCounts[fret] - 1]) sound->Play(0, 0, 0);
}

// ---- Hammering on

void GuitarTutorialPanel::SetHopoTraining(bool on, Yrn::Object* listener) {
    if (on && !mHopoTraining) Init();
    if (!on && mHopoTraining) StopNotes();
    mHopoListener = listener;
    mHopoTraining = on;
}

bool GuitarTutorialPanel::PollHopos(const JoypadData* pad) {
    if (!pad) return true;
    int held;
    const int fret = AnimateFrets(*pad, held);
    const bool strummed = StrumBarPressed(pad) && !mStrumHeld;
    mStrumHeld = StrumBarPressed(pad);
    if (strummed) {
        mArmed = mRunActive = fret != -1;
        mNotesInRun = 0;
        if (fret != -1) UpdateHopoFret(fret);
        mSinceNote.Restart();
    } else if (mArmed && mSinceNote.SplitMs() > kRunMs) {
        EndRun();
    } else if (mArmed && fret != -1 && fret != mCurrentFret) {
        UpdateHopoFret(fret);
    }
    if (mRunActive && mNotesInRun == kNotes) {
        ++mRunsDone;
        EndRun();
        Tell(mHopoListener, "hopo_hit");
    }
    return mRunsDone != kRuns;
}

void GuitarTutorialPanel::UpdateHopoFret(int fret) {
    mCurrentFret = fret;
    PlayFret(fret);
    mSinceNote.Restart();
    if (mRunActive) ++mNotesInRun;
}

void GuitarTutorialPanel::PlayFret(int fret) {
    Tell(mHopoListener, "fret_played", fret);
    StopNotes();
    if (Sfx* const sound = mFretSounds[fret]) sound->Play(0, 0, 0);
}

void GuitarTutorialPanel::StopNotes() {
    for (const auto& sound : mFretSounds)
        if (sound && sound->IsPlaying()) sound->Stop(false);
}
