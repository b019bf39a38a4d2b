#include "middleware/duplication/PromotionReferee.h"

#include "middleware/duplication/CallMethodOperation.h"
#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/Station.h"

#include <algorithm>

namespace Nimbrel {

DOHandle g_hdoPromotionReferee;

const DOFace PromotionReferee::kFace = {
    .mName = "PromotionReferee",
    .mParent = &RootDO::kFace,
    .mCreate = DOFace::New<PromotionReferee>,
    .mTraits = DOFace::kGlobal | DOFace::kBootstrap,
    .mDataSets = {},
    .mMethods = {Remote<&PromotionReferee::ConfirmElection>("ConfirmElection", {.mOn = kOnMaster}),
                 Remote<&PromotionReferee::DeclinePromotion>("DeclinePromotion", {.mOn = kOnMaster}),
                 Remote<&PromotionReferee::ElectNewMaster>("ElectNewMaster", {.mOn = kOnMaster})},
};

PromotionReferee* PromotionReferee::GetInstance() { return Find<PromotionReferee>(g_hdoPromotionReferee); }

// ---- Asking for an election

struct Affinity {
    uint8_t mValue;
    int32_t mDelay;
};

static bool IsSubjectToCustomAffinity(DOHandle object) {
    return object.GetDOClassID() >= DDLDeclarations::GetFirstUserClassID() && !WKHandle::IsAWKHandle(object);
}

// Of itself the referee's own station wins, or else the first that asks.
static Affinity ComputeAffinity(const PromotionReferee& referee, DOHandle object) {
    constexpr int32_t kLongestWait = 15'000;
    if (!IsSubjectToCustomAffinity(object) || !PromotionReferee::s_pfComputeAffinity)
        return referee.IsADuplicationMaster() ? Affinity{100, 0} : Affinity{0, kLongestWait};

    constexpr uint8_t kByProcessType[] = {50, 50, 100, 50, 0};
    const Station* local = Station::GetLocalInstance();
    const uint32_t type = local ? local->GetProcessType() : 0;
    auto value = type < std::size(kByProcessType) ? kByProcessType[type] : uint8_t(50);
    if (Session::GetRole() == Session::kMaster) value += 10;
    Affinity affinity{value, value == 0 ? 1000 : value > 100 ? 0 : 500};
    PromotionReferee::s_pfComputeAffinity(object, affinity.mValue, affinity.mDelay);
    return affinity;
}

void PromotionReferee::PrepareCall(RMCContext& call) {
    call.SetTargetStation({});
    call.SetFlag(DOCallContext::kToMaster | DOCallContext::kNeedsAuthority);
}

bool PromotionReferee::InitiateNewMasterElection(RMCContext& call, Election& election,
                                                 const DuplicatedObject& object, DOHandle faultyStation) {
    if (&object == this) {
        election = {ElectOwnMaster(faultyStation), GetMasterClock().Next().mValue};
        return true;
    }
    const Affinity affinity = ComputeAffinity(*this, object.GetHandle());
    PrepareCall(call);
    Call<&PromotionReferee::ElectNewMaster>(
        call, &election, object.GetHandle(), faultyStation, object.GetMasterClock().mValue,
        StationHandle{Station::GetLocalStation()}, affinity.mValue, uint16_t(affinity.mDelay));
    return false;
}

// Every station finds the same one by itself: the first that stays.
DOHandle PromotionReferee::ElectOwnMaster(DOHandle faultyStation) {
    DOHandle elected;
    Station::ForEach([&](const Station& station) {
        const bool stays = station.GetHandle() != faultyStation && !station.IsFaulty() && !station.IsGone();
        if (!elected && stays) elected = station.GetHandle();
    });
    return elected ? elected : Station::GetLocalStation();
}

// ---- Holding it

static constexpr int64_t kMemory = 5000; // milliseconds for which an election that is over is remembered

PromotionReferee::Election PromotionReferee::ElectNewMaster(const Caller& caller, DOHandle object,
                                                            DOHandle faultyStation, uint8_t currentClock,
                                                            StationHandle candidate, uint8_t affinity,
                                                            uint16_t delay) {
    if (candidate != caller.mStation) {
        caller.mOperation->Refuse(DOCallContext::ErrorAccessDenied);
        return {};
    }
    if (IsSubjectToCustomAffinity(object) && s_pfValidateAffinity)
        affinity = uint8_t(s_pfValidateAffinity(object, candidate, affinity));

    const Time now = LocalClock::GetTime();
    const auto [place, isNew] = mElections.try_emplace({object, faultyStation});
    Entry& entry = place->second;
    const auto clock = uint8_t(currentClock + 1);
    entry.mClock = std::max(entry.mClock, clock);
    const bool isOpen = isNew || entry.mDeadline;
    if (isOpen && (!entry.mCandidate || affinity > entry.mAffinity)) {
        constexpr uint8_t kWinsAtOnce = 255;
        entry.mCandidate = candidate;
        entry.mAffinity = affinity;
        entry.mDeadline = affinity == kWinsAtOnce ? Time() : now + delay;
        entry.mExpiry = now + delay + kMemory;
    }
    if (entry.mDeadline && now > entry.mDeadline) {
        entry.mDeadline = Time();
        entry.mExpiry = now + kMemory;
    }
    const bool isDecided = !entry.mDeadline && (entry.mCandidate == candidate || entry.mIsConfirmed);
    const Election election{entry.mCandidate, entry.mClock};
    const int64_t wait = entry.mDeadline ? entry.mDeadline - now : 100;
    CleanupTable();
    if (isDecided) return election;
    caller.mOperation->PostponeOperation(int32_t(wait < 250 ? wait + 10 : 250));
    return {};
}

void PromotionReferee::ConfirmElection(const Caller& caller, DOHandle object, DOHandle faultyStation,
                                       StationHandle newMaster) {
    const auto entry = mElections.find({object, faultyStation});
    const bool mayConfirm = newMaster == caller.mStation &&
                            (entry == mElections.end() || entry->second.mCandidate == caller.mStation);
    if (!mayConfirm) return caller.mOperation->Refuse(DOCallContext::ErrorAccessDenied);
    if (entry != mElections.end()) entry->second.mIsConfirmed = true;
}

void PromotionReferee::DeclinePromotion(const Caller& caller, DOHandle object, DOHandle faultyStation) {
    const auto entry = mElections.find({object, faultyStation});
    if (entry == mElections.end()) return;
    if (entry->second.mCandidate != caller.mStation)
        return caller.mOperation->Refuse(DOCallContext::ErrorAccessDenied);
    mElections.erase(entry);
}

void PromotionReferee::ProcessLeavingStation(DOHandle station) {
    PromotionReferee* referee = GetInstance();
    if (!referee || !referee->IsADuplicationMaster()) return;
    std::erase_if(referee->mElections, [&](const auto& entry) { return entry.second.mCandidate == station; });
}

bool PromotionReferee::ElectionIsInProgress() {
    CleanupTable();
    return !mElections.empty();
}

void PromotionReferee::CleanupTable() {
    const Time now = LocalClock::GetTime();
    std::erase_if(mElections, [&](const auto& entry) { return now > entry.second.mExpiry; });
}

} // namespace Nimbrel
