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

static void Quit(int status) { TheDebug.Exit(status, true); }

QuickPlay::QuickPlay()
    : mSong(OptionStr("song", "")), mParts(OptionStr("part", "guitar")),
      mDifficulty(OptionStr("difficulty", "medium")), mAutoplay(OptionBool("autoplay", false)) {
    TheSetlist.Provide(this);
    TheContentMgr->RegisterCallback(this);
}

QuickPlay::~QuickPlay() {
    mScreen.UnloadSong();
    for (RovuUser* user : TheRovuUserMgr->GetRovuUsers()) user->SetTrack(nullptr);
    TheContentMgr->UnregisterCallback(this);
    TheSetlist.Provide(nullptr);
}

void QuickPlay::Poll() {
    if (!mScreen.GetGame()) {
        // Which songs there are is known once the downloads have been looked through.
        if (TheContentMgr->RefreshDone() && ChooseSong() && HandOutInstruments() && MountSong())
            mScreen.StartLoadSong();
        return;
    }
    mScreen.Poll();
    const Game& game = *mScreen.GetGame();
    if (mScreen.HasSongFailed()) {
        std::printf("%s cannot be played\n", TheSongMgr->SongName(mSong));
        Quit(EXIT_FAILURE);
    } else if (game.IsWaiting() && game.IsReady()) {
        std::printf("%s\n", TheSongMgr->SongName(mSong));
        mScreen.StartGame();
    } else if (mScreen.GetState() == PlayScreen::kGameOver) {
        PrintResults();
        Quit(EXIT_SUCCESS);
    }
}

// ---- Before the song

bool QuickPlay::ChooseSong() {
    if (mChosen) return true;
    const std::vector<Symbol>& songs = TheSongMgr->GetSongs();
    if (mSong.Null() && !songs.empty()) mSong = songs[0];
    mChosen = TheSongMgr->HasSong(mSong) && SetUpBand(mParts, mDifficulty, mAutoplay);
    if (mChosen) return true;
    PrintHelp();
    Quit(EXIT_FAILURE);
    return false;
}

// The first part is for the first pad, and so on.
bool QuickPlay::SetUpBand(const char* parts, Symbol difficulty, bool autoplay) {
    if (SymToDifficulty(difficulty) == kNumDifficulties) return false;
    std::istringstream list(parts);
    int slot = 0;
    for (std::string part; std::getline(list, part, ','); ++slot) {
        const TrackType track = SymToTrackType(part.c_str());
        if (slot == RovuUserMgr::kNumSlots || track == kTrackNone) return false;
        RovuUser* const user = TheRovuUserMgr->GetRovuUsers()[slot];
        user->SetSlot(slot);
        user->SetTrack(&mTracks[slot]);
        user->SetTrackType(track);
        user->SetControllerType(TrackTypeToControllerType(track));
        user->SetDifficulty(difficulty);
        user->SetAutoplay(autoplay);
    }
    return slot > 0 && !TheSongMgr->IsSongUnplayable(mSong, kEveryPartNeeded, *TheRovuUserMgr);
}

// Whoever holds a controller gets the instrument of the part.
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

bool QuickPlay::MountSong() const {
    const char* const pack = TheSongMgr->ContentName(mSong);
    return !pack || TheContentMgr->MountContent(pack);
}

void QuickPlay::ContentFailed(const char* pack) {
    if (TheContentMgr->RefreshInProgress()) return;
    std::printf("The download %s is damaged\n", pack);
    Quit(EXIT_FAILURE);
}

void QuickPlay::PrintHelp() const {
    std::printf("-song NAME -part PART[,PART...] -difficulty easy|medium|hard|expert [-autoplay]\n");
    for (Symbol song : TheSongMgr->GetSongs())
        std::printf("  %-12s %s\n", song.Str(), TheSongMgr->SongName(song));
}

// ---- After it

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
