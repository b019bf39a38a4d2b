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
    if (Fader* volume = TheSynth->Find<Fader>("background_music_level.fade")) mPlaying->AddFader(volume);
    mPlaying->Load(stream, true);
}

void MenuMusicPanel::Poll() {
    UIPanel::Poll();
    if (mPlaying) mPlaying->Poll();
    if (mFading) mFading->Poll();
    if (mFading && !mFading->IsPlaying()) mFading.reset();
}
