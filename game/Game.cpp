#include "game/Game.h"

#include "beatmatch/BeatMaster.h"
#include "beatmatch/TimeConversion.h"
#include "core/TempoMap.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "game/SongDB.h"

#include <algorithm>
#include <cmath>

Game* TheGame = nullptr;

const Messages<Game> Game::kMessages = {
    {"num_bands", &Game::NumBands},
    {"rovu",
     [](Game& game, Args args) -> Yrn::Object* {
         const int i = args.Int(0);
         return i >= 0 && i < game.NumBands() ? game.GetRovu(i) : nullptr;
     }},
    {"set_paused", &Game::SetPaused},
};
const Properties<Game> Game::kProperties;

Game::Game(BeatMaster* master) : mMaster(master) { TheGame = this; }

Game::~Game() {
    mBands.clear();
    TheGame = nullptr;
}

void Game::CreateBands() {
    std::vector<RovuUser*> users;
    TheRovuUserMgr->GetParticipatingRovuUsers(users);
    if (TheGameMode->Has("is_rovu_arrangement"))
        mBands.push_back(std::make_unique<Ruza>(false, 0, nullptr, mMaster));
    else
        for (size_t i = 0; i < users.size(); ++i)
            mBands.push_back(std::make_unique<Ruza>(true, static_cast<int>(i), users[i], mMaster));
    for (const auto& band : mBands)
        for (Player* player : band->GetActivePlayers()) mPlayers.push_back(player);
}

// Singers reckon what their part is worth themselves, and the instruments tell them when the coda ends.
void Game::PostLoad() {
    float codaEndMs = 0;
    for (Player* player : mPlayers) {
        player->SetTrack(TheGameConfig->GetTrackNum(player->GetUserGuid()));
        player->PostLoad();
        Extent coda;
        if (player->GetCodaFreestyleExtents(coda))
            codaEndMs = std::max(codaEndMs, TickToMs(static_cast<float>(coda.end)));
        if (player->NeedsToCorrectBasePoints())
            TheSongDB->SetBasePoints(
                player->GetUserGuid(),
                {player->GetBaseMaxPoints(), player->GetBaseMaxStreakPoints(), player->GetBaseBonusPoints()});
    }
    for (Player* player : mPlayers)
        if (player->NeedsToSetCodaEnd()) player->SetCodaEndMs(codaEndMs);
}

void Game::Start() {
    for (Player* player : mPlayers) player->Start();
}

void Game::Poll(float ms) {
    mSongMs = ms;
    mMaster->Poll(ms);
    if (TheSongDB->IsInCoda(WholeTick(mMaster->GetSongPos().mTotalTick)))
        for (Player* player : mPlayers)
            if (!player->InCoda()) player->EnterCoda();
    for (const auto& band : mBands) band->Poll(ms, mMaster->GetSongPos());
}

void Game::Restart() {
    mSongMs = 0;
    mMaster->Reset();
    for (const auto& band : mBands) band->Restart();
}

void Game::AdjustForVocalPhrases(float& startMs, float& endMs) const {
    const VocalNoteList* lead = TheSongDB->GetVocalNoteList(0);
    if (!lead || lead->Phrases().empty()) return;
    const auto nearest = [&phrases = lead->Phrases()](float ms) {
        float best = phrases[0].mMs;
        for (const VocalPhrase& phrase : phrases)
            for (float end : {phrase.mMs, phrase.mMs + phrase.mDurationMs})
                if (std::abs(end - ms) < std::abs(best - ms)) best = end;
        return best;
    };
    startMs = nearest(startMs);
    endMs = nearest(endMs);
}

void Game::SetPaused(bool paused) {
    mPaused = paused;
    for (Player* player : mPlayers) player->SetPaused(paused);
}

Player* Game::GetPlayerFromTrack(int track) const {
    const auto player = std::find_if(mPlayers.begin(), mPlayers.end(),
                                     [track](const Player* p) { return p->GetTrackNum() == track; });
    return player == mPlayers.end() ? nullptr : *player;
}

void Game::AddBonusPoints(RovuUser* user, int points, int) {
    if (Player* player = user->GetPlayer())
        player->AddPoints(static_cast<float>(points), false, false, false);
}
