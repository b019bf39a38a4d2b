// The names that scenes have for numbers: those of the classes' own headers, as in (blend kBlendSrcAlpha).
#include "tools/disc/Disc.h"

#include "char/CharClip.h"
#include "char/CharCollide.h"
#include "core/DataUtl.h"
#include "render/AnimFilter.h"
#include "render/Lit.h"
#include "render/Mat.h"
#include "render/Text.h"

namespace {

#define NAME(Class, name)                                                                                    \
    { #name, Class::name }

constexpr std::pair<const char*, int> kNames[] = {
    NAME(RndMat, kBlendDest),
    NAME(RndMat, kBlendSrc),
    NAME(RndMat, kBlendAdd),
    NAME(RndMat, kBlendSrcAlpha),
    NAME(RndMat, kBlendSrcAlphaAdd),
    NAME(RndMat, kBlendSubtract),
    NAME(RndMat, kBlendMultiply),
    NAME(RndMat, kBlendPreMultAlpha),
    NAME(RndMat, kZModeDisable),
    NAME(RndMat, kZModeNormal),
    NAME(RndMat, kZModeTransparent),
    NAME(RndMat, kZModeForce),
    NAME(RndMat, kZModeDecal),
    NAME(RndMat, kTexGenNone),
    NAME(RndMat, kTexGenXfm),
    NAME(RndMat, kTexGenSphere),
    NAME(RndMat, kTexGenProjected),
    NAME(RndMat, kTexGenXfmOrigin),
    NAME(RndMat, kTexGenEnviron),
    NAME(RndMat, kTexWrapClamp),
    NAME(RndMat, kTexWrapRepeat),
    NAME(RndMat, kTexWrapMirror),
    NAME(RndLight, kPoint),
    NAME(RndLight, kDirectional),
    NAME(RndLight, kFakeSpot),
    NAME(RndLight, kProjected),
    NAME(RndTransformable, kConstraintNone),
    NAME(RndTransformable, kConstraintLocalRotate),
    NAME(RndTransformable, kConstraintParentWorld),
    NAME(RndTransformable, kConstraintLookAtTarget),
    NAME(RndTransformable, kConstraintShadowTarget),
    NAME(RndTransformable, kConstraintBillboardZ),
    NAME(RndTransformable, kConstraintBillboardXZ),
    NAME(RndTransformable, kConstraintBillboardXYZ),
    NAME(RndTransformable, kConstraintFastBillboardXYZ),
    NAME(RndAnimatable, kRateSong),
    NAME(RndAnimatable, kRateBeatFine),
    NAME(RndAnimatable, kRateUI),
    NAME(RndAnimatable, kRateBeat),
    NAME(RndAnimFilter, kRange),
    NAME(RndAnimFilter, kLoop),
    NAME(RndAnimFilter, kShuttle),
    NAME(RndText, kTopLeft),
    NAME(RndText, kTopCenter),
    NAME(RndText, kTopRight),
    NAME(RndText, kMiddleLeft),
    NAME(RndText, kMiddleCenter),
    NAME(RndText, kMiddleRight),
    NAME(RndText, kBottomLeft),
    NAME(RndText, kBottomCenter),
    NAME(RndText, kBottomRight),
    NAME(RndText, kCapsKeep),
    NAME(RndText, kCapsLower),
    NAME(RndText, kCapsUpper),
    NAME(CharClip, kBlendNow),
    NAME(CharClip, kNoBlend),
    NAME(CharClip, kLoopHold),
    NAME(CharClip, kLoopWrap),
    NAME(CharClip, kLoopReplay),
    NAME(CharClip, kLoopReplayLast),
    NAME(CharClip, kRealTime),
    NAME(CharClip, kUserTime),
    NAME(CharClip, kBeatAlign1),
    NAME(CharClip, kBeatAlign2),
    NAME(CharClip, kBeatAlign4),
    NAME(CharClip, kBeatAlign8),
    NAME(CharCollide, kSphere),
    NAME(CharCollide, kInsideSphere),
    NAME(CharCollide, kCigar),
    NAME(CharCollide, kInsideCigar),
};

} // namespace

void AddNames() {
    for (const auto& [name, value] : kNames) DataSetMacro(name, DataArrayPtr{DataNode(value)});
}
