#include "meta/story/StoryMusicPanel.h"

#include "core/Config.h"
#include "core/MakeString.h"
#include "core/Task.h"
#include "synth/Synth.h"
#include "system/PlatformMgr.h"

const Messages<StoryMusicPanel> StoryMusicPanel::kMessages = {
    {"story_music", [](StoryMusicPanel& panel) -> Yrn::Object* { return panel.mMusic.get(); }},
    {"xmp_state_changed",
     [](StoryMusicPanel& panel, Args args) {
         panel.mMuted = args.Bool(0);
         panel.UpdateMute();
     }},
};
const Properties<StoryMusicPanel> StoryMusicPanel::kProperties;

StoryMusicPanel::StoryMusicPanel() { ThePlatformMgr.AddSink(this, XMPStateChangedMsg::Type()); }

void StoryMusicPanel::Load() {
    UIPanel::Load();
    const DataArray* const config = SystemConfig("synth", "storymusic");
    const DataArray* const loops = SystemConfig("synth", "storymusic", "music", "chapter_1");
    if (config) config->FindData("enabled", mEnabled);
    mMusic = std::make_unique<MetaMusic>();
    if (mEnabled && loops && loops->Size() > 1)
        mMusic->Load(MakeString("sfx/streams/%s", loops->Str(mLoops.Pick(*loops))), true);
    if (const DataArray* const bank = SystemConfig("sound", "banks", "story"))
        mBank.LoadFile(FilePath(bank->Str(1)), true, true, kLoadFront);
    UpdateMute();
}

bool StoryMusicPanel::IsLoaded() {
    if (mMusic) mMusic->Poll();
    const bool bank = mBank.GetFile().empty() || mBank.IsLoaded();
    return UIPanel::IsLoaded() && bank && (!mEnabled || !mMusic || mMusic->Loaded());
}

void StoryMusicPanel::FinishLoad() {
    UIPanel::FinishLoad();
    mBank.PostLoad();
    if (auto* const level = TheSynth->TryFind<Fader>("background_music_level.fade")) mMusic->AddFader(level);
}

void StoryMusicPanel::Unload() {
    UIPanel::Unload();
    mMusic.reset();
    mBank = nullptr;
}

void StoryMusicPanel::UpdateMute() {
    if (!mMusic) return;
    if (mMuted)
        mMusic->Mute();
    else
        mMusic->UnMute();
}

void StoryMusicPanel::Enter() {
    UIPanel::Enter();
    TheTaskMgr.SetSeconds(TheTaskMgr.UISeconds(), true);
}

void StoryMusicPanel::Poll() {
    UIPanel::Poll();
    if (mMusic) mMusic->Poll();
    TheTaskMgr.SetSeconds(TheTaskMgr.UISeconds(), false);
}

bool StoryMusicPanel::Exiting() {
    return (mMusic && mMusic->IsPlaying() && mMusic->IsFading()) || UIPanel::Exiting();
}
