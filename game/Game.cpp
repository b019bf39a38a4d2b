#include "game/Game.h"

#include "beatmatch/BeatMaster.h"
#include "beatmatch/DrumTrackWatcherImpl.h"
#include "beatmatch/MasterAudio.h"
#include "beatmatch/MidiParserMgr.h"
#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/StreamChecksum.h"
#include "core/TempoMap.h"
#include "game/GameConfig.h"
#include "game/GameHost.h"
#include "game/GameMode.h"
#include "game/GuitarFx.h"
#include "game/PersistentGameData.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "game/SongDB.h"
#include "game/SongFilm.h"
#include "game/SongMgr.h"
#include "synth/MicClientMapper.h"
#include "synth/Synth.h"

#include <algorithm>
#include <cmath>

Game* TheGame = nullptr;

const Messages<Game> Game::kMessages = {
    {"is_ready", &Game::IsReady},
    {"is_paused", &Game::IsPaused},
    {"set_paused", &Game::SetPaused},
    {"jump", &Game::Jump},
    {"song_ms", &Game::GetSongMs},
    // Where the first player is, who may see and hear the song later than it is played
    {"judged_ms",
     [](Game& game) {
         const Player* const player = game.GetActivePlayer(0);
         return game.GetSongMs() + game.GetSongToTaskMgrMs() + (player ? player->GetSyncOffset() : 0);
     }},
    {"music_speed", &Game::GetMusicSpeed},
    {"set_music_speed", &Game::SetMusicSpeed},
    {"num_bands", &Game::NumBands},
    {"rovu", &Game::GetRovu},
    {"main_performer", &Game::GetMainPerformer},
    {"num_active_players", &Game::NumActivePlayers},
    {"active_player", &Game::GetActivePlayer},
    {"contest_score", &Game::GetContestScore},
    {"set_kick_autoplay", [](Game&, Args args) { gKickAutoplay = args.Bool(0); }},
};
const Properties<Game> Game::kProperties;

Game::Game() : mSong(TheSetlist->Song()), mSongData(std::make_unique<SongData>()) {
    TheGame = this;
    SetName("current_game", ObjectDir::sMainDir);
    if (const DataArray* contest = SystemConfig("scoring", "head_to_head")) {
        contest->FindData("max_delta", mMaxDelta);
        contest->FindData("tie_window", mTieWindow);
    }
    mSongDB = std::make_unique<SongDB>(*mSongData);
    mMaster = std::make_unique<BeatMaster>(mSongData.get(), TheRovuUserMgr->GetNumParticipants());
    mMaster->RegisterSink(*this);
    TheGameConfig->ConfigureTracks(mSong);
    // Where nobody sings, the next duel's singers share out the microphones as the mode says.
    const int singers = TheRovuUserMgr->CountLocalSingers();
    if (TheSynth && singers > 0) {
        MicClientMapper& microphones = *TheSynth->GetMicClientMapper();
        microphones.SetNumberOfPlayers(singers);
        microphones.RememberPreferredMicsForPlayers(); // those that were plugged in since the lobby, too
    }
    CreateBands();
}

// The players are listeners of the conductor's parsers, and it reads the song's data to the end.
Game::~Game() {
    mBands.clear();
    mMaster.reset();
    TheGame = nullptr;
    TheProfiles->OnGameChanged();
}

// One band of everybody, or one a user when the mode has them play against each other.
void Game::CreateBands() {
    if (TheGameMode->Has("is_rovu_arrangement"))
        mBands.push_back(std::make_unique<Ruza>(false, 0, nullptr, mMaster.get()));
    else
        for (RovuUser* user : TheRovuUserMgr->GetParticipatingRovuUsers())
            mBands.push_back(std::make_unique<Ruza>(true, NumBands(), user, mMaster.get()));
    for (const auto& band : mBands)
        for (Player* player : band->GetActivePlayers()) mPlayers.push_back(player);
}

// ---- Loading

void Game::Load(bool wait) {
    DataArray* song = TheSongMgr->SongAudioData(mSong);
    if (!song) return Refuse("it is not in the catalogue");
    if (!TheSongMgr->CheckVersion(mSong)) return Refuse("it needs a newer program");
    const bool contest = TheGameMode->InMode("h2h");
    mSongData->SetSeparateParts(TheGameMode->Has("separate_parts"));
    GetAudio()->SetHeadToHead(contest);
    GetAudio()->SetPracticeMode(TheGameMode->Has("is_practice"));
    // The program knows the charts of its own disc.
    const bool known = HasFileChecksumData() && !TheSongMgr->ContentName(mSong);
    mMaster->Load(song, kNumDifficulties, &TheGameConfig->GetTrackConfig(), wait,
                  known ? kSongDataValidate : kSongDataNoValidation, nullptr);
    if (wait) PollLoading();
}

bool Game::Failed() const { return mState == kRefused; }

// At another machine, somebody may still change parts while the song loads here.
static bool HaveNotes(const std::vector<Player*>& players) {
    return std::ranges::all_of(players, [](const Player* player) {
        return player->GetTrackType() == kTrackVocals ||
               TheGameConfig->GetTrackNum(player->GetUserGuid()) >= 0;
    });
}

void Game::PollLoading() {
    if (mState == kLoading && mMaster->IsLoaded()) {
        if (mMaster->Failed()) return Refuse("its chart or its entry is broken");
        if (!HaveNotes(mPlayers)) return Refuse("somebody has no part in it");
        PostLoad();
    }
    if (mState == kLoaded && GetAudio()->Fail()) Refuse("its sound is broken");
}

void Game::Refuse(const char* why) {
    mState = kRefused;
    TheDebug.Tell(MakeString("The song \"%s\" cannot be played: %s", mSong, why));
}

// Players exist before the chart does, so only now they learn which track is theirs.
void Game::PostLoad() {
    mState = kLoaded;
    mSongDB->PostLoad(GetMidiParserMgr()->GetEventsList());
    if (Stream* const stream = GetAudio()->GetStream())
        for (int i = 0; i < stream->GetNumChanParams(); ++i) stream->SetFXSend(i, SongOutput());
    for (Player* player : mPlayers) {
        player->SetTrack(TheGameConfig->GetTrackNum(player->GetUserGuid()));
        player->PostLoad();
        if (player->NeedsToCorrectBasePoints())
            mSongDB->SetBasePoints(
                player->GetUserGuid(),
                {player->GetBaseMaxPoints(), player->GetBaseMaxStreakPoints(), player->GetBaseBonusPoints()});
    }
    SetCodaEnds();
    if (!TheGameMode->Has("is_rovu_arrangement") && !mPlayers.empty())
        mMaster->SetWatchedTrack(mPlayers[0]->GetTrackNum());
    GetAudio()->SetStereo(true);
    TheProfiles->OnGameChanged();
}

// The instruments know how long the free part of the coda is, and tell the singers.
void Game::SetCodaEnds() {
    float endMs = 0;
    for (const Player* player : mPlayers) {
        Extent coda;
        if (player->GetCodaFreestyleExtents(coda))
            endMs = std::max(endMs, TickToMs(static_cast<float>(coda.end)));
    }
    for (Player* player : mPlayers)
        if (player->NeedsToSetCodaEnd()) player->SetCodaEndMs(endMs);
}

bool Game::IsReady() const {
    return mState >= kLoaded && (GetAudio()->Fail() || GetAudio()->IsReady()) &&
           std::all_of(mPlayers.begin(), mPlayers.end(),
                       [](const Player* player) { return player->IsReady(); });
}

// ---- Playing

void Game::Start(float ms) {
    mState = kIntro;
    mSongMs = ms;
    mFrame.Restart();
    if (TheGameMode->Has("has_song_sections")) KeepToPracticeBounds();
    if (ms > 0) Jump(ms, true);
    for (Player* player : mPlayers) player->StartIntro();
}

// Gems outside the sections are nobody's to play.
void Game::KeepToPracticeBounds() {
    const ExtentMs practised = TheGameConfig->GetPracticeBounds();
    for (const Player* player : mPlayers)
        mSongDB->EnableGems(player->GetTrackNum(), practised.start, practised.end);
}

void Game::Poll() {
    if (IsWaiting() || mPaused) return;
    const float elapsedMs = mFrame.SplitMs() * mMusicSpeed;
    mFrame.Restart();
    if (mState == kIntro) PollIntro(elapsedMs);
    if (mState == kIntro) return GetMidiParserMgr()->Poll();
    PollClock(elapsedMs);
    PollAt(mSongMs);
}

// The sound needs a moment to begin, so the intro ends just before 0.
void Game::PollIntro(float elapsedMs) {
    constexpr float kStartMs = -25;
    if (mSongMs < 0) mSongMs = std::min(mSongMs + elapsedMs, 0.0f);
    if (mSongMs < kStartMs) return;
    mSongMs = std::max(mSongMs, 0.0f);
    mState = kPlaying;
    mWaitingForAudio = true;
    for (Player* player : mPlayers) player->Start();
}

// While there is sound it leads, as the first player hears it. The clock waits for a sound that is still
// being fetched, and runs by itself after its end.
void Game::PollClock(float elapsedMs) {
    MasterAudio& audio = *GetAudio();
    const bool silent = !audio.GetStream() || audio.Fail();
    if (mWaitingForAudio) {
        mWaitingForAudio = !silent && !audio.IsReady();
        if (!mWaitingForAudio) audio.Play();
    } else if (silent || audio.IsFinished()) {
        mSongMs += elapsedMs;
    } else {
        mSongMs = mPlayers.empty() ? audio.GetTime() : mPlayers[0]->GetSongMs();
    }
}

// Players answer to what they see, whose clock calibration has moved against the sound's.
void Game::PollAt(float ms) {
    mSongMs = ms;
    const float shownMs = ms + GetSongToTaskMgrMs();
    mMaster->Poll(shownMs);
    CheckCoda();
    for (const auto& band : mBands) band->Poll(shownMs, mMaster->GetSongPos());
}

void Game::UpdateSongPos(const SongPos& position) { TheTaskMgr.SetSongPos(position); }

void Game::CheckCoda() {
    if (!mSongDB->IsInCoda(WholeTick(mMaster->GetSongPos().mTotalTick))) return;
    for (Player* player : mPlayers)
        if (!player->InCoda()) player->EnterCoda();
}

void Game::Restart(float ms) {
    mState = kIntro; // in which nothing is heard, paused or not
    SetPaused(false);
    ClearState();
    mMaster->Reset();
    for (const auto& band : mBands) band->Restart();
    mBonusPoints.clear();
    TheSongFilm->Reset();
    Start(ms);
}

// The sound stops to fetch what comes now.
void Game::Jump(float ms, bool matcherToo) {
    if (IsWaiting()) return;
    constexpr float kAnHour = 3600'000; // a word that somebody types in place of a number reads as anything
    mSongMs = ms > 0 ? std::min(ms, kAnHour) : 0;
    mWaitingForAudio = true;
    mMaster->Jump(mSongMs);
    for (const auto& band : mBands) band->Jump(mSongMs, matcherToo);
    ThePlayScreen->OnJump();
    TheSongFilm->Seek(mSongMs);
}

void Game::SetPaused(bool paused) {
    if (paused == mPaused) return;
    mPaused = paused;
    mFrame.Restart();
    if (mState == kPlaying && !mWaitingForAudio) GetAudio()->SetPaused(paused);
    for (Player* player : mPlayers) player->SetPaused(paused);
}

void Game::SetMusicSpeed(float speed) {
    constexpr float kSlowest = 0.1f, kFastest = 4;
    speed = speed > kSlowest ? std::min(speed, kFastest) : kSlowest;
    mMusicSpeed = speed;
    for (Player* player : mPlayers) player->SetMusicSpeed(speed);
}

// ---- Time

// Practising slowly, the players have other delays; and less of the song goes by in each.
float Game::GetSongToTaskMgrMs() const {
    static constexpr struct {
        float mAbove;
        int mContext;
    } kContexts[] = {{0.95f, 0}, {0.85f, 3}, {0.75f, 4}, {0.65f, 5}, {0, 0}};
    const auto* context = kContexts;
    while (TheGameMode->Has("is_practice") && context->mAbove > 0 && mMusicSpeed <= context->mAbove)
        ++context;
    return TheProfiles->GetSongToTaskMgrMs(context->mContext) * mMusicSpeed;
}

ExtentMs Game::AdjustForVocalPhrases(const ExtentMs& extent) const {
    const VocalNoteList* lead = mSongDB->GetVocalNoteList(0);
    if (!lead || lead->Phrases().empty()) return extent;
    const auto nearest = [&phrases = lead->Phrases()](float ms) {
        float best = phrases[0].mMs;
        for (const VocalPhrase& phrase : phrases)
            for (float end : {phrase.mMs, phrase.mMs + phrase.mDurationMs})
                if (std::abs(end - ms) < std::abs(best - ms)) best = end;
        return best;
    };
    return {nearest(extent.start), nearest(extent.end)};
}

// ---- Bands and players

RovuPerformer* Game::GetMainPerformer() const {
    return mBands.empty() ? nullptr : mBands[0]->MainPerformer();
}

Player* Game::GetPlayerFromTrack(int track) const {
    const auto player = std::find_if(mPlayers.begin(), mPlayers.end(),
                                     [track](const Player* p) { return p->GetTrackNum() == track; });
    return player == mPlayers.end() ? nullptr : *player;
}

int Game::GetCrowdExcitement() const {
    const RovuPerformer* performer = GetMainPerformer();
    return performer ? performer->GetCrowd().GetExcitement() : kExcitementOkay;
}

// ---- Results

void Game::EndCoda() {
    for (const auto& band : mBands) band->EndCoda(mMaster->GetSongPos());
}

bool Game::SettleResults() {
    bool settled = true;
    for (const auto& band : mBands) settled &= band->SettleResults(mMaster->GetSongPos());
    return settled;
}

int Game::GetContestScore(int band) const {
    if (!GetRovu(band)) return 0;
    int score = mBands[band]->MainPerformer()->GetScore();
    for (const auto& [place, points] : mBonusPoints)
        if (place.first == band) score += points;
    return score;
}

GameResult Game::GetResult(bool won) const {
    if (NumBands() > 1) {
        const int lead = GetContestScore(0) - GetContestScore(1);
        if (std::abs(lead) <= mTieWindow) return kGameTied;
        return lead > 0 ? kGameFirstRovuWon : kGameSecondRovuWon;
    }
    if (!won) return kGameLost;
    return TheSetlist->SongEndsWithEndgameSequence() ? kGameFinaleWon : kGameWon;
}

// Contests that show only the difference keep bonuses by their place in the song: each counts once, whichever
// machine tells of it.
void Game::AddBonusPoints(RovuUser* user, int points, int index) {
    Player* player = user->GetPlayer();
    if (!player) return;
    if (!TheGameMode->Has("max_delta"))
        return player->AddPoints(static_cast<float>(points), false, false, false);
    const auto band = std::find_if(mBands.begin(), mBands.end(),
                                   [player](const auto& own) { return own->HasPlayer(player); });
    mBonusPoints[{static_cast<int>(band - mBands.begin()), index}] = points;
}

void Game::SavePersistentGameData(PersistentGameData& data) const {
    data = PersistentGameData();
    data.mAccumulatedScore = GetMainPerformer()->GetAccumulatedScore();
    data.mTotalStars = GetMainPerformer()->GetTotalStars();
    data.mLongestStreak = mBands[0]->GetLongestStreak();
    const size_t count = std::min(mPlayers.size(), data.mPlayers.size());
    for (size_t i = 0; i < count; ++i) mPlayers[i]->SavePersistentData(data.mPlayers[i]);
}

void Game::LoadPersistentGameData(const PersistentGameData& data) {
    mBands[0]->SetAccumulatedScore(data.mAccumulatedScore);
    mBands[0]->SetTotalStars(data.mTotalStars);
    mBands[0]->SetLongestStreak(data.mLongestStreak);
    for (const PersistentPlayerData& state : data.mPlayers) {
        Player* player = state.mUser ? state.mUser->GetPlayer() : nullptr;
        if (!player) continue;
        player->LoadPersistentData(state);
        if (!player->GetCrowd().IsBelowLoseLevel()) continue;
        player->SetFailedAtStart(true);
        player->SetEnabledState(kPlayerFailed, nullptr);
    }
}

void Game::ClearState() {
    for (Player* player : mPlayers) player->SetFailedAtStart(false);
}

// ---- Sound

MasterAudio* Game::GetAudio() const { return mMaster->GetAudio(); }
MidiParserMgr* Game::GetMidiParserMgr() const { return mMaster->GetMidiParserMgr(); }

void Game::SetBackgroundVolume(float db) { GetAudio()->SetBackgroundVolume(db); }
void Game::SetForegroundVolume(float db) { GetAudio()->SetForegroundVolume(db); }
void Game::SetVocalCueVolume(float db) { GetAudio()->SetVocalCueFader(db); }
void Game::AddMusicFader(Fader* fader) {
    if (Stream* stream = GetAudio()->GetStream()) stream->Faders().Add(fader);
}
