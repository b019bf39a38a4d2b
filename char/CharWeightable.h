#pragma once
// A modifier whose effect can be faded in and out. Its weight is its own or that of another weightable, its
// weight owner, so that several modifiers fade together.

#include "core/ObjPtr.h"

class CharWeightable : public virtual Yrn::Object {
    OBJECT_CLASS(CharWeightable, "CharWeightable");

public:
    // The owner's stored weight: an owner's own owner plays no part.
    float Weight() const { return mWeightOwner->mWeight; }
    // Sets its own, whoever the owner is.
    virtual void SetWeight(float weight) { mWeight = weight; }
    float OwnWeight() const { return mWeight; }

    CharWeightable* WeightOwner() const { return mWeightOwner; }
    void SetWeightOwner(CharWeightable* owner) { mWeightOwner = owner ? owner : this; }

    void SyncRecord(Record& record) override; // the weight alone, without the object's own record
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

protected:
    float mWeight = 1; // 1 is the full effect, 0 none

private:
    ObjOwnerPtr<CharWeightable> mWeightOwner{this, this}; // never null
};
