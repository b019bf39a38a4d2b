#pragma once
// Fires triggers at points of a timeline: sparks at the end of a camera's way, or a door that opens with a
// film. Whatever sets its frame fires the keys that were passed since the last time.

#include "core/ObjPtrList.h"
#include "render/Anim.h"
#include "render/EventTrigger.h"

class EventAnim : public RndAnimatable {
    OBJECT_CLASS(EventAnim, "EventAnim", RndAnimatable);
    OBJECT_RECORD(EventAnim, 0, Yrn::Object, RndAnimatable);

public:
    // A trigger, and the directory that it is in. Without both nothing happens.
    struct EventCall {
        explicit EventCall(Yrn::Object* anim) : mDir(anim), mEvent(anim) {}
        void SyncRecord(Record& record);
        ObjPtr<ObjectDir> mDir;
        ObjPtr<EventTrigger> mEvent;
    };
    struct KeyFrame {
        explicit KeyFrame(Yrn::Object* anim) : mEvents(anim) {}
        void SyncRecord(Record& record);
        float mTime = 0;
        ObjList<EventCall> mEvents;
    };

    // Backwards nothing fires. A key at the very frame where the last call ended fires again.
    void SetFrame(float frame, float blend) override;
    float EndFrame() override { return mKeys.empty() ? 0 : mKeys.back().mTime; }
    void RefreshKeys(); // into their order, after a change of times

private:
    static bool SyncKeys(EventAnim& anim, DataNode& value, DataArray* path, int index, PropOp op);

    ObjList<KeyFrame> mKeys{this}; // by time
    float mLastFrame = 0;
};

bool PropSync(EventAnim::EventCall& call, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(EventAnim::KeyFrame& key, DataNode& value, DataArray* path, int index, PropOp op);
