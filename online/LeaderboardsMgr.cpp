#include "online/LeaderboardsMgr.h"

#include "core/Dir.h"

LeaderboardsMgr& TheLeaderboards = *new LeaderboardsMgr;

const Messages<LeaderboardsMgr> LeaderboardsMgr::kMessages = {
    {"get_score_type", &LeaderboardsMgr::GetScoreType},
    {"set_highlight_sym", &LeaderboardsMgr::SetHighlight},
};
const Properties<LeaderboardsMgr> LeaderboardsMgr::kProperties;

void LeaderboardsMgr::Init() { SetName("leaderboards", ObjectDir::sMainDir); }
