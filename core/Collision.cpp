#include "core/Collision.h"

#include "core/Record.h"

#include <utility>

const Messages<CollideableCapsule> CollideableCapsule::kMessages = {
    {"swap", &CollideableCapsule::Swap},
};
const Properties<CollideableCapsule> CollideableCapsule::kProperties = {
    {"p0", &CollideableCapsule::mP0},
    {"p1", &CollideableCapsule::mP1},
    {"radius", &CollideableCapsule::mRadius},
};

const Messages<CollideableCylinder> CollideableCylinder::kMessages = {};
const Properties<CollideableCylinder> CollideableCylinder::kProperties = {
    {"center", &CollideableCylinder::mCenter},
    {"half_length", &CollideableCylinder::mHalfLength},
    {"radius", &CollideableCylinder::mRadius},
};

void CollisionInit() {
    Yrn::Object::Register<CollideableCapsule>();
    Yrn::Object::Register<CollideableCylinder>();
}

// ---- Capsule

void CollideableCapsule::Swap() { std::swap(mP0, mP1); }

Vector3 CollideableCapsule::GetLocalCenter() const {
    Vector3 center;
    Interp(mP0, mP1, 0.5f, center);
    return center;
}

Vector3 CollideableCapsule::GetLocalSupport(const Vector3& dir) const {
    const Vector3 along = mP1 - mP0;
    Vector3 support = WithLength(dir, mRadius);
    support += Dot(dir, along) > 0 ? mP1 : mP0;
    return support;
}

// The shapes' records leave out what every other object's begins with, and read all revisions alike.
void CollideableCapsule::SyncRecord(Record& record) {
    int revision = 1;
    record(revision, mP0, mP1, mRadius);
}

void CollideableCapsule::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    if (const auto* other = dynamic_cast<const CollideableCapsule*>(from))
        Record::CopyFields(*other, *this, [](auto& each, Record& record) { each.SyncRecord(record); });
}

// ---- Cylinder

// The rim of the end that the direction points to; the middle of that end for a direction along the axis.
Vector3 CollideableCylinder::GetLocalSupport(const Vector3& dir) const {
    const float end = Dot(dir, mAxis) > 0 ? mHalfLength : -mHalfLength;
    Vector3 rim;
    Vector3 cap = mCenter + mAxis * end;
    rim = dir + mAxis * -Dot(dir, mAxis); // dir's part across the axis
    rim = WithLength(rim, mRadius);
    cap += rim;
    return cap;
}

void CollideableCylinder::SyncRecord(Record& record) {
    int revision = 1;
    record(revision, mCenter, mRadius, mAxis, mHalfLength);
}

void CollideableCylinder::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    if (const auto* other = dynamic_cast<const CollideableCylinder*>(from))
        Record::CopyFields(*other, *this, [](auto& each, Record& record) { each.SyncRecord(record); });
}
