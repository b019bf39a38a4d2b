#include "char/CharIKHead.h"

#include "char/Character.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "core/Task.h"

const Messages<CharIKHead> CharIKHead::kMessages = {};

const Properties<CharIKHead> CharIKHead::kProperties = {
    {"head", &CharIKHead::mHead, &CharIKHead::UpdatePoints},
    {"spine", &CharIKHead::mSpine, &CharIKHead::UpdatePoints},
    {"mouth", &CharIKHead::mMouth},
    {"target", &CharIKHead::mTarget},
    {"target_radius", &CharIKHead::mTargetRadius},
    {"head_mat", &CharIKHead::mHeadMat},
    {"offset", &CharIKHead::mOffset},
    {"offset_scale", &CharIKHead::mOffsetScale},
};

// The chain from the head down to the spine; none when the spine isn't below the head.
void CharIKHead::UpdatePoints() {
    mPointsDirty = false;
    mPoints.clear();
    const int steps = mHead && mSpine ? GenerationCount(mSpine, mHead) : 0;
    if (steps == 0) return;
    RndTransformable* bone = mHead;
    mTotalLength = 0;
    for (int i = 0; i <= steps; ++i) {
        const float length = Length(bone->LocalXfm().v);
        mPoints.push_back({ObjPtr<RndTransformable>(this, bone), {}, length, 0});
        mTotalLength += length;
        bone = bone->TransParent();
    }
    float left = mTotalLength;
    for (Point& point : mPoints) {
        point.fraction = mTotalLength > 0 ? left / mTotalLength : 0;
        left -= point.length;
    }
}

bool CharIKHead::Ready() const {
    if (!mHead || !mTarget || !mSpine || !mSpine->TransParent() || mPoints.empty() || mTotalLength <= 0)
        return false;
    for (const Point& point : mPoints)
        if (!point.bone) return false;
    return true;
}

void CharIKHead::Poll() {
    if (mPointsDirty) UpdatePoints();
    if (!Ready()) return;
    FollowHead();
    const float weight = Weight();
    if (weight == 0) return;
    const Yrn::Matrix3 headBefore = mHead->WorldXfm().m;
    const Vector3 way = FindWay(weight);
    PlacePoints(way);
    RestoreLengths();
    PosePoints(headBefore);
    if (!mOffset) return;
    mOffset->SetWorldPos(Scaled(way, mOffsetScale) + mOffset->WorldXfm().v);
}

void CharIKHead::FollowHead() {
    const Vector3 head = mHead->WorldXfm().v;
    if (Figure() && Figure()->Teleported())
        mSmoothHead = head;
    else if (TheTaskMgr.DeltaSeconds() > 0)
        Interp(mSmoothHead, head, 0.5f, mSmoothHead);
}

// From the head to where it goes: no farther than the chain reaches.
Vector3 CharIKHead::FindWay(float weight) const {
    const Vector3 head = mHead->WorldXfm().v, root = mSpine->TransParent()->WorldXfm().v;
    Vector3 target = mTarget->WorldXfm().v, lead, way;
    lead = head - mSmoothHead;
    lead = WithLength(lead, std::min(mTargetRadius * weight, Length(lead)));
    target += lead;
    Interp(head, target, weight, target);
    way = target - root;
    if (Length(way) > mTotalLength) way = WithLength(way, mTotalLength);
    way += root;
    way -= head;
    return way;
}

void CharIKHead::PlacePoints(const Vector3& way) {
    for (Point& point : mPoints) point.position = point.bone->WorldXfm().v + way * point.fraction;
}

// From the head down, each point moves along with the corrections above it. Then most of that is taken back
// at the spine, and little near the head.
void CharIKHead::RestoreLengths() {
    Vector3 correction;
    for (std::size_t i = 1; i < mPoints.size(); ++i) {
        const Point& above = mPoints[i - 1];
        mPoints[i].position += correction;
        Vector3 stretch = mPoints[i].position - above.position;
        correction -= stretch;
        stretch = WithLength(stretch, above.length);
        correction += stretch;
        mPoints[i].position = above.position + stretch;
    }
    for (std::size_t i = 1; i < mPoints.size(); ++i)
        mPoints[i].position += correction * (mPoints[i].fraction - 1);
}

void CharIKHead::PosePoints(const Yrn::Matrix3& headBefore) {
    for (std::size_t i = mPoints.size(); i-- > 0;) {
        RndTransformable& bone = *mPoints[i].bone;
        Transform place = bone.WorldXfm();
        place.v = mPoints[i].position;
        if (i > 0) {
            Vector3 pointsAt, wanted;
            Multiply(mPoints[i - 1].bone->LocalXfm().v, place.m, pointsAt);
            wanted = mPoints[i - 1].position - mPoints[i].position;
            Yrn::Quat turn;
            Yrn::Matrix3 axes;
            MakeRotQuat(pointsAt, wanted, turn);
            MakeRotMatrix(turn, axes);
            Multiply(place.m, axes, place.m);
        } else {
            Interp(place.m, headBefore, mHeadMat, place.m);
        }
        bone.SetWorldXfm(place);
    }
}

void CharIKHead::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.insert(changedBy.end(), {mMouth, mHead, mTarget});
    if (mHead && mSpine && GenerationCount(mSpine, mHead) > 0) {
        for (RndTransformable* bone = mHead; bone != mSpine; bone = bone->TransParent())
            change.push_back(bone);
        change.push_back(mSpine);
    }
    change.push_back(mOffset);
}

void CharIKHead::SyncFields(Record& record, int revision) {
    record(mHead, mSpine, mMouth, mTarget);
    if (revision > 1) record(mTargetRadius, mHeadMat);
    if (revision > 2) record(mOffset, mOffsetScale);
    mPointsDirty = mPointsDirty || record.Loading();
}
