#include "meta/training/VocalsTutorialPanel.h"

#include "game/Game.h"
#include "game/VocalPlayer.h"
#include "synth/Synth.h"

const Messages<VocalsTutorialPanel> VocalsTutorialPanel::kMessages = {
    {"set_mic_id",
     [](VocalsTutorialPanel& panel, Args args) {
         panel.mMicClient = TheSynth->GetMicClientMapper()->GetClientIDForMicID(args.Int(0));
     }},
    {"get_client_mic_id", [](VocalsTutorialPanel& panel) { return panel.mMicClient.mID; }},
    {"get_mic_id",
     [](VocalsTutorialPanel& panel) {
         return TheSynth->GetMicClientMapper()->GetMicIDForClientID(panel.mMicClient);
     }},
    {"autoplay_part", &VocalsTutorialPanel::AutoplayPart},
    {"set_autoplay_offset", &VocalsTutorialPanel::SetAutoplayOffset},
    {"block_mics", &VocalsTutorialPanel::BlockMics},
    {"unblock_mics",
     [](VocalsTutorialPanel&) { ForSingers([](Singer& singer) { singer.EnableController(); }); }},
    {"block_all_mics", [](VocalsTutorialPanel&, Args args) { BlockAllMics(args.Bool(0)); }},
};
const Properties<VocalsTutorialPanel> VocalsTutorialPanel::kProperties = {};

void VocalsTutorialPanel::Enter() {
    mGuide.Init();
    TutorialPanel::Enter();
    mMicClient = sNullMicClientID;
}

void VocalsTutorialPanel::Exit() {
    TutorialPanel::Exit();
    mGuide.Terminate();
}

void VocalsTutorialPanel::Poll() {
    TutorialPanel::Poll();
    mGuide.Poll();
}

// ---- The guide

// A note that has begun would sound on.
void VocalsTutorialPanel::SetPaused(bool paused) {
    TutorialPanel::SetPaused(paused);
    mGuide.Pause(paused);
}

void VocalsTutorialPanel::PauseGuideTrack() {
    mPausedTrack = mGuide.GetGuideTrack();
    mGuide.EnableGuideTrack(kNone);
}

void VocalsTutorialPanel::UnpauseGuideTrack() {
    mGuide.EnableGuideTrack(mPausedTrack);
    mPausedTrack = kNone;
}

// ---- Singers: those of the first player, where that is one

void VocalsTutorialPanel::ForSingers(const std::function<void(Singer&)>& function) {
    auto* const player = TheGame ? dynamic_cast<VocalPlayer*>(TheGame->GetActivePlayer(0)) : nullptr;
    for (int i = 0; player && i < player->NumSingers(); ++i) function(*player->GetSinger(i));
}

Singer* VocalsTutorialPanel::FindSinger(const std::function<bool(const Singer&)>& fits) {
    Singer* found = nullptr;
    ForSingers([&](Singer& singer) {
        if (!found && fits(singer)) found = &singer;
    });
    return found;
}

// Whoever has not been heard yet has the first microphone.
bool VocalsTutorialPanel::IsTutorialUsers(const Singer& singer) const {
    constexpr MicClientID kFirst{0};
    return singer.GetMicClientID() == (mMicClient == sNullMicClientID ? kFirst : mMicClient);
}

void VocalsTutorialPanel::AutoplayPart(int part) {
    if (part == kNone)
        return ForSingers([this](Singer& singer) {
            if (!IsTutorialUsers(singer)) singer.SetAutoplayToPart(kNone);
        });
    Singer* const idle = FindSinger([this](const Singer& singer) {
        return !IsTutorialUsers(singer) && singer.GetAutoplayToPart() == kNone;
    });
    if (idle) idle->SetAutoplayToPart(part);
}

void VocalsTutorialPanel::SetAutoplayOffset(int part, float offset, float variation) {
    Singer* const singer =
        FindSinger([part](const Singer& each) { return each.GetAutoplayToPart() == part; });
    if (!singer) return;
    singer->SetAutoplayOffset(offset);
    singer->SetAutoplayVariationMagnitude(variation);
}

static void Block(Singer& singer, bool block) {
    if (block)
        singer.StopController();
    else
        singer.StartController();
}

void VocalsTutorialPanel::BlockMics() {
    ForSingers([this](Singer& singer) { Block(singer, !IsTutorialUsers(singer)); });
}

void VocalsTutorialPanel::BlockAllMics(bool block) {
    ForSingers([block](Singer& singer) { Block(singer, block); });
}
