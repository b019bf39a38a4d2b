#include "world/EventAnim.h"

#include "world/RecordLists.h"

const Messages<EventAnim> EventAnim::kMessages = {};
const Properties<EventAnim> EventAnim::kProperties = {{"keys", SyncKeys}};

namespace {

const Properties<EventAnim::EventCall> kCallProperties = {
    {"dir", &EventAnim::EventCall::mDir},
    {"event", &EventAnim::EventCall::mEvent},
};
const Properties<EventAnim::KeyFrame> kKeyProperties = {
    {"time", &EventAnim::KeyFrame::mTime},
    {"events", &EventAnim::KeyFrame::mEvents},
};

} // namespace

bool PropSync(EventAnim::EventCall& call, DataNode& value, DataArray* path, int index, PropOp op) {
    return kCallProperties.Sync(call, value, path, index, op);
}
bool PropSync(EventAnim::KeyFrame& key, DataNode& value, DataArray* path, int index, PropOp op) {
    return kKeyProperties.Sync(key, value, path, index, op);
}

// A new key stays where it was inserted until it gets its time.
bool EventAnim::SyncKeys(EventAnim& anim, DataNode& value, DataArray* path, int index, PropOp op) {
    const bool found = PropSync(anim.mKeys, value, path, index, op);
    if (op == kPropSet) anim.RefreshKeys();
    return found;
}

void EventAnim::RefreshKeys() {
    mKeys.sort([](const KeyFrame& a, const KeyFrame& b) { return a.mTime < b.mTime; });
}

void EventAnim::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    const float from = std::exchange(mLastFrame, frame);
    ObjPtrList<EventTrigger> passed(nullptr); // triggers may change the keys, or each other
    for (const KeyFrame& key : mKeys) {
        if (key.mTime > frame) break;
        if (key.mTime < from) continue;
        for (const EventCall& call : key.mEvents)
            if (call.mDir && call.mEvent) passed.push_back(call.mEvent);
    }
    while (!passed.empty()) {
        EventTrigger* const trigger = passed.front();
        passed.erase(passed.begin());
        trigger->Trigger();
    }
}

void EventAnim::EventCall::SyncRecord(Record& record) {
    record(mDir);
    if (record.Saving())
        record(mEvent);
    else
        mEvent.Load(record.Stream(), true, mDir);
}

void EventAnim::KeyFrame::SyncRecord(Record& record) {
    record(mTime);
    SyncElements(record, mEvents);
}

void EventAnim::SyncFields(Record& record, int) { SyncElements(record, mKeys); }
