#pragma once
// Moves a head to its target by bending the whole spine: each bone takes a share of the way, the lengths
// between them are restored, and each is turned to point at the next. So a singer leans to the microphone.

#include "char/CharPollable.h"
#include "char/CharWeightable.h"
#include "render/Draw.h"
#include "render/Trans.h"

#include <vector>

class CharIKHead : public RndHighlightable, public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharIKHead, "CharIKHead", CharWeightable);
    OBJECT_RECORD(CharIKHead, 3, Yrn::Object, CharWeightable);

public:
    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void Highlight() override {}

    void Replace(Yrn::Object* from, Yrn::Object* to) override { CharWeightable::Replace(from, to); }

private:
    // A bone of the chain, the head first.
    struct Point {
        ObjPtr<RndTransformable> bone;
        Vector3 position;   // where it goes in this frame
        float length = 0;   // from its parent
        float fraction = 0; // its share of the head's way
    };

    void UpdatePoints();
    bool Ready() const;
    void FollowHead();
    Vector3 FindWay(float weight) const;
    void PlacePoints(const Vector3& way);
    void RestoreLengths();
    void PosePoints(const Yrn::Matrix3& headBefore);

    ObjPtr<RndTransformable> mHead{this};
    ObjPtr<RndTransformable> mSpine{this}; // the last bone that moves; what it hangs on stays
    ObjPtr<RndTransformable> mMouth{this}; // only told as being read
    ObjPtr<RndTransformable> mTarget{this};
    float mTargetRadius = 0.75f;            // how far the head's own movement may push the target on
    float mHeadMat = 0.5f;                  // how much of its own orientation the head keeps
    ObjPtr<RndTransformable> mOffset{this}; // what is moved along with the head, axis by axis
    Vector3 mOffsetScale{1, 1, 1};

    std::vector<Point> mPoints;
    bool mPointsDirty = true;
    float mTotalLength = 0;
    Vector3 mSmoothHead; // lags behind the head
};
