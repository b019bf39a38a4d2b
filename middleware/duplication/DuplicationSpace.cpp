#include "middleware/duplication/DuplicationSpace.h"

#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/DefaultCell.h"
#include "middleware/duplication/DuplicationSpaceTable.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/Station.h"

#include <algorithm>

namespace Nimbrel {

bool MatchOperationTriggers::PeriodicMatchRequired() {
    const Time now = LocalClock::GetTime();
    const Time last = *mLastPeriodicMatch;
    if (!mIsPeriodic || (last != Time() && now - last <= int64_t(mPeriod))) return false;
    *mLastPeriodicMatch = now;
    return true;
}

// ---- All spaces

static std::map<uint32_t, DuplicationSpace*>& Spaces() {
    static std::map<uint32_t, DuplicationSpace*> spaces;
    return spaces;
}

DuplicationSpace::DuplicationSpace(uint32_t id) : mID(id) { Spaces().emplace(id, this); }

DuplicationSpace::~DuplicationSpace() {
    const auto entry = Spaces().find(mID);
    if (entry != Spaces().end() && entry->second == this) Spaces().erase(entry);
}

const std::map<uint32_t, DuplicationSpace*>& DuplicationSpace::GetAll() { return Spaces(); }

void DuplicationSpace::NoCellRequired() {
    mPSRelation = kPublisherMasters | kSubscriberDuplicas;
    mCellRelation = 0;
}

// ---- Roles

void DuplicationSpace::InitRelationToDOClasses() {
    if (mRelationUsers++ > 0) return;
    for (const DOFace* face : DDLDeclarations::GetClasses()) {
        uint8_t roles = 0;
        if (face) {
            for (const auto& [space, role] : face->mSpaceRoles) roles |= space == this ? role : 0;
            if (UsesDefaultCells() && face->IsAKindOf(DefaultCell::kFace.mClassID)) roles |= kCell;
        }
        mRoles.push_back(roles);
    }
}

void DuplicationSpace::DestroyRelationToDOClasses() {
    if (--mRelationUsers == 0) mRoles.clear();
}

void DuplicationSpace::ClearAllDOClassRoles() { std::ranges::fill(mRoles, uint8_t(0)); }

void DuplicationSpace::AddDOClass(const DOFace& face, _Role role) {
    for (std::size_t i = 0; i < mRoles.size(); i++) {
        const DOFace* candidate = DOFace::Find(uint32_t(i));
        if (candidate && candidate->IsAKindOf(face.mClassID)) mRoles[i] |= role;
    }
}

uint8_t DuplicationSpace::GetRoles(const DuplicatedObject& object) const {
    const uint32_t classID = object.GetHandle().GetDOClassID();
    return classID < mRoles.size() ? mRoles[classID] : 0;
}

// Each role has two bits in a relation: for masters, and for duplicas.
bool DuplicationSpace::IsA(_Role role, const DuplicatedObject& object, uint32_t relation) const {
    const uint32_t copies = relation >> 2 * (role - 1);
    const bool counts = copies & (object.IsADuplicationMaster() ? 1 : 2);
    return counts && GetRoles(object) & role;
}

DuplicationSpace::Objects DuplicationSpace::Select(_Role role, uint32_t relation) const {
    Objects objects;
    if (std::ranges::none_of(mRoles, [role](uint8_t roles) { return roles & role; })) return objects;
    DOSelections::ForEach<RootDO>([&](RootDO& object) {
        if (IsA(role, object, relation)) objects.push_back(&object);
    });
    return objects;
}

// ---- Matching all

void DuplicationSpace::Match() {
    Chrono time;
    time.Start();
    if (mRefreshesBeforeMatching) {
        for (const auto& duplica : Select(kMember, kMemberDuplicas)) duplica->Refresh();
    }
    MatchAcrossPSRelations();
    for (const auto& cell : Select(kCell, mCellRelation)) MatchAcrossPS(*cell);
    mMatchTime.Add(float(time.Elapsed()));
}

void DuplicationSpace::MatchAcrossPSRelations() {
    if (UsesDefaultCells()) {
        for (const auto& publisher : Select(kPublisher, mPSRelation)) MatchAcrossSubscribers(*publisher);
    } else {
        for (const auto& cell : Select(kCell, kCellMasters)) MatchWithinCell(*cell);
    }
}

void DuplicationSpace::MatchWithinCell(RootDO& cell) {
    Objects publishers, subscribers, both;
    for (const auto& member : Select(kMember, kMemberMasters | kMemberDuplicas)) {
        if (!CellMatch(*member, cell, false)) continue;
        const int roles = GetRoles(*member) & kMember;
        (roles == kMember ? both : roles == kPublisher ? publishers : subscribers).push_back(member);
    }
    cell.UpdateCellStats(publishers.size(), subscribers.size(), both.size());

    for (const auto& publisher : publishers) {
        for (const auto& subscriber : subscribers) MatchDOPair(*publisher, *subscriber);
        for (const auto& subscriber : both) MatchDOPair(*publisher, *subscriber);
    }
    for (auto one = both.begin(); one != both.end(); ++one) {
        for (const auto& subscriber : subscribers) MatchDOPair(**one, *subscriber);
        for (auto other = one + 1; other != both.end(); ++other) {
            MatchDOPair(**one, **other, mIsSymmetric);
            if (!mIsSymmetric) MatchDOPair(**other, **one);
        }
    }
}

// ---- Matching one

void DuplicationSpace::MatchSingleObject(RootDO& object) {
    if (IsA(kPublisher, object, mPSRelation)) MatchAcrossSubscribers(object);
    if (IsA(kSubscriber, object, mPSRelation)) MatchAcrossPublishers(object);
    if (IsA(kCell, object, mCellRelation)) MatchAcrossPS(object);
    if (IsA(kMember, object, mCellRelation)) MatchAcrossCells(object);
}

void DuplicationSpace::MatchAcrossSubscribers(RootDO& publisher) {
    for (const auto& subscriber : Select(kSubscriber, mPSRelation)) MatchDOPair(publisher, *subscriber);
}

void DuplicationSpace::MatchAcrossPublishers(RootDO& subscriber) {
    for (const auto& publisher : Select(kPublisher, mPSRelation)) MatchDOPair(*publisher, subscriber);
}

void DuplicationSpace::MatchAcrossPS(RootDO& cell) {
    for (const auto& member : Select(kMember, mCellRelation)) MatchWithCell(*member, cell);
}

void DuplicationSpace::MatchAcrossCells(RootDO& member) {
    for (const auto& cell : Select(kCell, mCellRelation)) MatchWithCell(member, *cell);
}

// The station where an object lives; a station is its own place. Null: it is not known here.
static DOHandle GetLocation(const DuplicatedObject& object) {
    const Station* station = Station::Find(object.GetHandle());
    if (!station) station = Station::Find(object.GetMasterStation());
    return station ? station->GetHandle() : DOHandle();
}

static bool AreApart(const DuplicatedObject& object, const DuplicatedObject& other) {
    if (!object.HoldsMainReference() || !other.HoldsMainReference()) return false;
    const DOHandle here = GetLocation(object), there = GetLocation(other);
    return here && there && here != there;
}

void DuplicationSpace::MatchDOPair(RootDO& object, RootDO& other, bool bothWays) {
    if (!AreApart(object, other) || !PSMatch(object, other, false)) return;
    ProcessMatch(object, GetLocation(other));
    if (bothWays) ProcessMatch(other, GetLocation(object));
}

void DuplicationSpace::MatchWithCell(RootDO& member, RootDO& cell) {
    if (AreApart(member, cell) && CellMatch(member, cell, false)) ProcessMatch(member, GetLocation(cell));
}

void DuplicationSpace::ProcessMatch(RootDO& object, DOHandle station) {
    if (object.IsDuplicatedOn(station)) return;
    object.AddDuplicaLocation(Station::GetLocalStation(), {station}, false, {});
    if (object.IsADuplica()) object.AddToCachedDuplicationSet(station);
}

// ---- Relevance

bool DuplicationSpace::DuplicaIsRelevant(RootDO& duplica) {
    if (mRefreshesBeforeMatching) duplica.Refresh();
    const auto wantsIt = [&](const Ref<RootDO>& subscriber) { return PSMatch(duplica, *subscriber, true); };
    const auto holdsIt = [&](const Ref<RootDO>& cell) { return CellMatch(duplica, *cell, true); };
    return (IsA(kPublisher, duplica, kPublisherDuplicas) &&
            std::ranges::any_of(Select(kSubscriber, kSubscriberMasters), wantsIt)) ||
           (IsA(kMember, duplica, kMemberDuplicas) &&
            std::ranges::any_of(Select(kCell, kCellMasters), holdsIt));
}

void DuplicationSpace::OperationEndMatchTrigger(const DOOperation& operation) {
    const uint32_t type = operation.GetType();
    const bool brings = type == DOOperation::kAddToStore || type == DOOperation::kChangeMasterStation;
    if (brings && mTriggers.mOnOperationEnd)
        MatchOperation::Queue(this, MatchOperation::kSingleObject, operation.GetTarget());
}

} // namespace Nimbrel
