#include "world/Reflection.h"

#include "char/Character.h"
#include "core/Record.h"
#include "render/Visit.h"

const Messages<WorldReflection> WorldReflection::kMessages = {};
const Properties<WorldReflection> WorldReflection::kProperties = {
    {"vertical_stretch", &WorldReflection::mVerticalStretch},
    {"draws", &WorldReflection::mDraws},
};

WorldReflection::WorldReflection() : mCam(Yrn::Object::New<RndCam>()) {}
WorldReflection::~WorldReflection() = default;

void WorldReflection::DrawShowing() {
    const Visit visit(*this, Visit::kEndCircles); // it may show itself
    RndCam* const viewer = RndCam::sCurrent;
    if (visit.Refused() || !viewer || !mCam || mVerticalStretch == 0) return;
    PlaceMirroredCam(*viewer);
    mCam->Select();
    static const Message sStart("start_reflect"), sEnd("end_reflect");
    for (RndDrawable* const draw : mDraws) {
        if (!draw) continue;
        auto* const figure = dynamic_cast<Character*>(draw);
        if (figure) figure->Offer(sStart);
        draw->Draw();
        if (figure) figure->Offer(sEnd);
    }
    viewer->Select();
}

// The viewer is mirrored instead of the world.
void WorldReflection::PlaceMirroredCam(RndCam& viewer) {
    mCam->Copy(&viewer, kCopyFull);
    mCam->SetTransParent(nullptr, false); // their part is in the viewer's place
    mCam->SetTransConstraint(kConstraintNone, nullptr, false);
    const Transform stretch({1, 0, 0, 0, 1, 0, 0, 0, -mVerticalStretch}, {});
    Transform mirror;
    Invert(WorldXfm(), mirror);
    Multiply(mirror, stretch, mirror);
    Multiply(mirror, WorldXfm(), mirror);
    Invert(mirror, mirror);
    Multiply(viewer.WorldXfm(), mirror, mirror);
    mCam->SetLocalXfm(mirror);
}

void WorldReflection::SyncFields(Record& record, int) { record(mVerticalStretch, mDraws); }
