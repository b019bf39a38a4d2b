#include "meta/shell/MetaPanel.h"

#include "core/Config.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "core/RegisterAll.h"
#include "core/Task.h"
#include "game/HeldButtonPanel.h"
#include "meta/shell/BranchableMoviePanel.h"
#include "meta/shell/ContentLoadingPanel.h"
#include "meta/shell/ContextChecker.h"
#include "meta/shell/CreditsPanel.h"
#include "meta/shell/EventDialogPanel.h"
#include "meta/shell/GameTimePanel.h"
#include "meta/shell/H2HEndGamePanel.h"
#include "meta/shell/HelpBarPanel.h"
#include "meta/shell/LoadingPanel.h"
#include "meta/shell/MicInputPanel.h"
#include "meta/shell/MoviePanel.h"
#include "meta/shell/MultiSelectListPanel.h"
#include "meta/shell/NetworkBusyPanel.h"
#include "meta/shell/PassiveMessagesPanel.h"
#include "meta/shell/PreloadPanel.h"
#include "meta/shell/RovuScreen.h"
#include "meta/shell/TexLoadPanel.h"
#include "meta/shell/Utl.h"
#include "meta/shell/V6Label.h"
#include "meta/story/StoryScreens.h"
#include "meta/training/CalibrationPanel.h"
#include "meta/training/CalibrationWelcomePanel.h"
#include "meta/training/DrumTrainerPanel.h"
#include "meta/training/DrumTutorialPanel.h"
#include "meta/training/FreestylePanel.h"
#include "meta/training/GuitarTutorialPanel.h"
#include "meta/training/PracticePanel.h"
#include "meta/training/TutorialLevelProvider.h"
#include "meta/training/VocalsTutorialPanel.h"
#include "net/MetaMessages.h"
#include "net/NetSession.h"
#include "online/MiniLeaderboard.h"
#include "render/PostProc.h"
#include "synth/Synth.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

#include <algorithm>

const Messages<MetaPanel> MetaPanel::kMessages = {
    {"is_playing", [](MetaPanel& panel) { return panel.mMusic && panel.mMusic->IsPlaying(); }},
    {"meta_music", [](MetaPanel& panel) -> Yrn::Object* { return panel.mMusic.get(); }},
    {"send_back_sound_msg_to_all",
     [](MetaPanel&) { TheNetSession->SendMsgToAll(TriggerBackSoundMsg(), kPacketReliable); }},
    {"xmp_state_changed", &MetaPanel::OnXMPStateChanged},
};
const Properties<MetaPanel> MetaPanel::kProperties = {};

// ---- Start-up

void MetaPanel::Init() {
    RegisterAll<BranchableMoviePanel, ContentLoadingPanel, CreditsPanel, EventDialogPanel, GameTimePanel,
                H2HEndGamePanel, HeldButtonPanel, HelpBarPanel, LoadingPanel, MetaPanel, MicInputPanel,
                MoviePanel, MultiSelectListPanel, NetworkBusyPanel, NextSongPanel, PassiveMessagesPanel,
                PreloadPanel, RetryAudioPanel, RovuScreen, TexLoadPanel, VoiceoverPanel>();
    RegisterAll<CalibrationPanel, CalibrationWelcomePanel, DrumTrainerLoopPanel, DrumTrainerPanel,
                DrumTutorialPanel, FreestylePanel, GuitarTutorialPanel, PracticePanel, TutorialChallenge,
                TutorialLesson, TutorialPanel, VocalsTutorialPanel>();
    InitStoryScreens();
    V6Label::Init();
    V6MiniLeaderboardDisplay::Init();
    UtlInit();
    ContextCheckerInit();
    TheClipDB.Init();
    TutorialLevelProvider::Init();
}

void MetaPanel::Terminate() {
    TutorialLevelProvider::Terminate();
    TerminateStoryScreens();
    MicInputPanel::Terminate();
    TheClipDB = ClipDB();
}

MetaPanel::MetaPanel() { ThePlatformMgr.AddSink(this, XMPStateChangedMsg::Type()); }
MetaPanel::~MetaPanel() = default;

// ---- Music and sounds

void MetaPanel::Load() {
    UIPanel::Load();
    const DataArray* const config = SystemConfig("synth", "metamusic");
    const DataArray* const loops = config ? config->FindArray("music") : nullptr;
    if (config) config->FindData("enabled", mMusicEnabled);
    mMusic = std::make_unique<MetaMusic>();
    if (mMusicEnabled && loops && loops->Size() > 1) {
        const DataArray* const loop = loops->Array(mLoops.Pick(*loops));
        mMusic->Load(MakeString("sfx/streams/%s", loop->ForceSym(0).Str()), true);
    }
    constexpr const char* kBanks[] = {"meta", "shell"};
    for (size_t i = 0; i < mBanks.size(); ++i)
        if (const DataArray* const bank = SystemConfig("sound", "banks", kBanks[i]))
            mBanks[i].LoadFile(FilePath(bank->Str(1)), true, true, kLoadFront);
    UpdateMute();
}

bool MetaPanel::IsLoaded() {
    const bool banks = std::ranges::all_of(
        mBanks, [](const auto& bank) { return bank.GetFile().empty() || bank.IsLoaded(); });
    if (mMusic) mMusic->Poll();
    return UIPanel::IsLoaded() && banks && (!mMusicEnabled || !mMusic || mMusic->Loaded());
}

void MetaPanel::FinishLoad() {
    UIPanel::FinishLoad();
    for (auto& bank : mBanks) bank.PostLoad();
    if (auto* const level = TheSynth->TryFind<Fader>("background_music_level.fade")) mMusic->AddFader(level);
}

void MetaPanel::Unload() {
    UIPanel::Unload();
    mMusic.reset();
    for (auto& bank : mBanks) bank = nullptr;
    RndPostProc::Reset();
}

void MetaPanel::UpdateMute() {
    if (!mMusic) return;
    if (mMuted)
        mMusic->Mute();
    else
        mMusic->UnMute();
}

void MetaPanel::OnXMPStateChanged(bool playing) {
    mMuted = playing;
    UpdateMute();
}

// ---- While it is up

void MetaPanel::Enter() {
    UIPanel::Enter();
    TheTaskMgr.SetSecondsAndBeat(TheTaskMgr.UISeconds(), 0, true);
    if (mMusic) mMusic->Start();
}

void MetaPanel::Poll() {
    UIPanel::Poll();
    if (mMusic) mMusic->Poll();
    const float now = TheTaskMgr.UISeconds();
    TheTaskMgr.SetSecondsAndBeat(now, now, false);
    UpdatePostProc();
}

void MetaPanel::Exit() {
    UIPanel::Exit();
    if (mMusic) mMusic->Stop();
    ThePlatformMgr.DisableXMP();
}

bool MetaPanel::Exiting() {
    if (GetState() == kUp) return UIPanel::Exiting();
    if (mMusic) mMusic->Poll(); // it fades
    return (mMusic && mMusic->IsPlaying() && mMusic->IsFading()) || UIPanel::Exiting();
}

// The last of the screen's scenes that ask for one has its way.
void MetaPanel::UpdatePostProc() {
    RndPostProc* wanted = nullptr;
    if (const UIScreen* const screen = TheUI->BottomScreen()) {
        for (const UIScreen::PanelRef& ref : screen->Panels()) {
            PanelDir* const scene = ref.Runs() ? ref.mPanel->LoadedDir() : nullptr;
            const DataNode* const value = scene ? scene->TryProperty("postprocess") : nullptr;
            auto* const found = value ? dynamic_cast<RndPostProc*>(value->GetObj()) : nullptr;
            if (found) wanted = found;
        }
    }
    if (!wanted)
        RndPostProc::Reset();
    else if (wanted != RndPostProc::Current())
        wanted->Select();
}
