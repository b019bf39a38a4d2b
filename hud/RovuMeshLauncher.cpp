#include "hud/RovuMeshLauncher.h"

#include "core/Record.h"
#include "core/Task.h"
#include "core/Trig.h"

namespace {

constexpr int kRovuMeshLauncherRevision = 1;
constexpr float kFramesPerSecond = 30;

Vector2 Both(float value) { return {value, value}; }

} // namespace

const Messages<RovuMeshLauncher> RovuMeshLauncher::kMessages = {
    {"launch", &RovuMeshLauncher::Launch},
    {"launch_particles", &RovuMeshLauncher::LaunchParticles},
};

template <auto Setting, auto Part>
bool RovuMeshLauncher::SyncSetting(RovuMeshLauncher& self, DataNode& value, DataArray* path, int index,
                                   PropOp op) {
    return PropSync((self.*Setting).*Part, value, path, index, op);
}
template <auto Setting>
bool RovuMeshLauncher::SyncAlpha(RovuMeshLauncher& self, DataNode& value, DataArray* path, int index,
                                 PropOp op) {
    return PropSync((self.*Setting).value.a, value, path, index, op);
}

const Properties<RovuMeshLauncher> RovuMeshLauncher::kProperties = {
    {"multi_mesh", &RovuMeshLauncher::mMultiMesh},
    {"part", &RovuMeshLauncher::mPart},
    {"trans", &RovuMeshLauncher::mEmitPoint},
    {"num_parts", &RovuMeshLauncher::mNumParts},
    {"use_life", &SyncSetting<&RovuMeshLauncher::mLife, &Scalar::use>},
    {"life", &SyncSetting<&RovuMeshLauncher::mLife, &Scalar::value>},
    {"use_speed", &SyncSetting<&RovuMeshLauncher::mSpeed, &Scalar::use>},
    {"speed", &SyncSetting<&RovuMeshLauncher::mSpeed, &Scalar::value>},
    {"use_size", &SyncSetting<&RovuMeshLauncher::mSize, &Scalar::use>},
    {"size", &SyncSetting<&RovuMeshLauncher::mSize, &Scalar::value>},
    {"use_delta_size", &SyncSetting<&RovuMeshLauncher::mDeltaSize, &Scalar::use>},
    {"delta_size", &SyncSetting<&RovuMeshLauncher::mDeltaSize, &Scalar::value>},
    {"use_start_color", &SyncSetting<&RovuMeshLauncher::mStartColor, &Tint::use>},
    {"start_color", &SyncSetting<&RovuMeshLauncher::mStartColor, &Tint::value>},
    {"start_alpha", &SyncAlpha<&RovuMeshLauncher::mStartColor>},
    {"use_mid_color", &SyncSetting<&RovuMeshLauncher::mMidColor, &Tint::use>},
    {"mid_color", &SyncSetting<&RovuMeshLauncher::mMidColor, &Tint::value>},
    {"mid_alpha", &SyncAlpha<&RovuMeshLauncher::mMidColor>},
    {"use_end_color", &SyncSetting<&RovuMeshLauncher::mEndColor, &Tint::use>},
    {"end_color", &SyncSetting<&RovuMeshLauncher::mEndColor, &Tint::value>},
    {"end_alpha", &SyncAlpha<&RovuMeshLauncher::mEndColor>},
    {"use_emit_direction", &RovuMeshLauncher::mUseEmitDirection},
    {"pitch_low", &SyncSetting<&RovuMeshLauncher::mPitch, &Vector2::x>},
    {"pitch_high", &SyncSetting<&RovuMeshLauncher::mPitch, &Vector2::y>},
    {"yaw_low", &SyncSetting<&RovuMeshLauncher::mYaw, &Vector2::x>},
    {"yaw_high", &SyncSetting<&RovuMeshLauncher::mYaw, &Vector2::y>},
};

// ---- Flying meshes

Transform RovuMeshLauncher::MeshInstance::Xfm() const {
    Transform xfm;
    if (!anim) return xfm;
    anim->MakeTransform(frame, xfm, true, 1);
    if (attach) Multiply(xfm, attach->WorldXfm(), xfm);
    return xfm;
}

void RovuMeshLauncher::Launch(RndTransAnim* anim, RndTransformable* attach) {
    mLaunched.push_back();
    mLaunched.back().anim = anim;
    mLaunched.back().attach = attach;
    ConstructTransforms();
}

void RovuMeshLauncher::Poll() {
    if (mLaunched.empty()) return;
    UpdateFrames(kFramesPerSecond * TheTaskMgr.DeltaSeconds());
    ConstructTransforms();
}

void RovuMeshLauncher::UpdateFrames(float frames) {
    mLaunched.remove_if([=](MeshInstance& copy) {
        copy.frame += frames;
        return !copy.anim || copy.frame > copy.anim->EndFrame();
    });
}

void RovuMeshLauncher::ConstructTransforms() {
    if (!mMultiMesh) return;
    mMultiMesh->InvalidateProxies();
    mMultiMesh->Instances().clear();
    for (const MeshInstance& copy : mLaunched) mMultiMesh->Instances().emplace_back(copy.Xfm());
}

// ---- Particles

void RovuMeshLauncher::ApplyOverrides() {
    ParticleSettings& part = *mPart;
    if (mLife.use) part.mLife = Both(mLife.value);
    if (mSpeed.use) part.mSpeed = Both(mSpeed.value);
    if (mSize.use) part.mStartSize = Both(mSize.value);
    if (mDeltaSize.use) part.mDeltaSize = Both(mDeltaSize.value);
    if (mStartColor.use) part.mStartColorLow = part.mStartColorHigh = mStartColor.value;
    if (mMidColor.use) part.mMidColorLow = part.mMidColorHigh = mMidColor.value;
    if (mEndColor.use) part.mEndColorLow = part.mEndColorHigh = mEndColor.value;
    if (!mUseEmitDirection) return;
    part.mPitch.Set(mPitch.x * kRadiansPerDegree, mPitch.y * kRadiansPerDegree);
    part.mYaw.Set(mYaw.x * kRadiansPerDegree, mYaw.y * kRadiansPerDegree);
}

// The box that particles begin in moves to the emit point for the burst; the other settings stay.
void RovuMeshLauncher::LaunchParticles() {
    if (!mPart) return;
    const Vector3 corner1 = mPart->mBoxExtent1, corner2 = mPart->mBoxExtent2;
    if (mEmitPoint) {
        Vector3 offset = mEmitPoint->WorldXfm().v;
        offset -= mPart->WorldXfm().v;
        mPart->mBoxExtent1 += offset;
        mPart->mBoxExtent2 += offset;
    }
    ApplyOverrides();
    mPart->ExplicitParticles(mNumParts, true);
    mPart->mBoxExtent1 = corner1;
    mPart->mBoxExtent2 = corner2;
}

// ---- As an object

void RovuMeshLauncher::SyncRecord(Record& record) {
    record.Revision(kRovuMeshLauncherRevision);
    if (!record.Copying()) {
        Yrn::Object::SyncRecord(record);
        Yrn::Object::SyncRecord(record); // once more, as something polled
    }
    record(mMultiMesh, mPart, mEmitPoint, mNumParts);
    for (Scalar* setting : {&mLife, &mSpeed, &mSize, &mDeltaSize}) record(setting->use, setting->value);
    for (Tint* tint : {&mStartColor, &mMidColor, &mEndColor}) record(tint->use, tint->value);
    record(mUseEmitDirection, mPitch, mYaw);
}

void RovuMeshLauncher::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const RovuMeshLauncher*>(from);
    if (!other) return;
    Record::CopyFields(*other, *this, [](RovuMeshLauncher& each, Record& record) {
        each.RovuMeshLauncher::SyncRecord(record);
    });
}
