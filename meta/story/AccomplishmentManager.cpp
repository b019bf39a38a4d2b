#include "meta/story/AccomplishmentManager.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "core/Locale.h"
#include "game/RovuUserMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/PassiveMessagesPanel.h"

AccomplishmentManager& TheAccomplishmentMgr = *new AccomplishmentManager;

const Messages<AccomplishmentManager> AccomplishmentManager::kMessages = {
    {"earn_accomplishment",
     [](AccomplishmentManager& self, Args args) {
         self.EarnAccomplishment(args.Obj<LocalRovuUser>(0), args.Sym(1));
     }},
};
const Properties<AccomplishmentManager> AccomplishmentManager::kProperties;

// (accomplishment_rewards (leaderboard (0 0) (1 10) (2 25) (3 50)) (icon ...)): a pair for each status
void AccomplishmentManager::Init() {
    SetName("acc_mgr", ObjectDir::sMainDir);
    const DataArray* rewards = SystemConfig("accomplishment_rewards");
    if (!rewards || rewards->Size() < 3) return;
    const auto read = [](const DataArray* pairs, Thresholds& thresholds) {
        for (int i = 0; i < kNumHardCoreStatus && i + 1 < pairs->Size(); ++i)
            thresholds[i] = pairs->Array(i + 1)->Int(1);
    };
    read(rewards->Array(1), mLeaderboardThresholds);
    read(rewards->Array(2), mIconThresholds);
}

// ---- Earning

void AccomplishmentManager::EarnAccomplishment(LocalRovuUser* user, Symbol name) {
    Profile* profile = TheProfileMgr.GetSaveData(user, true);
    if (!profile || profile->HasAccomplishment(name)) return;
    profile->EarnAccomplishment(name);
    if (ThePassiveMessenger) ThePassiveMessenger->TriggerAccomplishmentNotificationMsg(name);
}

static std::vector<LocalRovuUser*> Participants() {
    std::vector<LocalRovuUser*> users;
    if (TheRovuUserMgr)
        TheRovuUserMgr->GetLocalRovuUsers(&users,
                                          RovuUserMgr::kOnlyParticipating | RovuUserMgr::kOnlyWithController);
    return users;
}

void AccomplishmentManager::EarnAccomplishmentForAllParticipants(Symbol name) {
    for (LocalRovuUser* user : Participants()) EarnAccomplishment(user, name);
}

void AccomplishmentManager::CheckForFinishedAccomplishmentsForUser(LocalRovuUser*) {}

void AccomplishmentManager::CheckForFinishedAccomplishments() {
    for (LocalRovuUser* user : Participants()) CheckForFinishedAccomplishmentsForUser(user);
}

// ---- The hardcore status

int AccomplishmentManager::StatusOf(const Thresholds& thresholds, int numEarned) {
    int status = 0;
    for (int i = 0; i < kNumHardCoreStatus && numEarned >= thresholds[i]; ++i) status = i;
    return status;
}

static Symbol IconToken(int status) {
    static constexpr const char* kIcons[] = {"hardcore_icon_normal", "hardcore_icon_silver",
                                             "hardcore_icon_gold", "hardcore_icon_psychedelic"};
    return status >= 0 && status < AccomplishmentManager::kNumHardCoreStatus ? kIcons[status] : "";
}

const char* AccomplishmentManager::GetIconNameForHardCoreStatus(int status) const {
    const Symbol token = IconToken(status);
    return token.Null() ? "" : Localize(token);
}

void AccomplishmentManager::AnnounceIcon(const Profile& profile, int status) {
    if (ThePassiveMessenger) ThePassiveMessenger->TriggerEarnedIconMsg(profile.GetName(), IconToken(status));
}
