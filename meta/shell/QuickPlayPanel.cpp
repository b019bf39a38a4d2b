#include "meta/shell/QuickPlayPanel.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/Debug.h"
#include "core/Msg.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "net/SessionMgr.h"
#include "platform/Terminal.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <set>
#include <sstream>

const Messages<QuickPlayPanel> QuickPlayPanel::kMessages = {
    {"is_wanted", [](QuickPlayPanel& panel) { return panel.mWanted; }},
    {"quit_unplayable", &QuickPlayPanel::QuitUnplayable},
    {"quit_early", &QuickPlayPanel::QuitEarly},
    {"quit_with_results", &QuickPlayPanel::QuitWithResults},
};
const Properties<QuickPlayPanel> QuickPlayPanel::kProperties = {};

QuickPlayPanel::QuickPlayPanel() : mWanted(Contains(TheSystemArgs, std::string_view("-song"))) {
    if (!mWanted) return;
    mSong = OptionStr("song", "");
    mParts = OptionStr("part", mParts);
    mDifficulty = OptionStr("difficulty", mDifficulty.Str());
    mAutoplay = OptionBool("autoplay", false);
}

// ---- Before the song

// Whoever holds a controller gets the instrument of the part. A real instrument stays what it is.
static bool HandOutInstruments() {
    const std::vector<LocalRovuUser*> users =
        TheRovuUserMgr->GetLocalRovuUsers(RovuUserMgr::kOnlyParticipating | RovuUserMgr::kOnlyWithController);
    const auto isChanging = [](LocalRovuUser* user) {
        return !user->TakeUpInstrument() && user->CanBeAnyInstrument();
    };
    return std::ranges::count_if(users, isChanging) == 0;
}

// Which songs there are is known once the downloads have been looked through.
void QuickPlayPanel::Poll() {
    UIPanel::Poll();
    if (!TheContentMgr->RefreshDone() || TheSessionMgr->IsAddingUser()) return;
    if (TheRovuUserMgr->GetNumParticipants() == 0) {
        if (mSong.Null() && !TheSongMgr->GetSongs().empty()) mSong = TheSongMgr->GetSongs().front();
        if (!TheSongMgr->HasSong(mSong) || !SeatBand()) return QuitWithHelp();
        const std::vector<LocalRovuUser*> band = TheRovuUserMgr->GetLocalParticipants();
        return TheSessionMgr->StartBand(band);
    }
    if (HandOutInstruments()) HandleType(Message("band_ready", DataNode(mSong)));
}

// The first part is for the first pad, and so on. A band has each part once.
bool QuickPlayPanel::SeatBand() const {
    if (SymToDifficulty(mDifficulty) == kNumDifficulties) return false;
    std::istringstream list(mParts);
    std::set<TrackType> taken;
    int slot = 0;
    for (std::string part; std::getline(list, part, ','); ++slot) {
        const TrackType track = SymToTrackType(part.c_str());
        if (track == kTrackNone || !taken.insert(track).second || slot == RovuUserMgr::kNumSlots)
            return false;
        RovuUser* const user = TheRovuUserMgr->GetRovuUsers()[slot];
        user->SetSlot(slot);
        user->SetTrackType(track);
        user->SetControllerType(TrackTypeToControllerType(track));
        user->SetDifficulty(mDifficulty);
        user->SetAutoplay(mAutoplay);
        if (!mAutoplay && track != kTrackVocals) PadsShareKeyboard(slot + 1);
    }
    return slot > 0 && !TheSongMgr->IsSongUnplayable(mSong, kEveryPartNeeded, *TheRovuUserMgr);
}

// ---- The end

void QuickPlayPanel::QuitWithHelp() const {
    std::printf(
        "-song NAME -part guitar|bass|drum|vocals[,...] -difficulty easy|medium|hard|expert [-autoplay]\n");
    for (Symbol song : TheSongMgr->GetSongs())
        std::printf("  %-12s %s\n", Printable(song.Str()).c_str(),
                    Printable(TheSongMgr->SongName(song)).c_str());
    TheDebug.Exit(EXIT_FAILURE, true);
}

// Only a song from the command line ends the program with it.

void QuickPlayPanel::QuitUnplayable() const {
    if (!mWanted) return;
    std::printf("%s cannot be played\n", Printable(TheSongMgr->SongName(mSong)).c_str());
    TheDebug.Exit(EXIT_FAILURE, true);
}

void QuickPlayPanel::QuitEarly() const {
    if (!mWanted || !TheGame) return;
    PrintResults("Left");
    TheDebug.Exit(EXIT_FAILURE, true);
}

void QuickPlayPanel::QuitWithResults() const {
    if (!mWanted || !TheGame) return;
    PrintResults(TheGame->GetMainPerformer()->IsLost() ? "Lost" : "Played");
    TheDebug.Exit(EXIT_SUCCESS, true);
}

void QuickPlayPanel::PrintResults(const char* ending) const {
    const RovuPerformer& band = *TheGame->GetMainPerformer();
    std::printf("%s\n%s after %d %%: %d points, %d stars\n", Printable(TheSongMgr->SongName(mSong)).c_str(),
                ending, band.GetPercentComplete(), band.GetScore(), band.GetNumStars());
    for (const Player* player : TheGame->GetActivePlayers())
        std::printf("  %-8s %-8s %7d points  %3.0f %% hit  longest streak %d\n",
                    player->GetUser()->GetTrackSym().Str(),
                    DifficultyToSym(player->GetUser()->GetDifficulty()).Str(), player->GetScore(),
                    100 * player->GetNotesHitFraction(), player->GetLongestStreak());
}
