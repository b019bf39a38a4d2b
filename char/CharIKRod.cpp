#include "char/CharIKRod.h"

#include "core/Record.h"

const Messages<CharIKRod> CharIKRod::kMessages = {};

const Properties<CharIKRod> CharIKRod::kProperties = {
    {"left_end", &CharIKRod::mLeftEnd, &CharIKRod::SyncBones},
    {"right_end", &CharIKRod::mRightEnd, &CharIKRod::SyncBones},
    {"dest_pos", &CharIKRod::mDestPos, &CharIKRod::SyncBones},
    {"side_axis", &CharIKRod::mSideAxis, &CharIKRod::SyncBones},
    {"vertical", &CharIKRod::mVertical, &CharIKRod::SyncBones},
    {"dest", &CharIKRod::mDest, &CharIKRod::SyncBones},
};

// False without both ends, or where the rod has no side.
bool CharIKRod::ComputeRod(Transform& rod) const {
    if (!mDest || !mLeftEnd || !mRightEnd) return false;
    const Transform &left = mLeftEnd->WorldXfm(), &right = mRightEnd->WorldXfm();
    Interp(left.v, right.v, mDestPos, rod.v);
    rod.m.x = {0, 0, -1};
    if (!mVertical) {
        Interp(left.m.x, right.m.x, mDestPos, rod.m.x);
        rod.m.x = Normalized(rod.m.x);
    }
    if (mSideAxis)
        rod.m.z = mSideAxis->WorldXfm().m.z;
    else
        rod.m.z = left.v - right.v;
    rod.m.y = Cross(rod.m.z, rod.m.x);
    if (LengthSquared(rod.m.y) < 1e-12f) return false;
    rod.m.y = Normalized(rod.m.y);
    rod.m.z = Cross(rod.m.x, rod.m.y);
    return true;
}

void CharIKRod::SyncBones() {
    Transform rod;
    if (!ComputeRod(rod)) return;
    Invert(rod, rod);
    Multiply(mDest->WorldXfm(), rod, mDestOffset);
}

void CharIKRod::Poll() {
    Transform rod;
    if (!ComputeRod(rod)) return;
    Multiply(mDestOffset, rod, rod);
    mDest->SetWorldXfm(rod);
}

void CharIKRod::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    change.push_back(mDest);
    changedBy.insert(changedBy.end(), {mLeftEnd, mRightEnd, mSideAxis});
}

void CharIKRod::SyncFields(Record& record, int /*revision*/) {
    record(mLeftEnd, mRightEnd, mDestPos, mSideAxis, mVertical, mDest, mDestOffset);
}
