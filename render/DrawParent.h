#pragma once
// A drawable that is made of others, as directories and groups are. It has their materials, and is hit where
// they are.

#include "render/Draw.h"

#include <functional>

class RndDrawParent : public RndDrawable {
public:
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    void CollideList(const Segment& segment, std::list<RndCollision>& hits) override;
    int CollidePlane(const Plane& plane) override;

protected:
    // Those that it draws, in their order.
    virtual void ForDraws(const std::function<void(RndDrawable&)>& function) = 0;
    // Around all of them, in the world; false when none has one.
    bool MakeContentSphere(Sphere& sphere);
};
