#include "render/Trans.h"

#include "core/Record.h"
#include "core/Rot.h"
#include "render/Cam.h"

#include <algorithm>

namespace {

constexpr int kTransRevision = 1;

uint64_t sQuestion = 0; // counts how often a dirty world transform was asked for
int sDepth = 0;         // of the parents and targets that the question has followed

} // namespace

const Messages<RndTransformable> RndTransformable::kMessages = {
    {"set_trans_parent", &RndTransformable::SetTransParent},
    {"set_local_pos",
     [](RndTransformable& self, Args args) {
         self.SetLocalPos({args.Float(0), args.Float(1), args.Float(2)});
     }},
    {"reset_xfm", [](RndTransformable& self) { self.DirtyLocalXfm().Reset(); }},
};

const Properties<RndTransformable> RndTransformable::kProperties = {
    {"local_xfm", &RndTransformable::mLocalXfm, &RndTransformable::SetDirty},
    {"trans_parent", &RndTransformable::TransParent, &RndTransformable::SetParentHere},
    {"trans_constraint", &RndTransformable::mConstraint, &RndTransformable::SetDirty},
    {"trans_target", &RndTransformable::mTarget, &RndTransformable::SetDirty},
    {"preserve_scale", &RndTransformable::mPreserveScale, &RndTransformable::SetDirty},
};

RndTransformable::~RndTransformable() {
    while (!mChildren.empty()) mChildren.back()->SetTransParent(nullptr, false);
    SetTransParent(nullptr, false);
}

// ---- World transforms. Below a dirty transformable every one is dirty, so marking stops at the first that
// is.

void RndTransformable::SetDirty() {
    if (mDirty) return;
    mDirty = true;
    for (RndTransformable* child : mChildren) child->SetDirty();
}

const Transform& RndTransformable::WorldXfm() {
    if (!mDirty) return mWorldXfm;
    ++sQuestion;
    return Place();
}

// Targets and the camera may lead to the same object along many paths, or back to this one. Each is computed
// once for a question; who comes by again takes it as it stands, and so does who comes along too long a line.
const Transform& RndTransformable::Place() {
    if (!mDirty || mPlacedFor == sQuestion || sDepth >= 2 * kMaxGenerations) return mWorldXfm;
    mPlacedFor = sQuestion;
    ++sDepth;
    const Transform parent = mParent ? mParent->Place() : Transform();
    if (mConstraint == kConstraintParentWorld) {
        mWorldXfm = parent;
    } else {
        Multiply(mLocalXfm, parent, mWorldXfm);
        ApplyConstraint();
    }
    --sDepth;
    // What moves without being told stays dirty, and so does everything below it.
    mDirty = HasDynamicConstraint() || (mParent && mParent->mDirty);
    UpdatedWorldXfm();
    return mWorldXfm;
}

void RndTransformable::SetWorldXfm(const Transform& xfm) {
    if (mParent) mParent->WorldXfm(); // else its next change would pass by here unnoticed
    SetDirty();
    mWorldXfm = xfm;
    mDirty = false;
    UpdatedWorldXfm();
}

void RndTransformable::SetWorldPos(const Vector3& position) { SetWorldXfm({WorldXfm().m, position}); }

// ---- Constraints

bool RndTransformable::HasDynamicConstraint() const {
    if (mConstraint == kConstraintLookAtTarget || mConstraint == kConstraintShadowTarget) return mTarget;
    return mConstraint >= kConstraintBillboardZ;
}

void RndTransformable::SetTransConstraint(Constraint constraint, RndTransformable* target,
                                          bool preserveScale) {
    mConstraint = constraint;
    mTarget = target;
    mPreserveScale = preserveScale;
    SetDirty();
}

void RndTransformable::TurnTo(const Vector3& target, const Vector3& up) {
    const Vector3 old = {Length(mWorldXfm.m.x), Length(mWorldXfm.m.y), Length(mWorldXfm.m.z)};
    const Vector3 direction = target - mWorldXfm.v;
    if (LengthSquared(direction) == 0) return;
    MakeRotMatrix(direction, up, mWorldXfm.m);
    if (mPreserveScale) Scale(old, mWorldXfm.m, mWorldXfm.m);
}

void RndTransformable::FlattenOnto(const Transform& ground) {
    const Plane plane(ground.v, ground.m.z);
    mWorldXfm.v = ProjectOnto(mWorldXfm.v, plane);
    const Plane through({}, ground.m.z);
    for (Vector3* axis : {&mWorldXfm.m.x, &mWorldXfm.m.y, &mWorldXfm.m.z})
        *axis = ProjectOnto(*axis, through);
}

void RndTransformable::ApplyConstraint() {
    if (mConstraint == kConstraintLocalRotate) {
        mWorldXfm.m = mLocalXfm.m;
    } else if (mConstraint == kConstraintLookAtTarget && mTarget) {
        TurnTo(mTarget->Place().v, mWorldXfm.m.z);
    } else if (mConstraint == kConstraintShadowTarget && mTarget) {
        FlattenOnto(Transform(mTarget->Place()));
    }
    if (mConstraint < kConstraintBillboardZ || !RndCam::sCurrent) return;

    const Transform& camera = RndCam::sCurrent->Place();
    const Vector3 up = mWorldXfm.m.z;
    switch (mConstraint) {
    case kConstraintBillboardZ: { // the camera's place at the height of this object's own
        const float height = up * up > 0 ? ((camera.v * up) - (mWorldXfm.v * up)) / (up * up) : 0;
        const Vector3 level = camera.v + up * -height;
        TurnTo(level, up);
        break;
    }
    case kConstraintBillboardXZ:
        TurnTo(camera.v, up);
        break;
    case kConstraintBillboardXYZ:
        TurnTo(camera.v, camera.m.z);
        break;
    default:
        mWorldXfm.m = camera.m;
    }
}

// ---- Parents

int RndTransformable::Generations() const {
    int below = 0;
    for (const RndTransformable* child : mChildren) below = std::max(below, child->Generations());
    return 1 + below;
}

bool RndTransformable::FitsBelow(const RndTransformable& parent) const {
    int above = 0;
    for (const RndTransformable* at = &parent; at; at = at->mParent, ++above)
        if (at == this) return false;
    return above + Generations() <= kMaxGenerations;
}

void RndTransformable::SetTransParent(RndTransformable* parent, bool keepWorld) {
    if (parent == mParent || (parent && !FitsBelow(*parent))) return;
    if (keepWorld) {
        Transform toParent;
        if (parent) Invert(parent->WorldXfm(), toParent);
        Multiply(WorldXfm(), toParent, mLocalXfm);
    }
    if (mParent) std::erase(mParent->mChildren, this);
    mParent = parent;
    if (mParent) mParent->mChildren.push_back(this);
    SetDirty();
}

void RndTransformable::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (from == mParent.Object()) SetTransParent(dynamic_cast<RndTransformable*>(to), false);
}

int GenerationCount(const RndTransformable* ancestor, const RndTransformable* descendant) {
    int steps = 0;
    for (; ancestor && descendant; descendant = descendant->TransParent(), ++steps)
        if (descendant == ancestor) return steps;
    return 0;
}

// ---- Records and copies

// As a base it is a part of its class's record and copy; standing alone it sees to the object's own part as
// well.
bool RndTransformable::StandsAlone() const { return ClassName() == StaticClassName(); }

void RndTransformable::SyncRecord(Record& record) {
    record.Revision(kTransRevision);
    if (StandsAlone()) Yrn::Object::SyncRecord(record);
    ObjPtr<RndTransformable> parent(this, mParent);
    record(mLocalXfm, parent, mConstraint, mTarget, mPreserveScale);
    if (record.Saving()) return;
    if (mConstraint < kConstraintNone || mConstraint > kConstraintFastBillboardXYZ)
        mConstraint = kConstraintNone;
    SetTransParent(parent, false);
    SetDirty();
}

void RndTransformable::Copy(const Yrn::Object* from, CopyType type) {
    if (StandsAlone()) Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const RndTransformable*>(from);
    // A partial copy leaves the object where the scene's author put it.
    if (!other || type == kCopyPartial) return;
    mLocalXfm = other->mLocalXfm;
    SetTransParent(other->mParent, false);
    SetTransConstraint(other->mConstraint, other->mTarget, other->mPreserveScale);
}
