#include "char/CharIKScale.h"

#include "core/Record.h"

const Messages<CharIKScale> CharIKScale::kMessages = {
    {"capture_before", &CharIKScale::CaptureBefore},
    {"capture_after", &CharIKScale::CaptureAfter},
};

const Properties<CharIKScale> CharIKScale::kProperties = {
    {"dest", &CharIKScale::mDest},
    {"scale", &CharIKScale::mScale},
    {"secondary_targets", &CharIKScale::mSecondaryTargets},
    {"bottom_height", &CharIKScale::mBottomHeight},
    {"top_height", &CharIKScale::mTopHeight},
    {"auto_weight", &CharIKScale::mAutoWeight},
};

void CharIKScale::CaptureBefore() {
    if (mDest) mScale = mDest->LocalXfm().v.z;
}

void CharIKScale::CaptureAfter() {
    if (mDest) mScale = mScale == 0 ? 1 : mDest->LocalXfm().v.z / mScale;
}

float CharIKScale::FindWeight() const {
    if (!mAutoWeight) return Weight();
    const float height = mDest->LocalXfm().v.z;
    if (height < mBottomHeight) return 0;
    return height >= mTopHeight ? 1 : (height - mBottomHeight) / (mTopHeight - mBottomHeight);
}

Vector3 CharIKScale::Stretched(float weight) const {
    Vector3 place = mDest->LocalXfm().v;
    place.z *= 1 + weight * (mScale - 1);
    Multiply(place, mDest->TransParent()->WorldXfm(), place);
    return place;
}

void CharIKScale::Poll() {
    if (!mDest || !mDest->TransParent()) return;
    const Vector3 place = Stretched(FindWeight());
    const Vector3 heldBack = Stretched(1) - place;
    mDest->SetWorldPos(place);
    for (RndTransformable* const target : mSecondaryTargets) {
        if (!target) continue;
        const Vector3 moved = target->WorldXfm().v + heldBack;
        target->SetWorldPos(moved);
    }
}

void CharIKScale::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    change.push_back(mDest);
    for (RndTransformable* const target : mSecondaryTargets) change.push_back(target);
    changedBy.push_back(mDest);
}

void CharIKScale::SyncFields(Record& record, int revision) {
    record(mDest, mScale);
    if (revision > 1) record(mSecondaryTargets);
    if (revision > 2) record(mAutoWeight, mBottomHeight, mTopHeight);
}
