#pragma once
// Triggers that are fired together.

#include "core/ObjPtrList.h"

class RndTriggerGroup : public virtual Yrn::Object {
    OBJECT_CLASS(RndTriggerGroup, "TriggerGroup");

public:
    const ObjPtrList<Yrn::Object>& Triggers() const { return mTriggers; }
    void FireGroupTrigger();

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    ObjPtrList<Yrn::Object> mTriggers{this};
};
