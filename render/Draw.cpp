#include "render/Draw.h"

#include "core/Record.h"
#include "render/Cam.h"

#include <compare>
#include <cstring>

namespace {

constexpr int kDrawRevision = 1;

} // namespace

const Messages<RndHighlightable> RndHighlightable::kMessages = {{"highlight", &RndHighlightable::Highlight}};
const Properties<RndHighlightable> RndHighlightable::kProperties = {};

const Messages<RndDrawable> RndDrawable::kMessages = {
    {"set_showing", &RndDrawable::SetShowing},
    {"showing", &RndDrawable::Showing},
    {"zero_sphere", [](RndDrawable& drawable) { drawable.mSphere.Zero(); }},
    {"update_sphere", &RndDrawable::UpdateSphere},
};

const Properties<RndDrawable> RndDrawable::kProperties = {
    {"showing", &RndDrawable::Showing, &RndDrawable::SetShowing},
    {"draw_order", &RndDrawable::mOrder},
    {"sphere", &RndDrawable::mSphere},
};

bool RndDrawable::Visible() {
    Sphere sphere;
    RndCam* const cam = RndCam::sCurrent;
    return !cam || !MakeWorldSphere(sphere, false) || !(sphere > cam->WorldFrustum());
}

void RndDrawable::Draw() {
    if (mShowing && Visible()) DrawShowing();
}

bool RndDrawable::DrawBudget(float milliseconds) {
    return !mShowing || !Visible() || DrawShowingBudget(milliseconds);
}

void RndDrawable::FitSphere(const Transform& world) {
    Sphere sphere;
    MakeWorldSphere(sphere, true);
    Transform toLocal;
    FastInvert(world, toLocal);
    Multiply(sphere, toLocal, mSphere);
}

bool RndDrawable::PlaceSphere(const Transform& world, Sphere& sphere) const {
    if (mSphere.radius <= 0) return false;
    Multiply(mSphere, world, sphere);
    return true;
}

RndDrawable* RndDrawable::Collide(const Segment& segment, float& distance, Plane& plane) {
    if (!mShowing) return nullptr;
    Sphere sphere;
    if (MakeWorldSphere(sphere, false) && !Intersect(segment, sphere)) return nullptr;
    return CollideShowing(segment, distance, plane);
}

void RndDrawable::CollideList(const Segment& segment, std::list<RndCollision>& hits) {
    RndCollision hit;
    hit.mObject = Collide(segment, hit.mDistance, hit.mPlane);
    if (hit.mObject) hits.push_back(hit);
}

int RndDrawable::CollidePlane(const Plane& plane) {
    Sphere sphere;
    if (!MakeWorldSphere(sphere, false)) return 0;
    const float reach = sphere.radius * Length(plane.Normal()), distance = plane.Dot(sphere.center);
    return distance >= reach ? 1 : distance < -reach ? -1 : 0;
}

void RndDrawable::SyncRecord(Record& record) {
    record.Revision(kDrawRevision);
    record(mShowing, mOrder, mSphere);
}

void RndDrawable::DumpLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    record.Revision(kDrawRevision);
    record.Skip<bool>();
    record.Skip<float>();
    record.Skip<Sphere>();
}

void RndDrawable::Copy(const Yrn::Object* from, CopyType type) {
    const auto* other = dynamic_cast<const RndDrawable*>(from);
    if (!other) return;
    // A partial copy leaves the object where the scene's author put it.
    if (type != kCopyPartial) {
        mShowing = other->mShowing;
        mOrder = other->mOrder;
    }
    mSphere = other->mSphere;
}

bool SortDraws(const RndDrawable* a, const RndDrawable* b) {
    const std::weak_ordering order = std::weak_order(a->Order(), b->Order()); // has a place for NaN
    return order != 0 ? order < 0 : std::strcmp(a->Name(), b->Name()) < 0;
}
