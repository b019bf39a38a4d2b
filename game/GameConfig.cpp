#include "game/GameConfig.h"

#include "beatmatch/TimeConversion.h"
#include "game/GameHost.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/SongDB.h"
#include "system/Joypad.h"

GameConfig* TheGameConfig = nullptr;

const Messages<GameConfig> GameConfig::kMessages = {
    {"set_practice_sections", &GameConfig::SetPracticeSections},
    {"get_average_difficulty", &GameConfig::GetAverageDifficulty},
};
const Properties<GameConfig> GameConfig::kProperties;

GameConfig::GameConfig() { TheGameConfig = this; }
GameConfig::~GameConfig() { TheGameConfig = nullptr; }

void GameConfig::ConfigureTracks() {
    mTrackConfig.Reset();
    std::vector<RovuUser*> users;
    TheRovuUserMgr->GetParticipatingRovuUsers(users);
    for (RovuUser* user : users)
        mTrackConfig.AddConfig(user->GetUserGuid(), -1, user->GetTrackSym(), user->GetDifficulty(),
                               user->GetSlot(), !user->IsLocal());
}

// A controller that is not there now counts as the one the user had.
Symbol GameConfig::GetController(RovuUser* user) const {
    const int pad = user->GetPad();
    return JoypadIsConnectedPadNum(pad) ? JoypadControllerTypePadNum(pad) : user->GetControllerSym();
}

int GameConfig::GetAverageDifficulty() const {
    std::vector<RovuUser*> users;
    TheRovuUserMgr->GetParticipatingRovuUsers(users);
    int sum = 0;
    for (const RovuUser* user : users) sum += user->GetDifficulty();
    return users.empty() ? 0 : sum / static_cast<int>(users.size());
}

bool GameConfig::IsMultiplayerVs() const {
    return TheRovuUserMgr->IsMultiplayerGame() && TheGameMode->InMode("h2h");
}

bool GameConfig::CanEndGame() const {
    if (!TheSession->IsInGame()) return false;
    RovuUser* leader = TheSession->GetLeaderUser();
    return !leader || (TheSession->HasUser(leader) && leader->IsLocal());
}

void GameConfig::SetPracticeSections(int first, int last) {
    mFirstSection = first;
    mLastSection = last;
}

void GameConfig::GetPracticeSections(int& first, int& last) const {
    first = mFirstSection;
    last = mLastSection;
}

void GameConfig::GetSectionBoundsTick(int section, int& start, int& end) const {
    TheSongDB->GetSectionBounds(section, start, end);
}

void GameConfig::GetSectionBounds(int section, float& startMs, float& endMs) const {
    int start, end;
    GetSectionBoundsTick(section, start, end);
    startMs = TickToMs(static_cast<float>(start));
    endMs = TickToMs(static_cast<float>(end));
}
