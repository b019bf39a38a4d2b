#pragma once
// A mark on the stage: where a figure stands and which way it faces, with the room around it that it may use.
// A figure that is placed on one keeps to that room while its clips move it about. All waypoints of the
// program are in one list, which scripts search.

#include "core/ObjPtrList.h"
#include "render/Draw.h"
#include "render/Trans.h"

class Waypoint : public RndDrawable, public RndTransformable {
    OBJECT_CLASS(Waypoint, "Waypoint", RndDrawable, RndTransformable);
    OBJECT_RECORD(Waypoint, 4, Yrn::Object, RndDrawable, RndTransformable);

public:
    static void Init();

    Waypoint();
    ~Waypoint() override;

    // The first one with any of the flags, and the one that is nearest to a place.
    static Waypoint* Find(int flags);
    static Waypoint* FindNearest(const Vector3& position, int flags);

    int Flags() const { return mFlags; }
    void SetFlags(int flags) { mFlags = flags; }
    void SetRadius(float radius, float yRadius) { mRadius = radius, mYRadius = yRadius; }
    void SetAngleRadius(float radians) { mAngleRadius = radians; }
    void SetStrictDeltas(float radius, float radians) {
        mStrictRadiusDelta = radius;
        mStrictAngleDelta = radians;
    }

    // The shortest way back into the room, level or in the waypoint's own plane, and the shortest turn about
    // z back to a heading that it allows. Both are zero inside.
    Vector3 ShapeDelta(const Vector3& position) { return ShapeDelta(position, mRadius, mYRadius); }
    float ShapeDelta(float heading) { return AngleDelta(heading, mAngleRadius); }
    // Beyond the strict limits a figure is put back at once.
    void Constrain(Transform& place);

    void Replace(Yrn::Object* from, Yrn::Object* to) override;
    void Highlight() override { RndDrawable::Highlight(); }

private:
    Vector3 ShapeDelta(const Vector3& position, float radius, float yRadius);
    float AngleDelta(float heading, float range);

    int mFlags = 0;
    float mRadius = 12;     // of a circle; with a y radius half the width of a rectangle
    float mYRadius = 0;     // above 0: half its depth
    float mAngleRadius = 0; // radians, as the one below
    float mStrictAngleDelta = 0, mStrictRadiusDelta = 0; // how far beyond the room; 0 for no limit
    ObjVector<ObjOwnerPtr<Waypoint>> mConnections{this};
};
