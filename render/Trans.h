#pragma once
// What has a place in the world: a transform relative to a parent, and a world transform that is computed
// when somebody asks. A constraint replaces part of that rule, to keep an object upright or turned to the
// camera.
//
// A parent knows its children and marks them when it moves. Whatever stands below an object whose place
// depends on the camera is computed anew each time.

#include "core/Geo.h"
#include "core/ObjPtr.h"

#include <cstdint>
#include <vector>

class RndTransformable : public virtual Yrn::Object {
    OBJECT_CLASS(RndTransformable, "Trans");

public:
    enum Constraint : int {
        kConstraintNone,
        kConstraintLocalRotate,      // the parent moves it but does not turn it
        kConstraintParentWorld,      // stands exactly where its parent does
        kConstraintLookAtTarget,     // y points at the target
        kConstraintShadowTarget,     // flattened onto the target's plane, whose normal is the target's z
        kConstraintBillboardZ,       // y turns to the camera about its own z
        kConstraintBillboardXZ,      // y points at the camera, x stays level
        kConstraintBillboardXYZ,     // y points at the camera, z is the camera's
        kConstraintFastBillboardXYZ, // turned as the camera is
    };

    static constexpr int kMaxGenerations = 256; // in one line: the stack must be able to follow it

    ~RndTransformable() override;

    const Transform& LocalXfm() const { return mLocalXfm; }
    // For writing into it; call SetDirty afterwards.
    Transform& DirtyLocalXfm() { return SetDirty(), mLocalXfm; }
    void SetLocalXfm(const Transform& xfm) { DirtyLocalXfm() = xfm; }
    void SetLocalPos(const Vector3& position) { DirtyLocalXfm().v = position; }
    void SetLocalRot(const Yrn::Matrix3& rotation) { DirtyLocalXfm().m = rotation; }

    const Transform& WorldXfm();
    // Puts it somewhere for now: the local transform stays and rules again after the next change.
    void SetWorldXfm(const Transform& xfm);
    void SetWorldPos(const Vector3& position);
    void SetDirty();
    bool IsDirty() const { return mDirty; }

    RndTransformable* TransParent() const { return mParent; }
    // With `keepWorld` the local transform changes, so that it stays where it is. Nothing happens where it
    // would stand below itself, or in too long a line.
    void SetTransParent(RndTransformable* parent, bool keepWorld);
    const std::vector<RndTransformable*>& TransChildren() const { return mChildren; }

    Constraint TransConstraint() const { return mConstraint; }
    RndTransformable* TransTarget() const { return mTarget; }
    void SetTransConstraint(Constraint constraint, RndTransformable* target, bool preserveScale);
    // Whether its place may change although nothing marked it.
    bool HasDynamicConstraint() const;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

protected:
    // The world transform was written.
    virtual void UpdatedWorldXfm() {}

    Transform mLocalXfm;
    Transform mWorldXfm;

private:
    bool StandsAlone() const;
    void SetParentHere(RndTransformable* parent) { SetTransParent(parent, false); }
    const Transform& Place();
    void ApplyConstraint();
    void TurnTo(const Vector3& target, const Vector3& up);
    void FlattenOnto(const Transform& plane);
    bool FitsBelow(const RndTransformable& parent) const;
    int Generations() const; // itself, and the longest line below it

    // Registered with its target as the owner itself, whose Replace moves the children's lists along.
    ObjOwnerPtr<RndTransformable> mParent{this};
    std::vector<RndTransformable*> mChildren;
    ObjPtr<RndTransformable> mTarget{this};
    Constraint mConstraint = kConstraintNone;
    bool mPreserveScale = false;
    bool mDirty = true;
    uint64_t mPlacedFor = 0; // the question for which the world transform was computed last
};

// The number of steps up from the descendant to the ancestor; 0 when it is none.
int GenerationCount(const RndTransformable* ancestor, const RndTransformable* descendant);
