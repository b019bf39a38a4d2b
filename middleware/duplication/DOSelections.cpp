#include "middleware/duplication/DOSelections.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/Log.h"

namespace Nimbrel {

DOSelections* DOSelections::GetInstance() {
    DOCore* core = DOCore::GetInstance();
    return core ? core->GetDOSelections() : nullptr;
}

DuplicatedObject* DOSelections::Find(DOHandle object) const {
    const auto entry = mObjects.find(object);
    return entry != mObjects.end() ? entry->second : nullptr;
}

void DOSelections::Remove(const DuplicatedObject& object) {
    const auto entry = mObjects.find(object.GetHandle());
    if (entry != mObjects.end() && entry->second == &object) mObjects.erase(entry);
}

void DOSelections::Clear() {
    qVector<Ref<DuplicatedObject>> objects;
    for (const auto& [handle, object] : std::exchange(mObjects, {})) objects.push_back(object);
    for (const Ref<DuplicatedObject>& object : objects) {
        object->mMasterObject = nullptr;
        object->mDuplicationSet.clear();
        if (object->HoldsMainReference()) object->ReleaseMainReference();
    }
}

void DOSelections::Trace() const {
    TraceLog& trace = TraceLog::GetInstance();
    for (const auto& [handle, object] : mObjects) {
        StringStream duplicas;
        for (const DOHandle station : object->GetDuplicaStations()) duplicas << " " << hex << station.mValue;
        trace.Output("%s %x of station %u%s, duplicated on:%s", object->GetFace().mName, handle.mValue,
                     object->GetMasterID(), object->IsInStore() ? "" : " (deleted)",
                     duplicas.GetText().c_str());
    }
}

// ---- UserDOSubset

template <class Work>
static void ForEachUserObject(Work work, DOSelections::Which which = DOSelections::kInStore) {
    DOSelections::ForEach<DuplicatedObject>(
        [&](DuplicatedObject& object) {
            if (!object.IsACoreDO()) work(object);
        },
        which);
}

bool UserDOSubset::EndTermination() {
    bool hasMasters = false;
    ForEachUserObject([&](DuplicatedObject& object) {
        if (!object.IsADuplicationMaster()) return;
        hasMasters = true;
        CallRegister::GetInstance()->SignalRelevantFetchContextes(object.GetHandle(),
                                                                  DOCallContext::ErrorLocalStationLeaving);
        if (!object.MigrationInProgress()) object.PrepareToLeave();
    });
    if (hasMasters) return false;

    ForEachUserObject(
        [](DuplicatedObject& object) { object.RemoveFromStore(Station::GetLocalStation(), false); });
    bool isEmpty = true;
    ForEachUserObject([&](DuplicatedObject&) { isEmpty = false; }, DOSelections::kAll);
    return isEmpty || ForceOut();
}

// Somebody still holds them.
bool UserDOSubset::ForceOut() {
    ForEachUserObject(
        [](DuplicatedObject& object) {
            _QLOG(EventLog::Warning, "%s %x did not leave by itself", object.GetFace().mName,
                  object.GetHandle().mValue);
            object.ReleaseReferenceToMaster();
            DOSelections::GetInstance()->Remove(object);
        },
        DOSelections::kAll);
    return true;
}

} // namespace Nimbrel
