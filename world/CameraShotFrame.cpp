// A keyframe as scripts and files see it. CameraShotView.cpp moves the camera.
#include "world/CameraShotFrame.h"

#include "core/Contains.h"
#include "core/Dir.h"
#include "core/Record.h"
#include "core/Trig.h"
#include "world/CameraShot.h"

#include <algorithm>

namespace {

// Changes what the camera aims at or rides on without moving it: the keyframe is put on the screen, and what
// is seen then is expressed anew against the new targets or parent.
template <auto Field>
bool SyncAim(CamShotFrame& frame, DataNode& value, DataArray* path, int index, PropOp op) {
    if (!(op & kPropWrites)) return PropSync(frame.*Field, value, path, index, op);
    CamShot& shot = dynamic_cast<CamShot&>(*frame.mTargets.Owner());
    frame.UpdateTarget();
    shot.SetFrame(frame.mStart, 1);
    const bool found = PropSync(frame.*Field, value, path, index, op);
    shot.SetPos(frame);
    frame.UpdateTarget();
    return found;
}

const Properties<ShotTarget> kTargetProperties = {
    {"entity", &ShotTarget::Entity, &ShotTarget::SetEntity},
    {"subpart", [](ShotTarget& target) { return target.SubpartName().Null() ? nullptr : target.Resolve(); },
     [](ShotTarget& target, const DataNode& value) {
         const Yrn::Object* const part = value.GetObj();
         target.SetSubpartName(part ? part->Name() : "");
     }},
    {"subpart_name", &ShotTarget::SubpartName, &ShotTarget::SetSubpartName},
};

const Properties<CamShotFrame> kFrameProperties = {
    {"duration", &CamShotFrame::mDuration},
    {"blend", &CamShotFrame::mBlend},
    {"blend_ease", &CamShotFrame::mBlendEase},
    {"field_of_view", &CamShotFrame::FieldOfView, &CamShotFrame::SetFieldOfView},
    {"zoom_fov", &CamShotFrame::ZoomFov, &CamShotFrame::SetZoomFov},
    {"world_offset", &CamShotFrame::mWorldOffset},
    {"screen_offset", &CamShotFrame::mScreenOffset},
    {"targets", SyncAim<&CamShotFrame::mTargets>},
    {"parent", SyncAim<&CamShotFrame::mParent>},
    {"focal_target", &CamShotFrame::mFocalTarget},
    {"use_parent_rotation", &CamShotFrame::mUseParentRotation},
    {"parent_first_frame", &CamShotFrame::mParentFirstFrame},
    {"blur_depth", &CamShotFrame::mBlurDepth},
    {"max_blur", &CamShotFrame::mMaxBlur},
    {"min_blur", &CamShotFrame::mMinBlur},
    {"focus_blur_multiplier", &CamShotFrame::mFocusBlurMultiplier},
    {"shake_noisefreq", &CamShotFrame::mShakeNoiseFreq},
    {"shake_noiseamp", &CamShotFrame::mShakeNoiseAmp},
    {"shake_maxangle", &CamShotFrame::mShakeMaxAngle},
};

} // namespace

bool PropSync(ShotTarget& target, DataNode& value, DataArray* path, int index, PropOp op) {
    return kTargetProperties.Sync(target, value, path, index, op);
}
bool PropSync(CamShotFrame& frame, DataNode& value, DataArray* path, int index, PropOp op) {
    return kFrameProperties.Sync(frame, value, path, index, op);
}

// ---- Targets

ShotTarget::ShotTarget(Yrn::Object* owner) : mEntity(owner) {}

RndTransformable* ShotTarget::FindPart(Symbol name) const {
    auto* const dir = dynamic_cast<ObjectDir*>(mEntity.Ptr());
    return dir ? dir->TryFind<RndTransformable>(name.Str()) : nullptr;
}

RndTransformable* ShotTarget::Resolve() const {
    const bool whole = mSubpart.Null() || !dynamic_cast<ObjectDir*>(mEntity.Ptr());
    return whole ? mEntity.Ptr() : FindPart(mSubpart);
}

bool ShotTarget::operator==(const ShotTarget& other) const {
    return mEntity.Ptr() == other.mEntity.Ptr() && mSubpart == other.mSubpart;
}

void ShotTarget::SetEntity(RndTransformable* entity) {
    mSubpart = Symbol();
    mEntity = entity;
}

void ShotTarget::Set(RndTransformable* entity, Symbol subpart) {
    mEntity = entity;
    mSubpart = subpart;
}

void ShotTarget::SetSubpartName(Symbol name) {
    if (name.Null() || FindPart(name)) mSubpart = name;
}

void ShotTarget::SyncRecord(Record& record) {
    record.Revision(CamShot::kRevision);
    record(mEntity, mSubpart);
}

// ---- Keyframes

CamShotFrame::CamShotFrame(Yrn::Object* shot) : mTargets(shot), mParent(shot), mFocalTarget(shot) {}

CamShot& CamShotFrame::Shot() const { return dynamic_cast<CamShot&>(*mTargets.Owner()); }

float CamShotFrame::FieldOfView() const { return mFieldOfView * kDegreesPerRadian; }
void CamShotFrame::SetFieldOfView(float degrees) { mFieldOfView = degrees * kRadiansPerDegree; }
float CamShotFrame::ZoomFov() const { return mZoomFov * kDegreesPerRadian; }
void CamShotFrame::SetZoomFov(float degrees) { mZoomFov = degrees * kRadiansPerDegree; }

bool CamShotFrame::HasTargets() const {
    return std::any_of(mTargets.begin(), mTargets.end(),
                       [](const ShotTarget& target) { return target.Resolve(); });
}

bool CamShotFrame::SameTargets(const CamShotFrame& other) const {
    const auto theirs = [&](const ShotTarget& target) { return Contains(other.mTargets, target); };
    return mTargets.size() == other.mTargets.size() && std::all_of(mTargets.begin(), mTargets.end(), theirs);
}

void CamShotFrame::BeginAnew() {
    mParentFirstFrame = false;
    mTracked.mSet = false;
}

// ---- The record, in the revision of the shot that it belongs to

void CamShotFrame::SyncRecord(Record& record, int revision) {
    record(mDuration, mBlend, mBlendEase, mFieldOfView, mWorldOffset);
    constexpr Transform kNothing{{{}, {}, {}}, {}};
    if (mWorldOffset == kNothing) mWorldOffset.Reset();
    record(mScreenOffset, mBlurDepth);
    if (revision < 23) {
        mBlurDepth = 1 - mBlurDepth;
        record.Skip<float>();
    }
    if (revision > 23)
        record(mMaxBlur);
    else
        mMaxBlur = 1;
    if (revision > 28) record(mMinBlur);
    if (revision > 20) record(mFocusBlurMultiplier);
    if (revision < 23) record.Skip<float>();

    CamShot::SyncTargets(record, mTargets);
    if (revision > 26) mFocalTarget.SyncRecord(record);
    mParent.SyncRecord(record);
    record(mUseParentRotation);
    if (revision > 17) record(mShakeNoiseAmp, mShakeNoiseFreq, mShakeMaxAngle);
    if (revision > 21) record(mZoomFov);
    if (revision > 40) record(mParentFirstFrame);
}
