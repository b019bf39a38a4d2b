#include "world/CameraShot.h"

#include "core/Contains.h"
#include "core/DataUtl.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "ui/PanelDir.h"
#include "world/Dir.h"

#include <algorithm>
#include <cstring>

CamShot* CamShot::sCurrent = nullptr;

// ---- Script face

const Messages<CamShot> CamShot::kMessages = {
    {"has_targets",
     [](CamShot& shot, Args args) {
         const CamShotFrame* const frame = shot.Keyframe(args.Int(0));
         return frame && frame->HasTargets();
     }},
    {"set_pos",
     [](CamShot& shot, Args args) {
         CamShotFrame* const frame = shot.Keyframe(args.Int(0));
         return frame && shot.SetPos(*frame);
     }},
    {"duration_seconds", &CamShot::GetDurationSeconds},
    {"platform_ok", &CamShot::PlatformOk},
    {"split_keyframe", &CamShot::SplitKeyframe},
    {"set_3d_crowd",
     [](CamShot& shot, Args args) {
         if (CamShotCrowd* const crowd = shot.Crowd(args.Int(0))) crowd->AddSelected(true);
     }},
    {"add_3d_crowd",
     [](CamShot& shot, Args args) {
         if (CamShotCrowd* const crowd = shot.Crowd(args.Int(0))) crowd->AddSelected(false);
     }},
    {"clear_3d_crowd",
     [](CamShot& shot, Args args) {
         CamShotCrowd* const crowd = shot.Crowd(args.Int(0));
         if (!crowd) return;
         crowd->mPlaces.clear();
         if (crowd->mCrowd) crowd->mCrowd->Set3DCharList({});
     }},
    // An editor's, which has keyframes in stock and keeps lists of what a shot never sees.
    {"copy_keyframe_from_preset", [](CamShot&) {}},
    {"gen_hide_list", [](CamShot&) {}},
    {"clear_hide_list", [](CamShot&) {}},
    {"get_occluded", [](CamShot&) {}},
};

const Properties<CamShot> CamShot::kProperties = {
    {"keyframe0", SyncFirstKeyframe},
    {"keyframes", &CamShot::mKeyframes, &CamShot::CacheFrames},
    {"looping", &CamShot::mLooping},
    {"loop_keyframe", &CamShot::mLoopKeyframe},
    {"near_plane", &CamShot::mNearPlane},
    {"far_plane", &CamShot::mFarPlane},
    {"use_depth_of_field", &CamShot::mUseDepthOfField},
    {"filter", &CamShot::mFilter},
    {"clamp_height", &CamShot::mClampHeight},
    {"path", &CamShot::mPath},
    {"cam_anim", [](CamShot& shot) { return shot.mCamAnim.Ptr(); },
     [](CamShot& shot, const DataNode& value) {
         shot.SetCamAnim(dynamic_cast<RndCamAnim*>(value.GetObj()));
     }},
    {"prop_anim", [](CamShot& shot) { return shot.mPropAnim.Ptr(); },
     [](CamShot& shot, const DataNode& value) {
         shot.SetPropAnim(dynamic_cast<RndPropAnim*>(value.GetObj()));
     }},
    {"relative_to", &CamShot::mRelativeTo},
    {"path_frame", &CamShot::mPathFrame},
    {"fade_time", &CamShot::mFadeTime},
    {"duration", [](CamShot& shot) { return shot.mTotalDuration; }},
    {"category", &CamShot::mCategory},
    {"platform_only", &CamShot::mPlatformOnly},
    {"persistent", &CamShot::mPersistent},
    {"hide_list", SyncHidden<&CamShot::mHideList>},
    {"show_list", SyncHidden<&CamShot::mShowList>},
    {"draw_overrides", &CamShot::mDrawOverrides},
    {"postproc_overrides", &CamShot::mPostProcOverrides},
    {"ps3_per_pixel", &CamShot::mPS3PerPixel},
    {"flags", SyncFlags},
    {"sync_anim", &CamShot::mSyncAnim},
    {"sync_character", &CamShot::mSyncCharacter},
    {"glow_spot", &CamShot::mGlowSpot},
    {"crowds", &CamShot::mCrowds},
    {"enabled", &CamShot::mEnabled},
    {"draw_with_full_depth_pass", [](CamShot&) { return 0; }, [](CamShot&, const DataNode&) {}},
};

bool CamShot::SyncFirstKeyframe(CamShot& shot, DataNode& value, DataArray* path, int index, PropOp op) {
    if (shot.mKeyframes.empty()) shot.mKeyframes.push_back();
    const bool found = PropSync(shot.mKeyframes.front(), value, path, index, op);
    if (op != kPropGet && op != kPropSize) shot.CacheFrames();
    return found;
}

template <auto List>
bool CamShot::SyncHidden(CamShot& shot, DataNode& value, DataArray* path, int index, PropOp op) {
    if (op != kPropGet && op != kPropSize) shot.UnHide();
    return PropSync(shot.*List, value, path, index, op);
}

// The whole mask, or some of its bits: {shot set (flags BIT_kBandAside) TRUE}.
bool CamShot::SyncFlags(CamShot& shot, DataNode& value, DataArray* path, int index, PropOp op) {
    if (index == path->Size()) return PropSync(shot.mFlags, value, path, index, op);
    const int mask = DataBitMask(path->Node(index));
    if (op == kPropGet) value = (shot.mFlags & mask) > 0;
    if (op == kPropSet) shot.mFlags = value.Int() ? shot.mFlags | mask : shot.mFlags & ~mask;
    return true;
}

static const Properties<CamShotCrowd> kCrowdProperties = {
    {"crowd", &CamShotCrowd::mCrowd},
    {"crowd_rotate", &CamShotCrowd::mRotate},
};

bool PropSync(CamShotCrowd& crowd, DataNode& value, DataArray* path, int index, PropOp op) {
    return kCrowdProperties.Sync(crowd, value, path, index, op);
}

CamShotCrowd* CamShot::Crowd(int index) {
    return index >= 0 && index < std::ssize(mCrowds) ? &mCrowds[index] : nullptr;
}

CamShotFrame* CamShot::Keyframe(int index) {
    return index >= 0 && index < std::ssize(mKeyframes) ? &mKeyframes[index] : nullptr;
}

CamShot::CamShot() = default;

CamShot::~CamShot() {
    UnHide();
    if (sCurrent == this) sCurrent = nullptr;
}

Yrn::Object* CamShot::AnimTarget() {
    static Yrn::Object* const sTarget = Yrn::Object::NewObject(Yrn::Object::StaticClassName());
    return sTarget;
}

// ---- Its run

bool CamShot::TellType(Symbol message) {
    const ObjPtr<CamShot> self(nullptr, this);
    HandleType(Message(message));
    return self;
}

void CamShot::StartAnim() {
    sCurrent = this;
    if (!TellType("start_shot")) return;
    if (auto* const world = dynamic_cast<WorldDir*>(Dir())) {
        if (mFadeTime > 0) world->StartBlur(mFadeTime, mFadeTime, Units());
        world->SetCrowds(mCrowds);
    }
    mStarted = false;
    mShotOver = false;
    mLastNext = mLastPrevious = nullptr;
    mShake = CameraShake();
    for (const CamShotCrowd& crowd : mCrowds) crowd.Apply();
    DoHide();
}

void CamShot::EndAnim() {
    UnHide();
    if (TellType("stop_shot") && sCurrent == this) sCurrent = nullptr;
}

void CamShot::SetFrame(float frame, float blend) {
    if (mBusy) return;
    RndAnimatable::SetFrame(frame, blend);
    RndCam* const cam = GetCam();
    if (!cam || mKeyframes.empty()) return;

    const ObjPtr<CamShot> self(nullptr, this); // scripts hear of the frame
    mBusy = true;
    mPathFrame = -1; // the animation that goes along may set it
    if (mSyncAnim && EndFrame() > 0) mSyncAnim->SetFrame(frame * mSyncAnim->EndFrame() / EndFrame(), 1);
    if (!self) return;
    const Moment now = GetKey(frame);
    if (mEnabled) {
        MoveCamera(now, blend, *cam);
        TellOfFrame(frame);
    } else {
        now.mNext->UpdateTarget();
        if (now.mPrevious) now.mPrevious->UpdateTarget();
    }
    if (self) mBusy = false;
}

// A keyframe that begins to count looks straight at its targets.
void CamShot::MoveCamera(const Moment& now, float blend, RndCam& cam) {
    if (now.mNext != mLastNext) now.mNext->UpdateTarget();
    if (now.mPrevious) {
        if (now.mPrevious != mLastNext && now.mPrevious != mLastPrevious) now.mPrevious->UpdateTarget();
        mLastPrevious = now.mPrevious;
        now.mPrevious->Interp(*now.mNext, now.mWeight, blend, cam);
    } else {
        CamShotFrame(this).Interp(*now.mNext, 1, blend, cam);
    }
    mLastNext = now.mNext;
}

void CamShot::TellOfFrame(float frame) {
    if (CheckShotStarted()) {
        if (!TellType("shot_started")) return;
        mStarted = true;
    }
    if (CheckShotOver(frame)) SetShotOver();
}

bool CamShot::CheckShotOver(float frame) { return !mShotOver && !mLooping && frame >= mTotalDuration; }

void CamShot::SetShotOver() {
    if (TellType("shot_over")) mShotOver = true;
}

float CamShot::GetDurationSeconds() const { return Units() == kTaskBeats ? 0 : mTotalDuration / 30; }
float CamShot::DeltaTime() const { return TheTaskMgr.DeltaTime(Units()); }

float CamShot::Along() const {
    if (!mPath) return 0;
    if (mPathFrame >= 0) return mPathFrame;
    return mTotalDuration > 0 ? GetFrame() / mTotalDuration : 0;
}

// Still while the game is paused.
void CamShot::Shake(float frequency, float amplitude, const Vector2& maxDegrees, Transform& view) {
    const Vector2 maxAngle = maxDegrees * kRadiansPerDegree;
    if (DeltaTime() > 0) mShake.Advance(frequency, amplitude, maxAngle);
    mShake.ApplyTo(view);
}

// ---- Hiding and showing. Only what was changed is changed back.

void CamShot::DoHide() {
    if (mHidden) return;
    const auto set = [](const ObjPtrList<RndDrawable>& wanted, bool showing,
                        ObjPtrList<RndDrawable>& changed) {
        for (RndDrawable* const draw : wanted) {
            if (!draw || draw->Showing() == showing) continue;
            draw->SetShowing(showing);
            changed.push_back(draw);
        }
    };
    set(mHideList, false, mHid);
    set(mShowList, true, mShowed);
    mHidden = true;
}

void CamShot::UnHide() {
    if (!mHidden) return;
    for (RndDrawable* const draw : mShowed) draw->SetShowing(false);
    for (RndDrawable* const draw : mHid) draw->SetShowing(true);
    mShowed.clear();
    mHid.clear();
    mHidden = false;
}

// ---- Crowds

void CamShotCrowd::Apply() const {
    if (mCrowd) mCrowd->Set3DCharList(mPlaces);
}

void CamShotCrowd::AddSelected(bool instead) {
    if (!mCrowd) return;
    const float fullness = mCrowd->Fullness();
    mCrowd->Set3DCharList({}); // places have their numbers while everybody is there
    mCrowd->SetFullness(1, mCrowd->Fullness3D());
    const std::vector<WorldCrowd::Place> selected = mCrowd->SelectedPlaces();
    if (instead && !selected.empty()) mPlaces.clear();
    for (const WorldCrowd::Place& place : selected)
        if (!Contains(mPlaces, place)) mPlaces.push_back(place);
    Apply();
    mCrowd->SetFullness(fullness, mCrowd->Fullness3D());
}

// ---- The camera

RndCam* CamShot::GetCam() const {
    if (mOverrideCam) return mOverrideCam;
    const auto* const scene = dynamic_cast<const PanelDir*>(Dir());
    return scene ? scene->Cam() : nullptr;
}

void CamShot::SetOverrideCam(RndCam* cam) { mOverrideCam = cam; }

void CamShot::PlaceCamera(RndCam& cam) {
    const ObjPtr<RndCam> former(mOverrideCam);
    SetOverrideCam(&cam);
    SetFrame(GetFrame(), 1);
    SetOverrideCam(former);
}

bool CamShot::SetPos(CamShotFrame& frame) {
    RndCam* const cam = GetCam();
    if (!cam) return false;
    Transform& offset = frame.mWorldOffset;
    offset = cam->WorldXfm();
    frame.mScreenOffset = {};
    if (frame.HasTargets()) {
        // Sideways, until the targets lie straight ahead: the offset on the screen holds the rest.
        const Vector3 targets = frame.GetCurrentTargetPosition();
        Vector2 seen;
        cam->WorldToScreen(targets, seen);
        frame.mScreenOffset = {(seen.x - 0.5f) * 2, (seen.y - 0.5f) * -2};
        const Vector3 way = targets - offset.v;
        offset.v = targets + offset.m.y * -Dot(way, offset.m.y);
    }
    frame.mFieldOfView = cam->YFov();
    if (RndTransformable* const parent = frame.mParent.Resolve()) {
        Transform place = parent->WorldXfm(), inverse;
        if (!frame.mUseParentRotation) place.m.Identity();
        Invert(place, inverse);
        Multiply(offset, inverse, offset);
    }
    if (mPath && !mRelativeTo && &frame == &mKeyframes.front()) {
        Transform start;
        mPath->MakeTransform(0, start, true, 1);
        offset.v -= start.v;
        if (!frame.HasTargets()) offset.m.Identity();
    }
    return true;
}

// ---- Keyframes

void CamShot::CacheFrames() {
    mTotalDuration = 0;
    for (CamShotFrame& frame : mKeyframes) {
        frame.mStart = mTotalDuration;
        mTotalDuration += frame.mDuration + frame.mBlend;
    }
    mLastNext = mLastPrevious = nullptr;
}

bool CamShot::LoopsBack() const {
    return mLooping && mLoopKeyframe >= 0 && mLoopKeyframe < std::ssize(mKeyframes);
}

CamShot::Moment CamShot::GetKey(float frame) {
    CamShotFrame &first = mKeyframes.front(), &last = mKeyframes.back();
    const auto alone = [](CamShotFrame& only) { return Moment{nullptr, &only, 1}; };
    const auto leave = [&](CamShotFrame& from, CamShotFrame& to) {
        return frame > from.End() ? Moment{&from, &to, (frame - from.End()) / from.mBlend} : alone(from);
    };
    if (!(frame > 0) || !(mTotalDuration > 0)) return alone(first); // also for what is no number

    if (frame >= last.mStart && LoopsBack()) {
        CamShotFrame& loop = mKeyframes[mLoopKeyframe];
        const float span = mTotalDuration - loop.mStart;
        if (frame >= mTotalDuration && span > 0) frame = loop.mStart + Mod(frame - mTotalDuration, span);
        if (frame >= last.mStart && last.mBlend > 0) return leave(last, loop);
    }
    if (frame >= last.mStart) return alone(last);

    const auto next = std::upper_bound(mKeyframes.begin(), mKeyframes.end(), frame,
                                       [](float at, const CamShotFrame& key) { return at < key.mStart; });
    return leave(*std::prev(next), *next);
}

void CamShot::SplitKeyframe(float time, float blendBefore, float blendAfter) {
    if (!mPersistent || mKeyframes.empty()) return;
    const Moment now = GetKey(time);
    CamShotFrame& before = now.mPrevious ? *now.mPrevious : *now.mNext;
    const float offset = time - before.mStart, rest = before.mDuration + before.mBlend - offset;
    constexpr float kSameTime = 1.1920929e-07f;
    if (std::abs(offset) < kSameTime) return;

    CamShotFrame after(before);
    after.BeginAnew();
    after.mBlend = std::min(blendAfter, rest);
    after.mDuration = rest - after.mBlend;
    before.mBlend = std::min({blendBefore, before.mBlend, offset});
    before.mDuration = offset - before.mBlend;
    mKeyframes.insert(mKeyframes.begin() + (&before - mKeyframes.data()) + 1, after);
    CacheFrames();
}

void CamShot::SetCamAnim(RndCamAnim* anim) {
    const bool fits =
        mPath && anim && anim->StartFrame() == mPath->StartFrame() && anim->EndFrame() == mPath->EndFrame();
    if (!anim || fits) mCamAnim = anim;
}

// One of another length gets a track that changes nothing, from the path's first frame to its last.
void CamShot::SetPropAnim(RndPropAnim* anim) {
    if (anim && !mPath) return;
    if (anim && (anim->StartFrame() != mPath->StartFrame() || anim->EndFrame() != mPath->EndFrame())) {
        const DataArrayPtr filter{Symbol("filter")};
        if (PropKeys* const track = anim->AddKeys(this, filter, PropKeys::kFloat)) {
            for (const float frame : {mPath->StartFrame(), mPath->EndFrame()})
                track->SetKeyVal(frame, mFilter);
        }
    }
    mPropAnim = anim;
}
