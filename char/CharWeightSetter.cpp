#include "char/CharWeightSetter.h"

#include "core/Task.h"

const Messages<CharWeightSetter> CharWeightSetter::kMessages = {};

const Properties<CharWeightSetter> CharWeightSetter::kProperties = {
    {"base", &CharWeightSetter::mBase},
    {"driver", &CharWeightSetter::mDriver},
    {"min_weight", &CharWeightSetter::mMinWeight},
    {"flags", &CharWeightSetter::mFlags},
    {"offset", &CharWeightSetter::mOffset},
    {"scale", &CharWeightSetter::mScale},
    {"base_weight", &CharWeightSetter::mBaseWeight},
    {"beats_per_weight", &CharWeightSetter::mBeatsPerWeight},
};

void CharWeightSetter::Poll() {
    if (mDriver)
        mBaseWeight = mOffset + mScale * mDriver->EvaluateFlags(mFlags);
    else if (mBase)
        mBaseWeight = mOffset + mScale * mBase->Weight();
    if (mMinWeight) MinEq(mBaseWeight, mMinWeight->Weight());

    if (mBeatsPerWeight <= 0) {
        mWeight = mBaseWeight;
        return;
    }
    const float step = TheTaskMgr.DeltaBeat() / mBeatsPerWeight;
    if (step > 0) mWeight += Clamp(-step, step, mBaseWeight - mWeight);
}

// It runs before everybody who follows its weight.
void CharWeightSetter::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.insert(changedBy.end(), {mDriver.Object(), mBase.Object(), mMinWeight.Object()});
    for (ObjRef* const ref : Refs()) {
        auto* const follower = dynamic_cast<CharWeightable*>(ref->RefOwner());
        if (follower && follower->WeightOwner() == this) change.push_back(follower);
    }
}

void CharWeightSetter::SyncRecord(Record& record) {
    const int revision = record.Revision(7);
    Yrn::Object::SyncRecord(record);
    if (revision > 1) CharWeightable::SyncRecord(record);
    SyncFields(record, revision);
}

void CharWeightSetter::SyncFields(Record& record, int revision) {
    record(mDriver, mFlags);
    if (revision > 3) {
        record(mOffset, mScale);
    } else {
        bool complement = false;
        if (revision == 3) record(complement);
        mOffset = complement ? 1.0f : 0.0f;
        mScale = complement ? -1.0f : 1.0f;
    }
    if (revision < 2) LoadOldFollowers(record.Stream());
    if (revision > 4) {
        record(mBaseWeight, mBeatsPerWeight);
    } else {
        mBaseWeight = mWeight;
        mBeatsPerWeight = 0;
    }
    if (revision > 5) record(mBase);
    if (revision > 6) record(mMinWeight);
}

// The setter once knew them, and not they the setter.
void CharWeightSetter::LoadOldFollowers(BinStream& stream) {
    ObjPtrList<CharWeightable> followers(this);
    stream >> followers;
    for (CharWeightable* const follower : followers) follower->SetWeightOwner(this);
}
