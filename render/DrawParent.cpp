#include "render/DrawParent.h"

void RndDrawParent::Mats(std::list<RndMat*>& mats, bool forShaders) {
    ForDraws([&](RndDrawable& draw) { draw.Mats(mats, forShaders); });
}

bool RndDrawParent::MakeContentSphere(Sphere& sphere) {
    sphere.Zero();
    ForDraws([&](RndDrawable& draw) {
        Sphere part;
        if (draw.MakeWorldSphere(part, true)) sphere.GrowToContain(part);
    });
    return sphere.radius > 0;
}

RndDrawable* RndDrawParent::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    RndDrawable* nearest = nullptr;
    ForDraws([&](RndDrawable& draw) {
        RndCollision hit = {};
        hit.mObject = draw.Collide(segment, hit.mDistance, hit.mPlane);
        if (!hit.mObject || (nearest && hit.mDistance >= distance)) return;
        nearest = hit.mObject;
        distance = hit.mDistance;
        plane = hit.mPlane;
    });
    return nearest;
}

void RndDrawParent::CollideList(const Segment& segment, std::list<RndCollision>& hits) {
    if (Showing()) ForDraws([&](RndDrawable& draw) { draw.CollideList(segment, hits); });
}

int RndDrawParent::CollidePlane(const Plane& plane) {
    CommonSide side;
    ForDraws([&](RndDrawable& draw) { side.Add(draw.CollidePlane(plane)); });
    return side.Get();
}
