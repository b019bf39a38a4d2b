#pragma once

// A rule of the program's own for which stations get which objects. Some classes publish objects that others
// may want, some subscribe for somebody who is interested, such as a station, and cells are regions that
// bring both together. Where the space matches two objects, the one gets a duplica at the station of the
// other; a duplica that no space wants any longer goes.
//
//     class Rooms : public DuplicationSpace {
//         bool PSMatch(DuplicatedObject& publisher, DuplicatedObject& subscriber, bool) override { ... }
//     };
//     static Rooms gRooms(2);
//     const DOFace Lamp::kFace = {..., .mSpaceRoles = {{&gRooms, DuplicationSpace::kPublisher}}};
//
// The stations' DuplicationSpaceTable decides when to match. All of this runs under the system lock.

#include "middleware/duplication/RootDO.h"
#include "middleware/runtime/Instance.h"

namespace Nimbrel {

class MatchOperation;

// Of the latest values, those before count less and less.
class SmoothedAverage {
public:
    explicit SmoothedAverage(float factor = 0.1f) : mFactor(factor) {}
    void Add(float value) {
        const float share = mWeight + mFactor >= 1 ? mFactor : mFactor / (mWeight + mFactor);
        mAverage = mAverage * (1 - share) + value * share;
        mWeight += mFactor;
    }
    float GetValue() const { return mAverage; }

private:
    float mAverage = 0;
    float mFactor;
    float mWeight = 0;
};

// When to match.
class MatchOperationTriggers {
public:
    bool mOnOperationEnd = true; // when an object arrives or changes its master
    bool mIsPeriodic = true;
    uint32_t mPeriod = 250; // milliseconds

    bool PeriodicMatchRequired(); // if so, the next period begins
    void ResetLastPeriodicMatch() { *mLastPeriodicMatch = {}; }

private:
    PseudoGlobalVariable<Time> mLastPeriodicMatch; // local time; 0: none yet
};

class DuplicationSpace {
public:
    // Of a class, several of these together.
    enum _Role : uint8_t { kPublisher = 1, kSubscriber = 2, kMember = kPublisher | kSubscriber, kCell = 4 };

    // The copies that count in a relation.
    enum Copies : uint32_t {
        kPublisherMasters = 1,
        kPublisherDuplicas = 2,
        kSubscriberMasters = 4,
        kSubscriberDuplicas = 8,
        kMemberMasters = 16,
        kMemberDuplicas = 32,
        kCellMasters = 64,
        kCellDuplicas = 128,
    };

    // The number is the same on all stations. SessionSpace is 1.
    explicit DuplicationSpace(uint32_t id);
    virtual ~DuplicationSpace();
    DuplicationSpace(const DuplicationSpace&) = delete;
    DuplicationSpace& operator=(const DuplicationSpace&) = delete;

    static const std::map<uint32_t, DuplicationSpace*>& GetAll(); // by number
    uint32_t GetID() const { return mID; }

    // ---- The roles of classes

    void InitRelationToDOClasses();    // reads them from the classes' faces
    void DestroyRelationToDOClasses(); // once for each of the other
    void ClearAllDOClassRoles();
    void AddDOClass(const DOFace& face, _Role role); // and all that derive from it
    bool IsA(_Role role, const DuplicatedObject& object, uint32_t relation) const;

    // ---- Matching

    void Match(); // all with all
    void MatchSingleObject(RootDO& object);
    void MatchAcrossSubscribers(RootDO& publisher);
    void MatchAcrossPublishers(RootDO& subscriber);
    void MatchAcrossPS(RootDO& cell);
    void MatchAcrossCells(RootDO& member);

    MatchOperationTriggers mTriggers;

    // ---- The rule. Judging: whether a duplica that is already here may stay.

    virtual bool PSMatch(DuplicatedObject& publisher, DuplicatedObject& subscriber, bool judging) = 0;
    virtual bool CellMatch(DuplicatedObject& /* member */, DuplicatedObject& /* cell */, bool /* judging */) {
        return false;
    }
    virtual bool DuplicaIsRelevant(RootDO& duplica);

    // A new session's master makes the space's cells. With default cells, publishers and subscribers are
    // matched wherever they are.
    virtual void CreateCells() {}
    virtual bool UsesDefaultCells() const { return false; }

    virtual void OperationEndMatchTrigger(const DOOperation& operation);
    virtual void OperationBegin(MatchOperation&) {}
    virtual void OperationEnd(MatchOperation&) {}

protected:
    void NoCellRequired();

    uint32_t mPSRelation = kPublisherMasters | kPublisherDuplicas | kSubscriberDuplicas;
    uint32_t mCellRelation = kMemberMasters | kCellDuplicas;
    bool mIsSymmetric = false; // a match of two that publish and subscribe holds both ways
    bool mRefreshesBeforeMatching = true;

private:
    using Objects = qVector<Ref<RootDO>>;

    uint8_t GetRoles(const DuplicatedObject& object) const;
    Objects Select(_Role role, uint32_t relation) const;

    void MatchAcrossPSRelations();
    void MatchWithinCell(RootDO& cell);
    void MatchDOPair(RootDO& object, RootDO& other, bool bothWays = false);
    void MatchWithCell(RootDO& member, RootDO& cell);
    static void ProcessMatch(RootDO& object, DOHandle station);

    const uint32_t mID;
    uint32_t mRelationUsers = 0;
    qVector<uint8_t> mRoles; // by class
    SmoothedAverage mMatchTime;
};

} // namespace Nimbrel
