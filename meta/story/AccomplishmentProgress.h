#pragma once
// Which accomplishments a profile has earned, and the named counters that their tests read. With the number
// earned the profile's hardcore status rises, which the online service is told.

#include "core/Object.h"
#include "game/FixedSizeSaveable.h"

class Profile;

// As the save file keeps it.
struct AccomplishmentRecord : FixedSizeSaveable {
    std::set<Symbol> mEarned;
    bool mStatusUpdatePending = false; // until the service has confirmed the newest status
    std::map<Symbol, unsigned> mCounters;

    static int SaveSize(int version);
    void Save(BinStream& stream) const override;
    void Load(BinStream& stream, int version) override;
};

class AccomplishmentProgress : public Yrn::Object {
    OBJECT_MIXIN(AccomplishmentProgress, "AccomplishmentProgress");

public:
    explicit AccomplishmentProgress(Profile& owner) : mOwner(owner) {}
    ~AccomplishmentProgress() override;

    const AccomplishmentRecord& GetRecord() const { return mRecord; }
    void Assign(const AccomplishmentRecord& record) { mRecord = record; }
    void Clear();

    bool AddAccomplishment(Symbol name); // whether it is new
    bool HasAccomplishment(Symbol name) const { return mRecord.mEarned.contains(name); }
    int NumEarned() const { return static_cast<int>(mRecord.mEarned.size()); }

    int GetProgress(Symbol counter) const;           // 0 for one that nobody has counted
    void ImproveProgress(Symbol counter, int value); // keeps the greater one
    void AddProgress(Symbol counter, int value);

    int GetIconHardCoreStatus() const; // 0 to 3
    int GetLeaderboardHardCoreStatus() const;
    bool IsHardCoreStatusUpdatePending() const { return mRecord.mStatusUpdatePending; }
    void SetHardCoreStatusUpdatePending(bool pending);
    void SendHardCoreStatusUpdateToVessary();
    void HandlePendingGamerpicRewards() {} // this console has none

private:
    void OnStatusSent(Args args);

    Profile& mOwner;
    AccomplishmentRecord mRecord;
    int mLastCall = 0; // of the newest status sent
};
