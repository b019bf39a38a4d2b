#include "middleware/duplication/DuplicationSpaceTable.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/SessionSpace.h"
#include "middleware/duplication/Station.h"

namespace Nimbrel {

// ---- MatchOperation

MatchOperation::MatchOperation(DuplicationSpace* space, _MatchType type, DOHandle object)
    : Operation(Station::GetLocalStation().mValue), mSpace(space), mType(type), mObject(object) {}

void MatchOperation::Queue(DuplicationSpace* space, _MatchType type, DOHandle object, int32_t delay) {
    const auto job = MakeRef<MethodCallJob>([=] {
        if (DuplicationSpaceTable::GetInstance()) MatchOperation(space, type, object).Execute();
    });
    job->SetToWaiting(delay);
    Scheduler::GetInstance()->Queue(job);
}

void MatchOperation::Execute() {
    if (mType == kRelevance) return DuplicationSpaceTable::GetInstance()->CheckRelevance();
    static constexpr void (DuplicationSpace::*kMatches[])(RootDO&) = {
        nullptr,
        &DuplicationSpace::MatchSingleObject,
        &DuplicationSpace::MatchAcrossPublishers,
        &DuplicationSpace::MatchAcrossSubscribers,
        &DuplicationSpace::MatchAcrossCells,
        &DuplicationSpace::MatchAcrossPS,
    };
    mSpace->OperationBegin(*this);
    if (const Ref<RootDO> object = DuplicatedObject::Find<RootDO>(mObject))
        (mSpace->*kMatches[mType])(*object);
    mSpace->OperationEnd(*this);
}

// ---- DuplicationSpaceTable

MatchOperationTriggers& DuplicationSpaceTable::GetGlobalTriggers() {
    static MatchOperationTriggers triggers;
    return triggers;
}

void DuplicationSpaceTable::Start() {
    constexpr int32_t kPeriod = 50;
    for (const auto& [id, space] : DuplicationSpace::GetAll()) space->InitRelationToDOClasses();
    mPeriodicJob = MakeRef<MethodCallJob>([this] { CheckPeriodicMatch(); }, kPeriod);
    Scheduler::GetInstance()->Queue(mPeriodicJob);
}

void DuplicationSpaceTable::Stop() {
    if (!mPeriodicJob) return;
    Scheduler::GetInstance()->Cancel(*mPeriodicJob);
    mPeriodicJob = nullptr;
    GetGlobalTriggers().ResetLastPeriodicMatch();
    for (const auto& [id, space] : DuplicationSpace::GetAll()) {
        space->DestroyRelationToDOClasses();
        space->mTriggers.ResetLastPeriodicMatch();
    }
}

void DuplicationSpaceTable::CheckPeriodicMatch() {
    if (GetGlobalTriggers().PeriodicMatchRequired()) CheckRelevance();
    for (const auto& [id, space] : DuplicationSpace::GetAll()) {
        if (space->mTriggers.PeriodicMatchRequired()) space->Match();
    }
}

void DuplicationSpaceTable::OperationEndMatchTrigger(const DOOperation& operation) {
    const DuplicatedObject* object = DuplicatedObject::Find(operation.GetTarget());
    if (!object) return;
    const uint32_t type = operation.GetType();

    if (SessionSpace::s_bUseSessionSpace && type == DOOperation::kUpdateDataSet &&
        Station::Find(object->GetHandle()))
        MatchOperation::Queue(&SessionSpace::GetInstance(), MatchOperation::kSingleObject,
                              object->GetHandle());

    const bool hasGone = type == DOOperation::kRemoveFromStore || type == DOOperation::kChangeMasterStation;
    if (hasGone && object->IsADuplicationMaster()) QueueRelevanceCheck();

    if (type == DOOperation::kAddToStore && object == Session::GetInstance() &&
        object->IsADuplicationMaster()) {
        for (const auto& [id, space] : DuplicationSpace::GetAll()) space->CreateCells();
    }
    if (!hasGone && type != DOOperation::kAddToStore) return;
    for (const auto& [id, space] : DuplicationSpace::GetAll()) space->OperationEndMatchTrigger(operation);
}

// ---- Relevance

// Unless the periodic one is due anyway.
void DuplicationSpaceTable::QueueRelevanceCheck() {
    constexpr int32_t kDelay = 100;
    MatchOperationTriggers& triggers = GetGlobalTriggers();
    if (!triggers.mOnOperationEnd || triggers.PeriodicMatchRequired() || mCheckIsQueued) return;
    mCheckIsQueued = true;
    MatchOperation::Queue(nullptr, MatchOperation::kRelevance, {}, kDelay);
}

void DuplicationSpaceTable::CheckRelevance() {
    mCheckIsQueued = false;
    Chrono time;
    time.Start();
    DOSelections::ForEach<RootDO>([](RootDO& object) {
        if (object.IsADuplica() && !MayStay(object)) object.DeleteLocalDuplica();
    });
    mCheckTime.Add(float(time.Elapsed()));
}

static bool MastersGlobalObjects() {
    bool masters = false;
    DOSelections::ForEach<RootDO>(
        [&](RootDO& object) { masters |= object.IsGlobal() && object.IsADuplicationMaster(); });
    return masters;
}

bool DuplicationSpaceTable::MayStay(RootDO& duplica) {
    constexpr uint32_t kOwnReferences = 2; // its own while it is in the store, and that of the walk over all
    if (duplica.GetRefCount() > kOwnReferences) return true;

    const bool isStation = Station::Find(duplica.GetHandle());
    if (!SessionSpace::s_bUseSessionSpace && (isStation || duplica.IsGlobal())) return true;
    if (isStation) {
        const Station* local = Station::GetLocalInstance();
        if (&duplica == local || (local && local->GetState() < Station::kParticipating) ||
            MastersGlobalObjects())
            return true;
    }
    if (duplica.IsWellKnown() && !DOCore::GetInstance()->HasStartedTermination()) return true;
    for (const auto& [id, space] : DuplicationSpace::GetAll()) {
        if (space->IsA(DuplicationSpace::kMember, duplica, DuplicationSpace::kMemberDuplicas) &&
            space->DuplicaIsRelevant(duplica))
            return true;
    }
    return false;
}

// ---- DupSpaceExtension

bool DupSpaceExtension::BeginInitialization() {
    SessionSpace& sessionSpace = SessionSpace::GetInstance(); // there from now on
    DOCore::GetInstance()->GetOperationManager().RegisterCallback(*this);
    mSpaces.Start();
    if (SessionSpace::s_bUseSessionSpace) sessionSpace.InitializeSpecialRelations();
    return true;
}

bool DupSpaceExtension::BeginTermination() {
    mSpaces.Stop();
    return true;
}

} // namespace Nimbrel
