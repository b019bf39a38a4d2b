#pragma once
// Keeps something at the same place of an imaginary rod between two others: a guitar's strap between chest
// and guitar. Every change of a setting takes the present pose as the one to keep.

#include "char/CharPollable.h"
#include "render/Trans.h"

class CharIKRod : public CharPollable {
    OBJECT_CLASS(CharIKRod, "CharIKRod");
    OBJECT_RECORD(CharIKRod, 2, Yrn::Object);

public:
    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void SyncBones(); // takes the present pose

private:
    bool ComputeRod(Transform& rod) const;

    ObjPtr<RndTransformable> mLeftEnd{this}, mRightEnd{this};
    float mDestPos = 0.5f;                    // 0 at the left end, 1 at the right one
    ObjPtr<RndTransformable> mSideAxis{this}; // whose z gives the rod's side; else it is the rod's direction
    bool mVertical = false;                   // the rod's x points down
    ObjPtr<RndTransformable> mDest{this};
    Transform mDestOffset; // from the rod
};
