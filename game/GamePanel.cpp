#include "game/GamePanel.h"

#include "core/Msg.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/SongMgr.h"
#include "synth/Synth.h"
#include "system/Joypad.h"
#include "ui/UI.h"

#include <utility>

GamePanel* TheGamePanel = nullptr;

const Messages<GamePanel> GamePanel::kMessages = {
    {"song_failed", [](GamePanel& panel) { return panel.mPlay.HasSongFailed(); }},
    {"restart", [](GamePanel& panel) { panel.mPlay.Restart(); }},
    {"lengthen_intro", // by so many seconds
     [](GamePanel& panel, Args args) { panel.mPlay.LengthenIntro(1000 * args.Float(0)); }},
    {"is_game_over", [](GamePanel& panel) { return panel.mPlay.IsGameOver(); }},
    {"check_instruments", &GamePanel::CheckInstruments},
    {"lacks_controller", &GamePanel::LacksController},
    {"stand_in", &GamePanel::StandIn},
    {"user_from_slot", &GamePanel::UserFromSlot},
    {"game_ended", &GamePanel::OnGameEnded},
};
const Properties<GamePanel> GamePanel::kProperties = {};

GamePanel::GamePanel() {
    if (!TheGamePanel) TheGamePanel = this;
    if (MsgSource* session = TheSession->GetSource()) session->AddSink(this, "game_ended");
}

GamePanel::~GamePanel() {
    GamePanel::Unload();
    if (TheGamePanel == this) TheGamePanel = nullptr;
}

Yrn::Object* GamePanel::UserFromSlot(int slot) const { return TheRovuUserMgr->GetUserFromSlot(slot); }

bool GamePanel::Play::HasFocus() const {
    const UIPanel* const focus = TheUI ? TheUI->FocusPanel() : nullptr;
    return !focus || focus == &mPanel || TheGameMode->GetSymbol("main_panel") == focus->Name();
}

// ---- Loading

static constexpr int kMountTries = 30;

void GamePanel::Load() {
    UIPanel::Load();
    for (RovuUser* user : TheRovuUserMgr->GetRovuUsers(RovuUserMgr::kOnlyParticipating))
        if (!user->GetTrack()) user->SetTrack(&mNoTracks[user->GetSlot()]);
    mMountTriesLeft = kMountTries;
    LoadSongOnceMounted();
}

// Mounting a download takes a frame. One that is gone or damaged never comes, and its song fails to load.
void GamePanel::LoadSongOnceMounted() {
    const Symbol song = TheSetlist->Song();
    const char* const pack = TheSongMgr->ContentName(song);
    const bool onDisc = !pack && TheSongMgr->HasSong(song);
    if (!onDisc && TheContentMgr->RefreshInProgress()) return;
    if (pack && !TheContentMgr->MountContent(pack) && --mMountTriesLeft > 0) return;
    mMountTriesLeft = 0;
    mPlay.StartLoadSong();
}

// A song that cannot be played has loaded, too; the screen then says so.
bool GamePanel::IsLoaded() {
    if (mMountTriesLeft > 0) LoadSongOnceMounted();
    if (Game* const game = mPlay.GetGame()) game->PollLoading();
    return (mPlay.IsSongReady() || mPlay.HasSongFailed()) && UIPanel::IsLoaded();
}

void GamePanel::Unload() {
    mMountTriesLeft = 0;
    mPlay.UnloadSong();
    UIPanel::SetPaused(false);
    if (TheRovuUserMgr) {
        for (RovuUser* user : TheRovuUserMgr->GetRovuUsers())
            for (const TrackDisplay& track : mNoTracks)
                if (user->GetTrack() == &track) user->SetTrack(nullptr);
    }
    UIPanel::Unload();
}

// ---- Playing

void GamePanel::Enter() {
    mNumMics = TheSynth->NumConnectedMics();
    for (const LocalRovuUser* user : TheRovuUserMgr->GetLocalParticipants()) {
        mHandsFree[user->GetSlot()] = user->GetTrackType() == kTrackVocals && !user->IsJoypadConnected();
        if (user->IsJoypadConnected()) mSources[user->GetSlot()] = PadsSource(user->GetPadNum());
    }
    HeldButtonPanel::Enter();
    if (mPlay.HasSongFailed())
        Offer(Message("song_unplayable"));
    else
        mPlay.StartGame();
}

void GamePanel::Poll() {
    mPlay.Poll();
    HeldButtonPanel::Poll();
}

bool GamePanel::LacksController(LocalRovuUser* user) const {
    return user && user->IsParticipating() && !user->TakeUpInstrument() && !mHandsFree[user->GetSlot()];
}

// Whoever plays on with something else has the own controller back once it is plugged in, on whichever pad.
void GamePanel::GiveBack(LocalRovuUser* spare) const {
    if (!spare || spare->IsParticipating()) return;
    const PadSource source = PadsSource(spare->GetPadNum());
    for (LocalRovuUser* user : TheRovuUserMgr->GetLocalParticipants()) {
        const bool isOwn = mSources[user->GetSlot()] == source;
        const bool fits =
            source != PadSource::Instrument || spare->ConnectedControllerType() == user->GetControllerType();
        if (isOwn && fits && user->IsJoypadConnected() && PadsSource(user->GetPadNum()) != source)
            return JoypadSwapUsers(user, spare);
    }
}

LocalRovuUser* GamePanel::CheckInstruments() {
    for (int pad = 0; pad < kNumPads; ++pad) {
        const bool isThere = JoypadIsConnectedPadNum(pad);
        if (!std::exchange(mPadsThere[pad], isThere) && isThere)
            GiveBack(TheRovuUserMgr->GetLocalRovuUser(TheUserMgr->GetLocalUserFromPadNum(pad)));
    }
    int mics = 0; // that singers have so far
    for (LocalRovuUser* user : TheRovuUserMgr->GetLocalParticipants()) {
        if (user->IsAutoplay()) continue;
        if (LacksController(user)) return user;
        const bool sings = user->GetTrackType() == kTrackVocals;
        if (sings && ++mics <= mNumMics && mics > TheSynth->NumConnectedMics()) return user;
    }
    return nullptr;
}

bool GamePanel::StandIn(LocalRovuUser* spare) {
    LocalRovuUser* const player = CheckInstruments();
    if (!spare || spare->IsParticipating() || !LacksController(player)) return false;
    JoypadSwapUsers(player, spare);
    return true;
}

// The session ends the game at every machine, this one included.
DataNode GamePanel::OnGameEnded(Args args) {
    if (mPlay.GetGame()) mPlay.OnGameEnded(args.Int(0));
    return DataNode(1);
}

void GamePanel::SetPaused(bool paused) {
    UIPanel::SetPaused(paused);
    mPlay.SetPaused(paused);
}
