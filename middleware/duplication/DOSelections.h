#pragma once

// The duplicated objects of a station, by their handles.
//
//     DOSelections::ForEach<Station>([](Station& station) { ... }); // which may delete objects, this one too

#include "middleware/duplication/DuplicatedObject.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/runtime/SystemComponent.h"

namespace Nimbrel {

class DOSelections : public RootObject {
public:
    static DOSelections* GetInstance(); // null without a DOCore

    ~DOSelections() { Clear(); }

    DuplicatedObject* Find(DOHandle object) const;
    void Add(DuplicatedObject& object) { mObjects[object.GetHandle()] = &object; }
    void Remove(const DuplicatedObject& object);
    void Clear(); // whatever the objects hold of each other

    enum Which { kInStore, kAll }; // all: also those that are deleted, or not yet published
    template <class T, class Work> static void ForEach(Work work, Which which = kInStore);

    // For a class that has no generator yet.
    uint32_t GetNextLocalID(uint32_t classID) { return ++mLastLocalIDs[classID]; }
    uint32_t GetLastLocalID(uint32_t classID) { return mLastLocalIDs[classID]; }

    void Trace() const;

private:
    qMap<DOHandle, DuplicatedObject*> mObjects;
    qMap<uint32_t, uint32_t> mLastLocalIDs; // by class
};

template <class T, class Work> void DOSelections::ForEach(Work work, Which which) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    DOHandle last;
    while (DOSelections* selections = GetInstance()) {
        const auto entry = selections->mObjects.upper_bound(last);
        if (entry == selections->mObjects.end()) return;
        last = entry->first;
        const Ref<DuplicatedObject> object = entry->second;
        const bool isMeant = which == kAll || object->IsInStore();
        if constexpr (std::is_same_v<T, DuplicatedObject>) {
            if (isMeant) work(*object);
        } else {
            if (isMeant && object->IsAKindOf(T::kFace.mClassID)) work(static_cast<T&>(*object));
        }
    }
}

// Makes the game's own objects leave before the station does.
class UserDOSubset : public SystemComponent {
public:
    UserDOSubset() : SystemComponent("UserDOs") { Initialize(); }

protected:
    bool BeginTermination() override { return false; } // that takes a while
    bool EndTermination() override;

private:
    bool ForceOut();
};

} // namespace Nimbrel
