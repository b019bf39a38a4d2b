#include "meta/shell/MenuMusicPanel.h"

#include "synth/Synth.h"

const Messages<MenuMusicPanel> MenuMusicPanel::kMessages = {
    {"play", &MenuMusicPanel::Play},
    {"playing",
     [](MenuMusicPanel& panel) {
         return panel.mPlaying && panel.mPlaying->IsPlaying() ? panel.mStream.c_str() : "";
     }},
};
const Properties<MenuMusicPanel> MenuMusicPanel::kProperties = {};

void MenuMusicPanel::Play(const char* stream) {
    if (mStream == stream) return;
    mStream = stream;
    mFading = std::move(mPlaying);
    if (mFading) mFading->Stop();
    if (mStream.empty()) return;
    mPlaying = std::make_unique<MetaMusic>();
    if (Fader* volume = TheSynth->TryFind<Fader>("background_music_level.fade")) mPlaying->AddFader(volume);
    mPlaying->Load(stream, true);
}

void MenuMusicPanel::Exit() {
    Play("");
    UIPanel::Exit();
}

bool MenuMusicPanel::Exiting() {
    PollMusic();
    return (GetState() != kUp && mFading) || UIPanel::Exiting();
}

void MenuMusicPanel::Unload() {
    mStream = "";
    mPlaying.reset();
    mFading.reset();
    UIPanel::Unload();
}

void MenuMusicPanel::Poll() {
    UIPanel::Poll();
    PollMusic();
}

void MenuMusicPanel::PollMusic() {
    if (mPlaying) mPlaying->Poll();
    if (mFading) mFading->Poll();
    if (mFading && !mFading->IsPlaying()) mFading.reset();
}
