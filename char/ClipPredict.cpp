#include "char/ClipPredict.h"

#include "char/CharBoneDir.h"
#include "char/CharClip.h"
#include "char/CharUtl.h"

// ---- The root

void ClipPredict::SetClip(CharClip* clip) {
    if (clip == mClip) return;
    mClip = clip;
    mPosChannel = clip ? clip->GetChannel("bone_facing.pos") : 0;
    mRotZChannel = clip ? clip->GetChannel("bone_facing.rotz") : 0;
}

ClipPredict::Facing ClipPredict::FacingAt(float beat) const {
    Facing facing;
    if (mPosChannel) mClip->EvaluateChannel(&facing.position, mPosChannel, beat);
    if (mRotZChannel) mClip->EvaluateChannel(&facing.heading, mRotZChannel, beat);
    return facing;
}

void ClipPredict::Predict(float fromBeat, float toBeat) {
    const Facing from = FacingAt(fromBeat), to = FacingAt(toBeat);
    Vector3 way = to.position - from.position;
    RotateAboutZ(way, LimitAng(mHeading - from.heading), way);
    mPosition += way;
    mHeading = LimitAng(mHeading + LimitAng(to.heading - from.heading));
}

// ---- The bones

ClipBonePredict::ClipBonePredict(CharBoneDir* skeleton, int context) : mSkeleton(skeleton) {
    if (!skeleton) return;
    mBones.SetName("tmp_bones", skeleton); // where it finds the bones
    skeleton->StuffBones(mBones, context);
}

void ClipBonePredict::Predict(CharClip& clip, float beat) {
    clip.ScaleDown(mBones, 0);
    clip.ScaleAdd(mBones, 1, beat, beat - clip.StartBeat());
    mBones.PoseMeshes();
    mRoot.Reset();
    const auto* const position = static_cast<const Vector3*>(mBones.FindPtr("bone_facing.pos"));
    const auto* const heading = static_cast<const float*>(mBones.FindPtr("bone_facing.rotz"));
    if (!position) return;
    if (heading) RotateAboutZ(mRoot.m, *heading, mRoot.m);
    mRoot.v = *position;
}

Transform ClipBonePredict::BoneXfm(const char* name) {
    RndTransformable* const bone = mSkeleton ? CharUtlFindBone(name, mSkeleton) : nullptr;
    return bone ? bone->WorldXfm() : Transform();
}
