#include "meta/shell/CreditsPanel.h"

#include "core/Config.h"
#include "core/MakeString.h"
#include "meta/shell/V6Label.h"
#include "render/Mat.h"
#include "synth/Synth.h"
#include "ui/UI.h"
#include "ui/UIList.h"
#include "ui/UIListLabel.h"

const Messages<CreditsPanel> CreditsPanel::kMessages = {
    {"pause_panel", &CreditsPanel::PausePanel},
    {"is_cheat_on", [](CreditsPanel&) { return 0; }},
    {"button_down",
     [](CreditsPanel& panel) { return panel.mAutoScroll ? DataNode(1) : DataNode::Unhandled(); }},
};
const Properties<CreditsPanel> CreditsPanel::kProperties = {};

CreditsPanel::~CreditsPanel() = default;

// ---- The lines

void CreditsPanel::Load() {
    UIPanel::Load();
    const char* const file = MakeString("ui/locale/%s/locale_credits.dta", SystemLanguage().Str());
    mLoader = std::make_unique<DataLoader>(FilePath(file), kLoadFront, true);
}

bool CreditsPanel::IsLoaded() { return UIPanel::IsLoaded() && (!mLoader || mLoader->IsLoaded()); }

void CreditsPanel::FinishLoad() {
    UIPanel::FinishLoad();
    if (mLoader && mLoader->Data()) mCredits = mLoader->Data();
    mLoader.reset();
    mList = LoadedDir() ? LoadedDir()->Find<UIList>("credits.lst") : nullptr;
    if (mList) mList->SetProvider(this);
}

void CreditsPanel::Unload() {
    UIPanel::Unload();
    mCredits = DataArrayPtr();
    mMusic.reset();
}

void CreditsPanel::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    if (auto* const text = dynamic_cast<V6Label*>(label)) text->SetCreditsText(mCredits->Array(data), slot);
}

RndMat* CreditsPanel::Mat(int, int data, UIListMesh*) const {
    const DataArray* const line = mCredits->Array(data);
    const bool image = line && line->Size() > 1 && line->ForceSym(0) == "image";
    return image && LoadedDir() ? LoadedDir()->TryFind<RndMat>(line->Str(1)) : nullptr;
}

// ---- While it is up

void CreditsPanel::Enter() {
    UIPanel::Enter();
    mPaused = false;
    mAutoScroll = true;
    if (!mList) return;
    mList->SetSelected(0, -1);
    mList->Poll();
    mList->AutoScroll();
}

void CreditsPanel::Poll() {
    UIPanel::Poll();
    PollMusic();
    if (!mAutoScroll || TheUI->InTransition() || !mList || mList->IsScrolling()) return;
    HandleType(Message("credits_done"));
    SetAutoScroll(false);
}

void CreditsPanel::PollMusic() {
    if (!mMusic) {
        mMusic.reset(TheSynth->NewStream("sfx/streams/credits", 0, 0, false, false));
        if (!mMusic) return;
        mMusic->SetJump(Stream::kStreamEnd, 0, nullptr);
        mMusic->Faders().AddLocal("fade");
        if (Fader* const volume = TheSynth->TryFind<Fader>("background_music_level.fade"))
            mMusic->Faders().Add(volume);
    } else if (!mMusic->IsPlaying() && mMusic->IsReady() && !mPaused) {
        mMusic->Play();
    }
}

void CreditsPanel::SetAutoScroll(bool on) {
    if (on == mAutoScroll) return;
    mAutoScroll = on;
    if (!mList) return;
    if (on)
        mList->AutoScroll();
    else
        mList->StopAutoScroll();
}

void CreditsPanel::PausePanel(bool pause) {
    if (pause == mPaused) return;
    mPaused = pause;
    SetAutoScroll(!pause);
    if (!mMusic) return;
    if (pause && !mMusic->IsPaused()) mMusic->Stop();
    if (!pause && mMusic->IsPaused()) mMusic->Play();
}

void CreditsPanel::Exit() {
    constexpr float kSilence = -96, kFadeMs = 2000;
    if (mMusic && !mPaused) mMusic->Faders().FindLocal("fade")->DoFade(kSilence, kFadeMs);
    UIPanel::Exit();
}

bool CreditsPanel::Exiting() {
    return (mMusic && mMusic->Faders().FindLocal("fade")->IsFading()) || UIPanel::Exiting();
}
