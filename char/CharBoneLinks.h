#pragma once
// Modifiers that place a figure's secondary bones by its animated ones, anew in each frame: a blend of
// several, an offset, a copy, and a box that others may not leave.

#include "char/CharPollable.h"
#include "core/ObjPtrList.h"
#include "render/Trans.h"

// Turns a bone as a blend of others is turned, and if wanted moves it there: a shoulder pad between chest and
// arm.
class CharBlendBone : public CharPollable {
    OBJECT_CLASS(CharBlendBone, "CharBlendBone");
    OBJECT_RECORD(CharBlendBone, 2, Yrn::Object);

public:
    struct BoneEntry {
        ObjOwnerPtr<RndTransformable> bone;
        float weight = 0; // below 0 the inverse rotation counts

        explicit BoneEntry(Yrn::Object* owner) : bone(owner) {}
    };

    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    ObjPtr<RndTransformable> mDest{this};
    ObjVector<BoneEntry> mBones{this};
    bool mPos = false; // blends places too
};

// Moves a bone on from where clips put it, in the space of its parent.
class CharBoneOffset : public CharPollable {
    OBJECT_CLASS(CharBoneOffset, "CharBoneOffset");
    OBJECT_RECORD(CharBoneOffset, 1, Yrn::Object);

public:
    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

private:
    ObjPtr<RndTransformable> mDest{this};
    Vector3 mOffset;
};

// Gives a bone the local transform of another.
class CharTransCopy : public CharPollable {
    OBJECT_CLASS(CharTransCopy, "CharTransCopy", RndPollable);
    OBJECT_RECORD(CharTransCopy, 1, Yrn::Object);

public:
    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

private:
    ObjPtr<RndTransformable> mSrc{this}, mDest{this};
};

// Keeps bones in a box that stands about another bone, along the world's axes: a coat's hem above the floor.
class CharPosConstraint : public CharPollable {
    OBJECT_CLASS(CharPosConstraint, "CharPosConstraint");
    OBJECT_RECORD(CharPosConstraint, 2, Yrn::Object);

public:
    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

private:
    ObjPtr<RndTransformable> mSource{this};
    ObjPtrList<RndTransformable> mTargets{this};
    Box mBox{{1, 1, 1}, {-1, -1, -1}}; // an axis whose ends are crossed is free
};
