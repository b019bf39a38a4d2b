#pragma once
// Knows every accomplishment, awards them to users and turns the number that a profile has earned into its
// hardcore status. It is the object "acc_mgr".

#include "core/Object.h"
#include "meta/story/Accomplishment.h"

#include <array>

class LocalRovuUser;
class Profile;

class AccomplishmentManager : public Yrn::Object {
    OBJECT_MIXIN(AccomplishmentManager, "AccomplishmentManager");

public:
    static constexpr int kNumHardCoreStatus = 4;

    void Init(); // reads the configuration; the story must stand

    // In the configuration's order
    const std::vector<std::unique_ptr<Accomplishment>>& GetAccomplishments() const {
        return mAccomplishments;
    }
    const Accomplishment* GetAccomplishment(Symbol name) const; // null for an unknown one

    void EarnAccomplishment(LocalRovuUser* user, Symbol name);
    void EarnAccomplishmentForAllParticipants(Symbol name); // of this console
    void EarnAccomplishmentForAllRemoteParticipants(Symbol name);
    void CheckForFinishedAccomplishmentsForUser(LocalRovuUser* user);
    void CheckForFinishedAccomplishments();

    // 0 to 3, for a number of earned accomplishments
    int GetLeaderboardHardCoreStatus(int numEarned) const {
        return StatusOf(mLeaderboardThresholds, numEarned);
    }
    int GetIconHardCoreStatus(int numEarned) const { return StatusOf(mIconThresholds, numEarned); }
    const char* GetIconNameForHardCoreStatus(int status) const; // for people to read
    void AnnounceIcon(const Profile& profile, int status);

private:
    using Thresholds = std::array<int, kNumHardCoreStatus>;
    static int StatusOf(const Thresholds& thresholds, int numEarned);

    void ReadAccomplishments(const DataArray* definitions);

    std::vector<std::unique_ptr<Accomplishment>> mAccomplishments;
    Thresholds mLeaderboardThresholds{};
    Thresholds mIconThresholds{};
};

extern AccomplishmentManager& TheAccomplishmentMgr;
