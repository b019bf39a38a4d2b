#include "render/TriggerGroup.h"

#include "core/Msg.h"
#include "core/Record.h"
#include "render/Visit.h"

namespace {

constexpr int kTriggerGroupRevision = 1;

} // namespace

const Messages<RndTriggerGroup> RndTriggerGroup::kMessages = {
    {"trigger", &RndTriggerGroup::FireGroupTrigger}};
const Properties<RndTriggerGroup> RndTriggerGroup::kProperties = {{"triggers", &RndTriggerGroup::mTriggers}};

// A trigger may take itself or others out of the group.
void RndTriggerGroup::FireGroupTrigger() {
    const Visit visit(*this, Visit::kEndCircles);
    if (visit.Refused()) return;
    ObjPtrList<Yrn::Object> triggers(mTriggers);
    while (!triggers.empty()) {
        Yrn::Object* const trigger = triggers.front();
        triggers.erase(triggers.begin());
        if (trigger) trigger->Send(Message("trigger"));
    }
}

void RndTriggerGroup::SyncRecord(Record& record) {
    record.Revision(kTriggerGroupRevision);
    Yrn::Object::SyncRecord(record);
    record(mTriggers);
}

void RndTriggerGroup::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const RndTriggerGroup*>(from);
    if (other && type != kCopyPartial) mTriggers = other->mTriggers;
}
