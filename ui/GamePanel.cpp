#include "ui/GamePanel.h"

#include "core/Msg.h"
#include "game/Game.h"
#include "game/RovuUserMgr.h"

const Messages<GamePanel> GamePanel::kMessages = {
    {"set_song", &GamePanel::SetSong},
    {"song", [](GamePanel& panel) { return panel.mPlay.mSong; }},
    {"song_failed", [](GamePanel& panel) { return panel.mPlay.HasSongFailed(); }},
    {"restart", [](GamePanel& panel) { panel.mPlay.Restart(); }},
    {"game_state", [](GamePanel& panel) { return panel.mPlay.GetState(); }},
    {"user_from_slot", &GamePanel::UserFromSlot},
};
const Properties<GamePanel> GamePanel::kProperties = {};

GamePanel::GamePanel() { TheSetlist.Provide(&mPlay); }

GamePanel::~GamePanel() {
    GamePanel::Unload();
    TheSetlist.Provide(nullptr);
}

Yrn::Object* GamePanel::UserFromSlot(int slot) const { return TheRovuUserMgr->GetUserFromSlot(slot); }

// ---- Loading

void GamePanel::Load() {
    UIPanel::Load();
    for (RovuUser* user : TheRovuUserMgr->GetRovuUsers(RovuUserMgr::kOnlyParticipating))
        if (!user->GetTrack()) user->SetTrack(&mNoTracks[user->GetSlot()]);
    mPlay.StartLoadSong();
}

// A song that cannot be played has loaded, too; the screen then says so.
bool GamePanel::IsLoaded() {
    if (Game* const game = mPlay.GetGame()) game->PollLoading();
    return (mPlay.IsSongReady() || mPlay.HasSongFailed()) && UIPanel::IsLoaded();
}

void GamePanel::Unload() {
    mPlay.UnloadSong();
    if (TheRovuUserMgr) {
        for (RovuUser* user : TheRovuUserMgr->GetRovuUsers())
            for (const TrackDisplay& track : mNoTracks)
                if (user->GetTrack() == &track) user->SetTrack(nullptr);
    }
    UIPanel::Unload();
}

// ---- Playing

void GamePanel::Enter() {
    UIPanel::Enter();
    if (mPlay.HasSongFailed())
        Handle(Message("song_unplayable"), false);
    else
        mPlay.StartGame();
}

void GamePanel::Poll() {
    mPlay.Poll();
    UIPanel::Poll();
}

void GamePanel::SetPaused(bool paused) {
    UIPanel::SetPaused(paused);
    mPlay.SetPaused(paused);
}
