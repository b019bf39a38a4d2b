#include "game/QuickPlay.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "game/Game.h"
#include "game/RovuPerformer.h"
#include "game/SongMgr.h"
#include "platform/PadSources.h"

#include <cstdio>
#include <cstdlib>
#include <sstream>

static void Quit(int status) { TheDebug.Exit(status, false); }

QuickPlay::QuickPlay() {
    TheSetlist.Provide(this);
    const std::vector<Symbol>& songs = TheSongMgr->GetSongs();
    mSong = OptionStr("song", songs.empty() ? "" : songs[0].Str());
    const char* const parts = OptionStr("part", "guitar");
    const Symbol difficulty = OptionStr("difficulty", "medium");
    if (TheSongMgr->HasSong(mSong) && SetUpBand(parts, difficulty, OptionBool("autoplay", false))) return;
    std::printf("-song NAME -part PART[,PART...] -difficulty easy|medium|hard|expert [-autoplay]\n");
    for (Symbol song : songs) std::printf("  %-12s %s\n", song.Str(), TheSongMgr->SongName(song));
    Quit(EXIT_FAILURE);
}

QuickPlay::~QuickPlay() {
    mScreen.UnloadSong();
    for (RovuUser* user : TheRovuUserMgr->GetRovuUsers()) user->SetTrack(nullptr);
    TheSetlist.Provide(nullptr);
}

// The first part is for the first pad, and so on.
bool QuickPlay::SetUpBand(const char* parts, Symbol difficulty, bool autoplay) {
    std::istringstream list(parts);
    int slot = 0;
    for (std::string part; std::getline(list, part, ','); ++slot) {
        const TrackType track = SymToTrackType(part.c_str());
        RovuUser* user = slot < RovuUserMgr::kNumSlots ? TheRovuUserMgr->GetRovuUsers()[slot] : nullptr;
        if (!user || track == kTrackNone || SymToDifficulty(difficulty) == kNumDifficulties) return false;
        user->SetSlot(slot);
        user->SetTrack(&mTracks[slot]);
        user->SetTrackType(track);
        user->SetControllerType(TrackTypeToControllerType(track));
        user->SetDifficulty(difficulty);
        user->SetAutoplay(autoplay);
    }
    return slot > 0 && !TheSongMgr->IsSongUnplayable(mSong, kEveryPartNeeded, *TheRovuUserMgr);
}

// Whoever holds a controller gets the instrument of the part. True once everybody has it.
bool QuickPlay::HandOutInstruments() {
    static constexpr PadKind kKinds[] = {PadKind::Drums, PadKind::Guitar, PadKind::Plain};
    std::vector<LocalRovuUser*> users;
    TheRovuUserMgr->GetLocalRovuUsers(&users,
                                      RovuUserMgr::kOnlyParticipating | RovuUserMgr::kOnlyWithController);
    bool ready = true;
    for (LocalRovuUser* user : users) {
        if (user->ConnectedControllerType() == user->GetControllerType()) continue;
        PadsSetKind(user->GetPadNum(), kKinds[user->GetControllerType()]);
        ready = false;
    }
    return ready;
}

void QuickPlay::Poll() {
    if (TheDebug.Exiting()) return;
    if (!mScreen.GetGame() && HandOutInstruments()) mScreen.StartLoadSong();
    const Game* game = mScreen.GetGame();
    if (!game) return;
    mScreen.Poll();
    if (mScreen.HasSongFailed()) {
        std::printf("%s cannot be played\n", TheSongMgr->SongName(mSong));
        Quit(EXIT_FAILURE);
    } else if (game->IsWaiting() && game->IsReady()) {
        std::printf("%s\n", TheSongMgr->SongName(mSong));
        mScreen.StartGame();
    } else if (mScreen.GetState() == PlayScreen::kGameOver) {
        PrintResults();
        Quit(EXIT_SUCCESS);
    }
}

void QuickPlay::PrintResults() const {
    const Game& game = *mScreen.GetGame();
    const RovuPerformer& band = *game.GetMainPerformer();
    std::printf("%s after %d %%: %d points, %d stars\n", band.IsLost() ? "Lost" : "Played",
                band.GetPercentComplete(), band.GetScore(), band.GetNumStars());
    for (const Player* player : game.GetActivePlayers())
        std::printf("  %-8s %-8s %7d points  %3.0f %% hit  longest streak %d\n",
                    player->GetUser()->GetTrackSym().Str(),
                    DifficultyToSym(player->GetUser()->GetDifficulty()).Str(), player->GetScore(),
                    100 * player->GetNotesHitFraction(), player->GetLongestStreak());
}
