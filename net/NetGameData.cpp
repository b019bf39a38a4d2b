#include "net/NetGameData.h"

#include "core/BinStream.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "net/Matchmaker.h"
#include "net/MenuHost.h"
#include "net/Net.h"
#include "net/NetSync.h"
#include "net/SessionMgr.h"

const Messages<RovuNetGameData> RovuNetGameData::kMessages = {
    {"default_ranked_match", &RovuNetGameData::DefaultRankedMatch},
    {"removing_remote_user", &RovuNetGameData::OnRemovingRemoteUser},
};
const Properties<RovuNetGameData> RovuNetGameData::kProperties;

RovuNetGameData::RovuNetGameData() {
    TheNet.SetGameData(this);
    TheNetSession->AddSink(this, RemovingRemoteUserMsg::Type());
}

RovuNetGameData::~RovuNetGameData() {
    if (TheNetSession) TheNetSession->RemoveSink(this, RemovingRemoteUserMsg::Type());
    TheNet.SetGameData(nullptr);
}

void RovuNetGameData::Reset() {
    if (TheSessionMgr) TheSessionMgr->ClearLeader();
    TheRovuUserMgr->ResetSlots();
    TheGameConfig->Reset();
    if (TheNetSync) TheNetSync->Disable();
    if (TheSessionMgr && TheSessionMgr->IsBandKept()) return;
    TheMenus->ResetInput();
    TheMenus->ClearSetlist();
}

int RovuNetGameData::GetNumPlayersAllowed() const { return TheGameMode->Value("max_players"); }
bool RovuNetGameData::IsLocalNetwork() const { return TheGameMode->Has("local_network"); }
bool RovuNetGameData::IsRanked() const { return TheGameMode->Has("ranked"); }
int RovuNetGameData::PublicID() const { return Matchmaker::kSettingPublic; }

// ---- Duels

User* RovuNetGameData::WinningUser() const {
    if (TheNetSession->NumUsers() == 1) return TheNetSession->Users().front();
    if (!TheGame) return nullptr;
    const GameResult result = TheGame->GetResult(true);
    if (result != kGameFirstRovuWon && result != kGameSecondRovuWon) return nullptr;
    const Ruza* winner = TheGame->GetRovu(result == kGameFirstRovuWon ? 0 : 1);
    const Player* player = winner ? winner->GetActivePlayer(0) : nullptr;
    return player ? player->GetUser() : nullptr;
}

unsigned RovuNetGameData::LeaderboardID() const {
    // By what the first player plays, ranked. Those where parts are scored apart come four later.
    static constexpr unsigned kRanked[] = {0xFFFF0006, 0xFFFF0004, 0xFFFF0005, 0xFFFF0007};
    const bool separate = TheGameMode->Has("separate_parts");
    if (!IsRanked()) return separate ? 0xFFFE0002 : 0xFFFE0003;
    const RovuUser* first = TheRovuUserMgr->GetParticipantByIndex(0);
    if (!first || first->GetTrackType() >= kNumPlayedTracks) return ~0u;
    return kRanked[first->GetTrackType()] + (separate ? 4 : 0);
}

void RovuNetGameData::GetEndGameStats(std::vector<UserStat>& stats) const {
    const User* winner = WinningUser();
    for (int slot : {0, 1}) {
        User* user = TheRovuUserMgr->GetUserFromSlot(slot);
        stats.push_back({user, slot, user && user == winner, LeaderboardID()});
    }
}

void RovuNetGameData::DefaultRankedMatch(bool localLoses) {
    std::vector<UserStat> stats;
    for (int slot : {0, 1}) {
        User* user = TheRovuUserMgr->GetUserFromSlot(slot);
        stats.push_back({user, slot, user && user->IsLocal() != localLoses, LeaderboardID()});
    }
    TheNetSession->WriteStats(stats);
}

// Whoever leaves a ranked game loses it.
void RovuNetGameData::OnRemovingRemoteUser() {
    if (TheNetSession->IsInGame() && IsRanked()) DefaultRankedMatch(false);
}

// ---- Whom the host lets in

// Whether the joiner was invited, then a byte for each of its controllers.
void RovuNetGameData::AuthenticationData(BinStream& stream, const User* user) const {
    std::vector<RovuUser*> users;
    if (user)
        users.push_back(TheRovuUserMgr->GetRovuUser(user));
    else
        users = TheRovuUserMgr->GetParticipatingRovuUsers();
    stream << (user || TheMenus->GetInviteAccepted()) << static_cast<int>(users.size());
    for (const RovuUser* joining : users)
        stream << static_cast<unsigned char>(joining ? joining->GetControllerType() : kControllerNone);
}

bool RovuNetGameData::AuthenticateJoin(BinStream& stream, int joining, int& customError) const {
    const auto refuse = [&customError](JoinError error) {
        customError = error;
        return false;
    };
    bool invited;
    stream >> invited;
    if (!TheGameConfig->IsJoiningAllowed()) return refuse(kJoiningForbidden);
    const SessionSettings& settings = TheNetSession->GetSettings();
    if (!settings.IsPublic() && !invited) return refuse(kPrivate);

    // How many more players of each kind the band can take.
    int room[] = {settings.GetCustomValueByID(Matchmaker::kSettingNeedDrummer),
                  settings.GetCustomValueByID(Matchmaker::kSettingNeedGuitarist),
                  settings.GetCustomValueByID(Matchmaker::kSettingNeedVocalist)};
    if (IsRanked()) {
        const RovuUser* opponent = TheRovuUserMgr->GetParticipantByIndex(0);
        for (int type = 0; type < kControllerNone; ++type)
            room[type] = opponent && opponent->GetControllerType() == type;
    }
    if (stream.ReadCount() != joining) return refuse(kNoRoomForInstrument);
    for (int i = 0; i < joining; ++i) {
        unsigned char type;
        stream >> type;
        if (type < kControllerNone && --room[type] < 0) return refuse(kNoRoomForInstrument);
    }
    return !stream.Fail() || refuse(kNoRoomForInstrument);
}
