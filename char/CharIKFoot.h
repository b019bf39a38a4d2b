#pragma once
// Keeps a foot where it touched down while the animation slides it, and lets it catch up when it lifts. Clips
// say whether it stands: a part of a bone's position, above 0 while the foot is down.

#include "char/CharIKHand.h"

class CharIKFoot : public CharIKHand {
    OBJECT_CLASS(CharIKFoot, "CharIKFoot", CharIKHand);
    OBJECT_RECORD(CharIKFoot, 5, CharIKHand);

public:
    void Poll() override;
    void Enter() override;

private:
    enum State { kFree, kPlanted, kReleasing };

    bool Stands() const;
    Vector3 StayNear(const Vector3& foot) const;
    Vector3 CatchUp(const Vector3& foot, float seconds);

    ObjPtr<CharIKFoot> mOther{this}; // the other foot's
    ObjPtr<RndTransformable> mData{this};
    int mDataIndex = 0; // x, y or z of the data's position

    State mState = kFree;
    Vector3 mPlace;        // of the foot, in the last frame
    Vector3 mPlantedPlace; // where it touched down
    float mSpeed = 0;      // units a second
};
