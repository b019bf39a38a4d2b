#include "char/CharBonesBlender.h"

#include <algorithm>

const Messages<CharBonesBlender> CharBonesBlender::kMessages = {};

const Properties<CharBonesBlender> CharBonesBlender::kProperties = {
    {"dest", &CharBonesBlender::Dest, &CharBonesBlender::SetDest},
};

void CharBonesBlender::SetDest(CharBonesObject* dest) {
    if (dest == mDest || dest == this) return;
    mDest = dest;
    PassChannelsOn();
}

// Only when it lacks one: blenders may lead back to one another.
void CharBonesBlender::PassChannelsOn() {
    const auto lacks = [this](const Bone& bone) { return mDest->FindOffset(bone.name) < 0; };
    if (mDest && std::any_of(mBones.begin(), mBones.end(), lacks)) mDest->AddBones(mBones);
}

void CharBonesBlender::ReallocateInternal() {
    CharBonesAlloc::ReallocateInternal();
    SetWeights(0);
    PassChannelsOn();
}

void CharBonesBlender::Empty() {
    Zero();
    SetWeights(0);
}

void CharBonesBlender::Poll() {
    if (NumBones() == 0 || !mDest) return;
    Blend(*mDest);
    Empty();
}

void CharBonesBlender::PollDeps(std::list<Yrn::Object*>&, std::list<Yrn::Object*>& change) {
    change.push_back(mDest);
}

void CharBonesBlender::SyncFields(Record& record, int) {
    ObjPtr<CharBonesObject> dest(mDest);
    record(dest);
    SetDest(dest);
}
