// How a spotlight turns to its target, and where that puts its parts. It lights along its y axis.
#include "char/Character.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "world/Spotlight.h"

#include <cmath>

// ---- The target

RndTransformable* Spotlight::ResolveTarget(RndTransformable* target, Symbol subpart) {
    auto* const dir = subpart.Null() ? nullptr : dynamic_cast<ObjectDir*>(target);
    auto* const part = dir ? dir->TryFind<RndTransformable>(subpart.Str()) : nullptr;
    return part ? part : target;
}

Symbol Spotlight::FigureSubpart(RndTransformable* target, Symbol subpart) {
    static const Symbol kPelvis("bone_pelvis.mesh");
    auto* const figure = dynamic_cast<Character*>(target);
    return figure && figure->TryFind<RndTransformable>(kPelvis.Str()) ? kPelvis : subpart;
}

RndTransformable* Spotlight::CurrentTarget() const {
    return mTargetValid ? ResolveTarget(mTarget, mTargetSubpart) : nullptr;
}

void Spotlight::SetTarget(RndTransformable* target, Symbol subpart) {
    mTarget = target;
    mTargetSubpart = subpart;
}

void Spotlight::SetSubpart(RndTransformable* part) {
    mTargetSubpart = part ? Symbol(part->Name()) : Symbol();
    UpdateBounds();
}

RndTransformable* Spotlight::GetSubpart() { return mTargetSubpart.Null() ? nullptr : CurrentTarget(); }

// ---- The aim

void Spotlight::Poll() {
    for (RndLight* const slave : mSlaves)
        if (slave) slave->SetOn(Showing());
    if (!Showing() || mIntensity == 0) return;
    if (mHasPendingRotation) {
        Yrn::Matrix3 rotation;
        MakeRotMatrix(mPendingRotation, rotation);
        return Turn(rotation);
    }
    RndTransformable* const target = CurrentTarget();
    if (target && (mSnapNextAim || target->WorldXfm().v != mLastTargetPos)) return AimAt(*target);
    // Nothing but what it stands on or hangs from can have moved.
    if (!target && !mAnimatePositionFromPreset && !DoFloorSpot()) return UpdateTransforms();
    CheckFloorSpotTransform();
    mLastRotation = WorldXfm().m;
    UpdateSlaves();
}

void Spotlight::AimAt(RndTransformable& target) {
    mLastTargetPos = target.WorldXfm().v;
    Yrn::Matrix3 rotation = LocalXfm().m;
    CalculateDirection(&target, rotation);
    if (!mSnapNextAim && mDampingConstant != 1) {
        const float part = Clamp(0, 1, mDampingConstant * TheTaskMgr.DeltaSeconds());
        Interp(mLastRotation, rotation, part, rotation);
    }
    mSnapNextAim = false;
    Turn(rotation);
}

void Spotlight::Turn(const Yrn::Matrix3& rotation) {
    SetLocalRot(rotation);
    mLastRotation = rotation;
    UpdateTransforms();
    mHasPendingRotation = false;
}

void Spotlight::CalculateDirection(RndTransformable* target, Yrn::Matrix3& rotation) {
    const Vector3 way = target->WorldXfm().v - WorldXfm().v;
    if (LengthSquared(way) == 0) return;
    Vector3 side = Cross(way, {1, 0, 0});
    if (LengthSquared(side) == 0) side = {0, 0, 1}; // it lies straight along x
    MakeRotMatrix(way, side, rotation);
}

// ---- The parts

void Spotlight::UpdateTransforms() {
    const Transform& world = WorldXfm();
    mLightCanXfm = world;
    mLightCanXfm.v += world.m.y * mLightCanOffset;
    if (mLensMat) { // faces along the beam
        const Transform lens({-mLensSize, 0, 0, 0, 0, mLensSize, 0, mLensSize, 0}, {0, mLensOffset, 0});
        Multiply(lens, world, mLensXfm);
    }
    if (BeamMesh()) {
        constexpr Yrn::Matrix3 kStripToBeam(1, 0, 0, 0, 0, 1, 0, -1, 0);
        const Vector3 tilt(mBeam.mAngleOffset.x * kRadiansPerDegree, 0,
                           mBeam.mAngleOffset.y * kRadiansPerDegree);
        Transform place;
        place.v.y = mBeam.mOffset;
        MakeRotMatrix(tilt, place.m, false);
        if (!mBeam.mIsCone) Multiply(kStripToBeam, place.m, place.m);
        BeamMesh()->SetLocalXfm(place);
    }
    if (mFlare->GetMat()) mFlare->SetLocalXfm({{}, {0, mFlareOffset, 0}});
    UpdateFloorSpotTransform(world);
    UpdateSlaves();
}

// Flat under what stands upright: only a tilted object marks a floor.
bool Spotlight::DoFloorSpot() const {
    RndTransformable* const floor = mSpotMat ? GetFloorSpotTarget() : nullptr;
    return floor && floor->WorldXfm().m.y.z != 0;
}

// Where the beam meets the floor it leaves a round spot, drawn out the flatter it comes.
void Spotlight::UpdateFloorSpotTransform(const Transform& world) {
    mFloorSpotXfm.Reset();
    if (!DoFloorSpot()) return;
    mFloorHeight = GetFloorSpotTarget()->WorldXfm().v.z;
    const Vector3& beam = world.m.y;
    if (beam.z == 0) return;
    constexpr float kUpright = 0.9999999f;
    if (std::abs(beam.z) < kUpright) MakeRotMatrix({beam.x, beam.y, 0}, {0, 0, 1}, mFloorSpotXfm.m);
    Scale({mSpotScale, mSpotScale * std::abs(1 / beam.z), 1}, mFloorSpotXfm.m, mFloorSpotXfm.m);
    mFloorSpotXfm.v = world.v + beam * ((mFloorHeight + mSpotHeight - world.v.z) / beam.z);
}

void Spotlight::CheckFloorSpotTransform() {
    if (DoFloorSpot() && GetFloorSpotTarget()->WorldXfm().v.z != mFloorHeight)
        UpdateFloorSpotTransform(WorldXfm());
}

void Spotlight::UpdateSlaves() {
    for (RndLight* const slave : mSlaves) {
        if (!slave) continue;
        Transform place = WorldXfm();
        if (RndTransformable* const parent = slave->TransParent()) {
            Transform inverse;
            Invert(parent->WorldXfm(), inverse);
            Multiply(place, inverse, place);
        }
        slave->SetLocalXfm(place);
        slave->SetShadowCasters(&mBeam.mCutouts);
        slave->SetOn(Showing());
    }
}

void Spotlight::CloseSlaves() {
    for (RndLight* const slave : mSlaves)
        if (slave) slave->SetShadowCasters(nullptr);
}
