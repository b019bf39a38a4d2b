#include "meta/training/FreestylePanel.h"

#include "beatmatch/BeatMatchUtl.h"
#include "core/Config.h"
#include "core/Task.h"
#include "game/GameConfig.h"
#include "game/RovuUserMgr.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"
#include "system/JoypadMsgs.h"

const Messages<FreestylePanel> FreestylePanel::kMessages = {
    {"set_drum_kit", [](FreestylePanel& panel, Args args) { panel.mSamples = args.Array(0); }},
    {"set_bpm", &FreestylePanel::SetBPM},
    {"create_controller", &FreestylePanel::CreateController},
    {"joypad_connect", &FreestylePanel::OnConnection},
};
const Properties<FreestylePanel> FreestylePanel::kProperties;

FreestylePanel::~FreestylePanel() = default;

void FreestylePanel::Enter() {
    DrumTrainerPanelBase::Enter();
    CreateController();
}

void FreestylePanel::Exit() {
    DrumTrainerPanelBase::Exit();
    mController.reset();
    mUser = nullptr;
}

static bool IsLefty(const RovuUser& user) { return user.GetGameplayOptions()->GetLefty(); }

static RovuUser* GetFreestyleUser() { return TheRovuUserMgr->GetParticipantByIndex(0); }

void FreestylePanel::CreateController() {
    constexpr int kDrums = 1;
    mController.reset();
    mUser = GetFreestyleUser();
    if (!mUser) return;
    const Symbol kind = TheGameConfig->GetController(mUser);
    if (const DataArray* const config = SystemConfig("beatmatcher", "controller", kind))
        mController.reset(NewController(mUser, config, this, false, IsLefty(*mUser)));
    if (!mController) return;
    mController->SetDrumTrack(kDrums);
    mController->UseAlternateMapping(true);
}

// Another instrument in the drummer's hands needs another controller, and has other keys.
DataNode FreestylePanel::OnConnection(Args args) {
    const JoypadConnectionMsg message(args.Message());
    const LocalUser* const user = message.GetUser();
    if (mUser && user && user == mUser->GetLocalRovuUser() && message.Connected()) {
        CreateController();
        HandleType(Message("show_keys", DataNode(mUser)));
    }
    return DataNode::Unhandled();
}

bool FreestylePanel::Swing(int slot, bool, bool, bool) {
    if (mSamples->Size() == 0 || !HasFocus() || !mController) return false;
    const int drum = mController->GetVirtualSlot(slot);
    if (drum < 0) return false;
    Sequence* const sound =
        drum < mSamples->Size() ? TheSynth->TryFind<Sequence>(mSamples->ForceSym(drum).Str()) : nullptr;
    if (sound) sound->Play(VelocityBucketToDb(mController->GetVelocityBucket(slot)), 0, 0);
    HandleType(Message("pad_hit", drum));
    return false;
}

void FreestylePanel::SetBPM(int tempo) {
    if (tempo > 0) mPeriod = 60.0f / static_cast<float>(tempo);
}

void FreestylePanel::Poll() {
    DrumTrainerPanelBase::Poll();
    if (!HasFocus()) return;
    if (IsMetronomeOn()) PollMetronome();
    if (mUser && mController && mController->IsLefty() != IsLefty(*mUser)) CreateController();
}

// Clicks that a long frame has swallowed are not made up for.
void FreestylePanel::PollMetronome() {
    mCountdown -= TheTaskMgr.DeltaUISeconds();
    if (mCountdown >= 0) return;
    HandleType(Message("play_metronome", mBeat));
    mBeat = (mBeat + 1) % 4;
    while (mCountdown < 0) mCountdown += mPeriod;
}
