#include "meta/story/AccomplishmentProgress.h"

#include "meta/profile/Profile.h"
#include "meta/story/AccomplishmentManager.h"
#include "online/Vessary.h"

const Messages<AccomplishmentProgress> AccomplishmentProgress::kMessages = {
    {"get_icon_hardcore_status", &AccomplishmentProgress::GetIconHardCoreStatus},
    {"vessary_op_complete_msg",
     [](AccomplishmentProgress& self, Args args) {
         self.OnStatusSent(args);
         return 1;
     }},
};
const Properties<AccomplishmentProgress> AccomplishmentProgress::kProperties;

// ---- The record

static constexpr int kMaxEarned = 50;
static constexpr int kMaxCounters = 100;
// Before version 52 there were eight numbers and seven short tables instead of the counters.
static constexpr int kOldCounters = 8 * 4 + 7 * (4 + 5 * FixedSizeSaveable::kSymbolValueSize);

int AccomplishmentRecord::SaveSize(int version) {
    return 4 + kMaxEarned * kSymbolSize + 1 +
           (version < 52 ? kOldCounters : 4 + kMaxCounters * kSymbolValueSize);
}

void AccomplishmentRecord::Save(BinStream& stream) const {
    SaveStd(stream, mEarned, kMaxEarned);
    stream << mStatusUpdatePending;
    SaveStd(stream, mCounters, kMaxCounters);
}

void AccomplishmentRecord::Load(BinStream& stream, int version) {
    *this = AccomplishmentRecord();
    LoadStd(stream, mEarned, kMaxEarned);
    stream >> mStatusUpdatePending;
    if (version < 52)
        stream.Skip(kOldCounters);
    else
        LoadStd(stream, mCounters, kMaxCounters);
}

// ---- Earning

AccomplishmentProgress::~AccomplishmentProgress() { Vessary.CancelOutstandingCalls(this); }

void AccomplishmentProgress::Clear() {
    mRecord = AccomplishmentRecord();
    mLastCall = 0;
}

bool AccomplishmentProgress::AddAccomplishment(Symbol name) {
    const int status = GetLeaderboardHardCoreStatus();
    const int icon = GetIconHardCoreStatus();
    if (!mRecord.mEarned.insert(name).second) return false;
    if (GetLeaderboardHardCoreStatus() != status) SendHardCoreStatusUpdateToVessary();
    if (GetIconHardCoreStatus() != icon) {
        mOwner.SetHardcoreIconLevel(GetIconHardCoreStatus());
        TheAccomplishmentMgr.AnnounceIcon(mOwner, GetIconHardCoreStatus());
    }
    return true;
}

// ---- Counters

int AccomplishmentProgress::GetProgress(Symbol counter) const {
    const auto found = mRecord.mCounters.find(counter);
    return found == mRecord.mCounters.end() ? 0 : static_cast<int>(found->second);
}

void AccomplishmentProgress::ImproveProgress(Symbol counter, int value) {
    if (value <= GetProgress(counter)) return;
    mRecord.mCounters[counter] = value;
    mOwner.MakeDirty();
}

void AccomplishmentProgress::AddProgress(Symbol counter, int value) {
    mRecord.mCounters[counter] += value;
    mOwner.MakeDirty();
}

// ---- The hardcore status

int AccomplishmentProgress::GetIconHardCoreStatus() const {
    return TheAccomplishmentMgr.GetIconHardCoreStatus(NumEarned());
}
int AccomplishmentProgress::GetLeaderboardHardCoreStatus() const {
    return TheAccomplishmentMgr.GetLeaderboardHardCoreStatus(NumEarned());
}

void AccomplishmentProgress::SetHardCoreStatusUpdatePending(bool pending) {
    if (pending == mRecord.mStatusUpdatePending) return;
    mRecord.mStatusUpdatePending = pending;
    mOwner.MakeDirty();
}

void AccomplishmentProgress::SendHardCoreStatusUpdateToVessary() {
    ++mLastCall;
    SetHardCoreStatusUpdatePending(true);
    Vessary.UpdatePlayerHardCoreStatus(&mOwner, mLastCall, GetLeaderboardHardCoreStatus(), this);
}

// An answer to an older status says nothing about the newest one.
void AccomplishmentProgress::OnStatusSent(Args args) {
    const bool success = args.Int(0) != 0;
    if (success && args.Int(2) == mLastCall) SetHardCoreStatusUpdatePending(false);
}
