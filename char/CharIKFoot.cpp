#include "char/CharIKFoot.h"

#include "char/Character.h"
#include "core/Record.h"
#include "core/Task.h"

const Messages<CharIKFoot> CharIKFoot::kMessages = {};

const Properties<CharIKFoot> CharIKFoot::kProperties = {
    {"other", &CharIKFoot::mOther},
    {"data", &CharIKFoot::mData},
    {"data_index", &CharIKFoot::mDataIndex},
};

void CharIKFoot::Enter() {
    CharIKHand::Enter();
    mState = kFree;
    mSpeed = 0;
}

bool CharIKFoot::Stands() const {
    const Vector3& data = mData->LocalXfm().v;
    const float parts[] = {data.x, data.y, data.z};
    return mDataIndex >= 0 && mDataIndex < 3 && parts[mDataIndex] > 0;
}

void CharIKFoot::Poll() {
    if (!mFinger || !mHand || !mData) return;
    const float seconds = TheTaskMgr.DeltaSeconds();
    const bool stands = Stands();
    const Transform foot = mFinger->WorldXfm();
    if (Figure() && Figure()->Teleported()) mState = kFree;

    Vector3 place = mPlace;
    if (mState == kFree) {
        place = foot.v;
        if (stands) {
            mPlantedPlace = place;
            mState = kPlanted;
        }
    }
    if (mState == kPlanted && !stands) mState = kReleasing;
    if (mState == kPlanted) place = StayNear(foot.v);
    if (mState == kReleasing && seconds > 0) place = CatchUp(foot.v, seconds);
    if (seconds > 0) mSpeed = Distance(place, mPlace) / seconds;
    mPlace = place;
    Reach(GoalAt({foot.m, place}), Weight());
}

// A planted foot may creep a little.
Vector3 CharIKFoot::StayNear(const Vector3& foot) const {
    constexpr float kCreep = 0.5f;
    Vector3 way = foot - mPlantedPlace;
    if (Length(way) > kCreep) way = WithLength(way, kCreep);
    way += mPlantedPlace;
    return way;
}

Vector3 CharIKFoot::CatchUp(const Vector3& foot, float seconds) {
    constexpr float kFastest = 100, kAcceleration = 800; // units a second
    Vector3 way = foot - mPlace;
    const float distance = Length(way);
    const float speed = std::min({distance / seconds, mSpeed + kAcceleration * seconds, kFastest});
    if (speed * seconds < distance)
        way *= speed * seconds / distance;
    else
        mState = kFree;
    way += mPlace;
    return way;
}

// ---- Records and copies

void CharIKFoot::SyncFields(Record& record, int revision) {
    record(mOther);
    if (revision > 4) return record(mData, mDataIndex);
    for (int old = 2; old <= revision; ++old) record.Skip<int>();
}
