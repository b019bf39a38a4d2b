#include "meta/songselect/SongSelectPanel.h"

#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/MiniLeaderboardDisplay.h"
#include "meta/songselect/SongSortMgr.h"
#include "online/Vessary.h"
#include "ui/PanelDir.h"
#include "ui/UIList.h"

const Messages<SongSelectPanel> SongSelectPanel::kMessages = {
    {"new_leaderboard_selection", &SongSelectPanel::NewLeaderboardSelection},
    {"toggle_leaderboard_scoretype", &SongSelectPanel::ToggleLeaderboardScoreType},
    {"get_prefer_harmony_leaderboard", [](SongSelectPanel&) { return TheSongSortMgr->mPreferHarmony; }},
    {"get_prefer_bass_leaderboard", [](SongSelectPanel&) { return TheSongSortMgr->mPreferBass; }},
};
const Properties<SongSelectPanel> SongSelectPanel::kProperties;

MiniLeaderboardDisplay* SongSelectPanel::FindLeaderboard() const {
    PanelDir* const scene = LoadedDir();
    return scene ? scene->TryFind<MiniLeaderboardDisplay>("mini_leaderboard.mld") : nullptr;
}

void SongSelectPanel::NewLeaderboardSelection() {
    MiniLeaderboardDisplay* const leaderboard = FindLeaderboard();
    if (!leaderboard) return;
    const bool shown = TheGameMode->Has("song_select_leaderboards") && !TheSongSortMgr->GetSetlistMode() &&
                       TheSongSortMgr->SelectionIs("song") && Vessary.State() == VessaryGateway::kLoggedIn;
    if (!shown) return leaderboard->HideLeaderboard();
    const auto& song = static_cast<const SongSortNode&>(*TheSongSortMgr->GetHighlightItem());
    leaderboard->UpdateLeaderboard(song.GetToken(), song.ScoreTypeToShow());
}

void SongSelectPanel::ToggleLeaderboardScoreType() {
    const bool alone = TheRovuUserMgr->GetNumParticipants() <= 1 || TheGameMode->InMode("h2h_score_duel");
    const std::vector<LocalRovuUser*> players = TheRovuUserMgr->GetLocalParticipants();
    if (!alone || players.empty() || !TheGameMode->Has("song_select_leaderboards")) return;
    switch (players[0]->ConnectedControllerType()) {
    case kControllerGuitar:
        TheSongSortMgr->mPreferBass = !TheSongSortMgr->mPreferBass;
        break;
    case kControllerMic:
        TheSongSortMgr->mPreferHarmony = !TheSongSortMgr->mPreferHarmony;
        break;
    default:
        return;
    }
    if (UIList* list = LoadedDir() ? LoadedDir()->TryFind<UIList>("song.lst") : nullptr) list->Refresh();
    NewLeaderboardSelection();
}
