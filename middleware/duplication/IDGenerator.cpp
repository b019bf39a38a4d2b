#include "middleware/duplication/IDGenerator.h"

#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/Scheduler.h"

#include <algorithm>

namespace Nimbrel {

const DOFace IDGenerator::kFace = {
    .mName = "IDGenerator",
    .mParent = &RootDO::kFace,
    .mCreate = DOFace::New<IDGenerator>,
    .mTraits = DOFace::kGlobal | DOFace::kBootstrap | DOFace::kRecovers,
    .mDataSets = {DataSet<&IDGenerator::mPool>("Range")},
    .mMethods = {Remote<&IDGenerator::RequestIDRangeFromMaster>("RequestIDRangeFromMaster",
                                                                {.mOn = kOnMaster})},
};

// ---- All classes. A generator's own number is that of its class.

IDGenerator* IDGenerator::Find(uint32_t classID) {
    return DuplicatedObject::Find<IDGenerator>(DOHandle::Of(kFace.mClassID, classID));
}

uint32_t IDGenerator::GenerateObjectID(uint32_t classID, uint32_t timeout) {
    if (IDGenerator* generator = Find(classID)) return generator->GenerateID(timeout);
    return DOSelections::GetInstance()->GetNextLocalID(classID);
}

void IDGenerator::CreateAll() {
    const auto& classes = DDLDeclarations::GetClasses();
    for (uint32_t id = 0; id < classes.size(); id++) {
        if (!classes[id]) continue;
        const DOHandle handle = DOHandle::Of(kFace.mClassID, id);
        auto* generator = static_cast<IDGenerator*>(CreateMaster(handle, Station::GetLocalStation()));
        if (!generator) continue;
        // Generators take the numbers of classes.
        const uint32_t used = id == kFace.mClassID ? uint32_t(classes.size()) - 1
                                                   : DOSelections::GetInstance()->GetLastLocalID(id);
        generator->mPool = {used + 1, DOHandle::kLargestID - 1};
        generator->Publish();
    }
}

bool IDGenerator::AllArePresent() {
    const auto& classes = DDLDeclarations::GetClasses();
    return std::ranges::all_of(classes, [](const DOFace* face) { return !face || Find(face->mClassID); });
}

// ---- One class

uint32_t IDGenerator::GenerateID(uint32_t timeout) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const uint32_t id = GetNextLocalID();
    if (!id || mCurrent.GetSize() < s_uiDefaultRequestRangeSize / 4) RequestLocalIDs();
    if (id) return id;
    const Ref<RMCContext> request = mRequest;
    const Ref<DuplicatedObject> alive = this;
    lock.EndScope();
    if (request && timeout) request->Wait(timeout);
    ScopedCS again(Scheduler::GlobalSystemLock());
    return GetNextLocalID();
}

uint32_t IDGenerator::GetNextLocalID() {
    if (!mCurrent.GetSize()) mCurrent = std::exchange(mNext, {});
    return mCurrent.GetSize() ? mCurrent.mFirst++ : 0;
}

void IDGenerator::RequestLocalIDs() {
    const bool isUnderWay = mRequest && mRequest->GetState() == CallContext::CallInProgress;
    if (isUnderWay || mNext.GetSize()) return;
    if (IsADuplicationMaster()) {
        mNext = RequestIDRangeFromMaster(s_uiDefaultRequestRangeSize);
        return;
    }
    mRequest = MakeRef<RMCContext>(GetMasterStation());
    Call<&IDGenerator::RequestIDRangeFromMaster>(*mRequest, &mNext, s_uiDefaultRequestRangeSize);
}

IDGenerator::Range IDGenerator::RequestIDRangeFromMaster(uint32_t size) {
    if (mPool.GetSize() < size) return {};
    const Range granted{mPool.mFirst, mPool.mFirst + size};
    mPool.mFirst = granted.mLast;
    Update(mPool);
    return granted;
}

// The master before may have granted a range of which this station has not heard.
void IDGenerator::OperationEnd(DOOperation& operation) {
    constexpr uint32_t kUnheardOf = 250;
    if (operation.GetType() == DOOperation::kAddToStore) RequestLocalIDs();
    if (operation.GetType() == DOOperation::kChangeMasterStation && IsADuplicationMaster())
        mPool.mFirst = std::min(mPool.mFirst + kUnheardOf, mPool.mLast);
}

} // namespace Nimbrel
