#pragma once
// Lets a loose sleeve swing under the arm: a bone hangs like a pendulum from its parent, which is posed with
// the arm. A second one hangs along without swinging to the side.

#include "char/CharPollable.h"
#include "render/Draw.h"
#include "render/Trans.h"

class CharSleeve : public RndHighlightable, public CharPollable {
    OBJECT_CLASS(CharSleeve, "CharSleeve");
    OBJECT_RECORD(CharSleeve, 0, Yrn::Object);

public:
    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void Highlight() override {}

private:
    void Hang(float length);
    void Swing(const Transform& pivot, float length);
    static void Pose(RndTransformable& sleeve, const Transform& pivot, const Vector3& way);

    ObjPtr<RndTransformable> mSleeve{this}, mTopSleeve{this};
    float mInertia = 0.5f; // how much of its speed it keeps
    float mGravity = 1;
    float mRange = 0;                     // how far it swings along the pivot's x
    float mNegLength = 0, mPosLength = 0; // how much shorter and longer than at rest it may get
    float mStiffness = 0.02f;             // the way back to rest in a sixtieth of a second

    Vector3 mBob, mLastBob; // in the world
    float mLastSeconds = 0; // between them
};
