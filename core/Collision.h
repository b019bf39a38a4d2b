#pragma once
// Convex shapes for collision: each knows its centre and, for any direction, its farthest point that way, in
// its own space. The search for intersections that asks them belongs to the characters.

#include "core/Geo.h"
#include "core/Object.h"

class Collideable : public virtual Yrn::Object {
public:
    enum Type { kCapsule = 1, kCylinder = 2 };

    virtual Vector3 GetLocalCenter() const = 0;
    virtual Vector3 GetLocalSupport(const Vector3& dir) const = 0;

    const Type mKind;

protected:
    explicit Collideable(Type kind) : mKind(kind) {}
};

// A segment swept by a sphere.
class CollideableCapsule : public Collideable {
    OBJECT_CLASS(CollideableCapsule, "CollideableCapsule");

public:
    CollideableCapsule() : Collideable(kCapsule) {}

    const Vector3& P1() const { return mP1; } // of a stick, its tip

    Vector3 GetLocalCenter() const override;
    Vector3 GetLocalSupport(const Vector3& dir) const override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void Swap();

    Vector3 mP0, mP1;
    float mRadius = 0;
};

class CollideableCylinder : public Collideable {
    OBJECT_CLASS(CollideableCylinder, "CollideableCylinder");

public:
    CollideableCylinder() : Collideable(kCylinder) {}

    void SetAxis(const Vector3& axis) { mAxis = Normalized(axis); }

    Vector3 GetLocalCenter() const override { return mCenter; }
    Vector3 GetLocalSupport(const Vector3& dir) const override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    Vector3 mCenter, mAxis; // the axis has length 1
    float mRadius = 0, mHalfLength = 0;
};

// Lets files and scripts create the shapes by name.
void CollisionInit();
