#include "meta/story/AccomplishmentManager.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "game/RovuUserMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/PassiveMessagesPanel.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/TitleAccomplishments.h"
#include "net/NetSession.h"

#include <algorithm>

// The leader's story has earned one for everybody who plays along.
class AccomplishmentMsg : public NetMessage {
    NET_MESSAGE(AccomplishmentMsg);
    AccomplishmentMsg() = default;
    explicit AccomplishmentMsg(Symbol name) : mName(name) {}
    void SyncRecord(Record& record) override { record(mName); }

    // Nothing but what a story awards.
    void Dispatch() override {
        const StoryPerformer* const performer = TheStory ? TheStory->GetPerformer() : nullptr;
        if (!performer || performer->IsLocal()) return;
        const auto& awarded = TheStory->GetAccomplishments();
        const bool known = mName == TitleAccomplishments::kHalfDay ||
                           std::any_of(awarded.begin(), awarded.end(), [this](const auto& accomplishment) {
                               return accomplishment.GetAccomplishmentSym() == mName;
                           });
        if (known) TheAccomplishmentMgr.EarnAccomplishmentForAllParticipants(mName);
    }

private:
    Symbol mName;
};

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
    TheNetMessageFactory.Register<AccomplishmentMsg>();
    mAccomplishments.clear();
    if (const DataArray* const definitions = SystemConfig("accomplishments"))
        ReadAccomplishments(definitions);
    const DataArray* rewards = SystemConfig("accomplishment_rewards");
    if (!rewards || rewards->Size() < 3) return;
    const auto read = [](const DataArray* pairs, Thresholds& thresholds) {
        for (int i = 0; i < kNumHardCoreStatus && i + 1 < pairs->Size(); ++i)
            thresholds[i] = pairs->Array(i + 1)->Int(1);
    };
    read(rewards->Array(1), mLeaderboardThresholds);
    read(rewards->Array(2), mIconThresholds);
}

void AccomplishmentManager::ReadAccomplishments(const DataArray* definitions) {
    for (int i = 1; i < definitions->Size(); ++i) {
        std::unique_ptr<Accomplishment> accomplishment = Accomplishment::Create(definitions->Array(i), i);
        if (!accomplishment) continue;
        const Symbol name = accomplishment->GetName();
        if (GetAccomplishment(name))
            return TheDebug.Notify(
                MakeString("There are two accomplishments \"%s\": the list ends there", name));
        mAccomplishments.push_back(std::move(accomplishment));
    }
}

const Accomplishment* AccomplishmentManager::GetAccomplishment(Symbol name) const {
    const auto found =
        std::find_if(mAccomplishments.begin(), mAccomplishments.end(),
                     [&](const auto& accomplishment) { return accomplishment->GetName() == name; });
    return found == mAccomplishments.end() ? nullptr : found->get();
}

// ---- Earning

void AccomplishmentManager::EarnAccomplishment(LocalRovuUser* user, Symbol name) {
    Profile* profile = TheProfileMgr.GetSaveData(user, true);
    if (!profile || profile->HasAccomplishment(name)) return;
    profile->EarnAccomplishment(name);
    if (ThePassiveMessenger) ThePassiveMessenger->TriggerAccomplishmentNotificationMsg(name);
}

static std::vector<LocalRovuUser*> Participants() {
    if (!TheRovuUserMgr) return {};
    return TheRovuUserMgr->GetLocalRovuUsers(RovuUserMgr::kOnlyParticipating |
                                             RovuUserMgr::kOnlyWithController);
}

void AccomplishmentManager::EarnAccomplishmentForAllParticipants(Symbol name) {
    for (LocalRovuUser* user : Participants()) EarnAccomplishment(user, name);
}

void AccomplishmentManager::EarnAccomplishmentForAllRemoteParticipants(Symbol name) {
    if (TheNetSession) TheNetSession->SendMsgToAll(AccomplishmentMsg(name), kPacketReliable);
}

void AccomplishmentManager::CheckForFinishedAccomplishmentsForUser(LocalRovuUser* user) {
    const Profile* const profile = TheProfileMgr.GetSaveData(user, true);
    if (!profile) return;
    for (const auto& accomplishment : mAccomplishments)
        if (!profile->HasAccomplishment(accomplishment->GetName()) && accomplishment->IsFulfilled(*profile))
            EarnAccomplishment(user, accomplishment->GetName());
}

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
