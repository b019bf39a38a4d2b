#include "char/CharSleeve.h"

#include "char/Character.h"
#include "core/Record.h"
#include "core/Task.h"

const Messages<CharSleeve> CharSleeve::kMessages = {};
const Properties<CharSleeve> CharSleeve::kProperties = {
    {"sleeve", &CharSleeve::mSleeve},        {"top_sleeve", &CharSleeve::mTopSleeve},
    {"inertia", &CharSleeve::mInertia},      {"gravity", &CharSleeve::mGravity},
    {"range", &CharSleeve::mRange},          {"neg_length", &CharSleeve::mNegLength},
    {"pos_length", &CharSleeve::mPosLength}, {"stiffness", &CharSleeve::mStiffness},
};

void CharSleeve::Poll() {
    RndTransformable* const parent = mSleeve ? mSleeve->TransParent() : nullptr;
    if (!parent) return;
    const Transform pivot = parent->WorldXfm();
    const float length = std::fabs(mSleeve->LocalXfm().v.z);
    const bool teleported = Figure() && Figure()->Teleported();
    if (teleported) Hang(length + mPosLength);
    Swing(pivot, length);
    if (teleported) mLastBob = mBob;

    Vector3 way = mBob - pivot.v;
    Pose(*mSleeve, pivot, way);
    if (!mTopSleeve) return;
    way += pivot.m.x * -Dot(way, pivot.m.x);
    Pose(*mTopSleeve, pivot, way);
}

// Straight down from where the clips have the sleeve, as far as the range allows.
void CharSleeve::Hang(float length) {
    const Transform& pivot = mSleeve->TransParent()->WorldXfm();
    Vector3 down(0, 0, -length), anchor, way;
    const float aside = Dot(down, pivot.m.x), allowed = Clamp(-mRange, mRange, aside);
    down += pivot.m.x * (allowed - aside);
    anchor = pivot.v + pivot.m.x * allowed;
    way = mSleeve->WorldXfm().v + down;
    way -= anchor;
    way = WithLength(way, length);
    mBob = anchor + way;
    mLastBob = mBob;
    mLastSeconds = 0;
}

void CharSleeve::Swing(const Transform& pivot, float length) {
    constexpr float kGravity = 3.8582678f; // inches, for a step of a sixtieth of a second
    const float seconds = TheTaskMgr.DeltaSeconds(), frames = 60 * seconds;
    const float stiffness = 1 - std::pow(1 - mStiffness, frames * frames);
    Vector3 bob = mBob, way;
    if (mLastSeconds > 0 && seconds > 0) {
        way = mBob - mLastBob;
        bob += way * (mInertia * seconds / mLastSeconds);
    }
    bob.z -= kGravity * mGravity * seconds * frames;

    way = bob - pivot.v;
    const float aside = Dot(way, pivot.m.x);
    way += pivot.m.x * (Clamp(-mRange, mRange, aside * (1 - stiffness)) - aside);
    const float now = Length(way);
    way = WithLength(way, Clamp(length - mNegLength, length + mPosLength, Interp(now, length, stiffness)));
    mLastBob = mBob;
    mLastSeconds = seconds;
    mBob = pivot.v + way;
}

// z points back at the pivot. Where nothing says which way x lies, the bone stays turned as it is.
void CharSleeve::Pose(RndTransformable& sleeve, const Transform& pivot, const Vector3& way) {
    Transform place = sleeve.WorldXfm();
    const Vector3 up = way * -1;
    const Vector3 side = Cross(up, pivot.m.x);
    if (LengthSquared(side) > 0) {
        place.m.z = Normalized(up);
        place.m.y = Normalized(side);
        place.m.x = Cross(place.m.y, place.m.z);
    }
    place.v = pivot.v + way;
    sleeve.SetWorldXfm(place);
}

void CharSleeve::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    if (!mSleeve) return;
    changedBy.push_back(mSleeve->TransParent());
    change.insert(change.end(), {mSleeve, mTopSleeve});
}

void CharSleeve::SyncFields(Record& record, int /*revision*/) {
    record(mSleeve, mTopSleeve, mInertia, mGravity, mStiffness, mRange, mNegLength, mPosLength);
}
