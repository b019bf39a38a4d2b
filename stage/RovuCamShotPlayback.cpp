#include "core/Msg.h"
#include "render/PostProc.h"
#include "stage/RovuCamShot.h"
#include "stage/V6CrowdAudio.h"
#include "ui/UIProxy.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

// ---- Start and end

// How loud the crowd is, and what the blur is tinted with
static void SetMood(float crowdDb, bool tint, Yrn::Color color) {
    if (TheV6CrowdAudio) TheV6CrowdAudio->SetCamShotVolume(crowdDb);
    if (DOFProc::Params()) DOFProc::Params()->SetTint(tint, color);
}

void RovuCamShot::StartAnim() {
    if (mPlaying) mPlaying->EndAnim();
    ResetNextShot();
    for (std::size_t i = 0; i < mTargets.size(); ++i)
        if (mTargets[i].target) StartTarget(mTargets[i]);
    if (mEventAtStart) mEventAtStart->Trigger();
    mCurTrigger = 0;
    mLastTriggerFrame = -1e30f;
    mChainDuration = GetTotalDuration();
    SetMood(mCrowdAudioVolume, mDofTint, mDofTintColor);
    CamShot::StartAnim();
}

void RovuCamShot::StartTarget(Target& target) {
    target.frozen = false;
    target.saved = target.target->LocalXfm();
    if (target.teleport) TeleportTarget(target.target, target.to, false);
    if (Character* const figure = target.Figure()) {
        figure->SetForceLod(target.forceLod);
        // The shot before may have had it play the same.
        const auto same = [&](const Target& before) {
            return before.Figure() == figure && before.anim == target.anim;
        };
        if (!mChainedBy || std::none_of(mChainedBy->mTargets.begin(), mChainedBy->mTargets.end(), same)) {
            const DataArrayPtr request(new DataArray(7));
            const DataNode arguments[] = {DataNode(static_cast<Yrn::Object*>(figure)),
                                          DataNode(target.anim.c_str()),
                                          DataNode(target.fastForward / FramesPerUnit()),
                                          DataNode(static_cast<int>(Units())), DataNode(target.forwardEvent)};
            request->Node(1) = DataNode(Symbol("play_group"));
            for (int i = 0; i < std::ssize(arguments); ++i) request->Node(2 + i) = arguments[i];
            HandleType(request);
        }
    }
    if (!target.envOverride) return;
    target.savedEnv = EnvironOf(target);
    SetEnviron(target, target.envOverride);
}

void RovuCamShot::EndAnim() {
    if (mPlaying) { // its own end came when the chain left it
        mPlaying->EndAnim();
        return ResetNextShot();
    }
    for (std::size_t i = 0; i < mTargets.size(); ++i) EndTarget(mTargets[i]);
    if (mEventAtEnd) mEventAtEnd->Trigger();
    if (mResetEventAtStart && mEventAtStart) mEventAtStart->BasicReset();
    SetMood(0, false, {}); // the next shot may be a plain one
    CamShot::EndAnim();
}

void RovuCamShot::EndTarget(Target& target) {
    if (!target.target) return;
    if (target.teleport && target.comesBack) TeleportTarget(target.target, target.saved, true);
    if (target.envOverride) SetEnviron(target, target.savedEnv);
    Character* const figure = target.Figure();
    if (!figure) return;
    if (target.frozen) figure->SetFrozen(false);
    figure->SetForceLod(-1);
    if (!target.focusInterest) return;
    figure->SetFocusInterest(nullptr, 1);
    auto* const member = dynamic_cast<V6Character*>(figure);
    if (member && target.focusHeadWeight > 0) member->SetHeadLookatWeight(0);
}

void RovuCamShot::TeleportTarget(RndTransformable* object, const Transform& place, bool returning) {
    object->SetLocalXfm(place);
    auto* const figure = dynamic_cast<Character*>(object);
    if (!figure) return;
    figure->SetTeleported();
    HandleType(Message("teleport_char", static_cast<Yrn::Object*>(figure), returning ? 1 : 0));
}

RndEnviron* RovuCamShot::EnvironOf(const Target& target) const {
    if (const Character* const figure = target.Figure()) return figure->Environ();
    auto* const proxy = dynamic_cast<UIProxy*>(target.target.Ptr());
    const DataNode* const environ = proxy ? proxy->TryProperty("environ") : nullptr;
    return environ ? dynamic_cast<RndEnviron*>(environ->GetObj()) : nullptr;
}

bool RovuCamShot::SetEnviron(const Target& target, RndEnviron* environ) {
    if (Character* const figure = target.Figure()) {
        figure->SetEnviron(environ);
        return true;
    }
    auto* const proxy = dynamic_cast<UIProxy*>(target.target.Ptr());
    if (proxy) proxy->SetProperty("environ", DataNode(static_cast<Yrn::Object*>(environ)));
    return proxy;
}

// ---- Frames

bool RovuCamShot::CheckShotStarted() { return !mDriven && CamShot::CheckShotStarted(); }

bool RovuCamShot::CheckShotOver(float frame) {
    return !mDriven && frame >= mChainDuration && CamShot::CheckShotOver(frame);
}

// Decides which shot of the chain it is.
void RovuCamShot::SetPreFrame(float frame, float) {
    mPreFramed = true;
    if (frame < OwnDuration() || mNextShots.empty()) {
        if (mPlaying) ResetNextShot();
        return;
    }
    frame -= OwnDuration();
    GoBack(frame);
    GoOn(frame - mChainOffset);
    if (mPlaying) mPlaying->SetPreFrame(frame - mChainOffset, 1);
}

void RovuCamShot::GoBack(float frame) {
    while (frame < mChainOffset && mChainPosition > 0) {
        mPlaying = Chained(--mChainPosition);
        if (!mPlaying) return ResetNextShot();
        mPlayingDuration = mPlaying->GetTotalDuration();
        mChainOffset -= mPlayingDuration;
    }
}

// The last one goes on past its end.
void RovuCamShot::GoOn(float frame) {
    while (frame >= mPlayingDuration) {
        RovuCamShot* const next = Chained(mChainPosition + 1);
        if (!next) {
            mPlayingDuration = std::numeric_limits<float>::max();
            return;
        }
        ++mChainPosition;
        frame -= mPlayingDuration;
        mChainOffset += mPlayingDuration;
        if (mPlaying) {
            mPlaying->EndAnim();
        } else {
            EndAnim();
        }
        mPlaying = next;
        next->mChainedBy = this;
        next->StartAnim();
        mPlayingDuration = next->GetTotalDuration();
    }
}

RovuCamShot* RovuCamShot::Chained(int position) const {
    if (position < 0 || position >= mNextShots.size()) return nullptr;
    return *std::next(mNextShots.begin(), position);
}

void RovuCamShot::ResetNextShot() {
    mChainPosition = -1;
    mPlaying = nullptr;
    mChainOffset = mPlayingDuration = 0;
}

void RovuCamShot::SetFrame(float frame, float blend) {
    if (!mPreFramed) SetPreFrame(frame, blend);
    if (CheckShotOver(frame)) SetShotOver();
    if (mPlaying) {
        const ObjPtr<RovuCamShot> playing(mPlaying);
        playing->mDriven = true;
        playing->SetFrame(frame - OwnDuration() - mChainOffset, blend);
        if (playing) playing->mDriven = false;
        RndAnimatable::SetFrame(frame, blend);
    } else {
        AnimateShot(frame, blend);
    }
    mPreFramed = false;
}

void RovuCamShot::AnimateShot(float frame, float blend) {
    for (Target& target : mTargets) {
        if (!target.target) continue;
        Character* const figure = target.Figure();
        if (figure && target.freeze && !target.frozen && frame >= target.freezeDelay) {
            figure->SetFrozen(true);
            target.frozen = true;
        }
        if (target.teleportHold) target.target->SetLocalXfm(target.to);
        if (figure && target.focusInterest) Focus(target, frame);
    }
    FireTriggers(frame);
    CamShot::SetFrame(frame, blend);
}

// The head follows the eyes, in and out with ease.
void RovuCamShot::Focus(Target& target, float frame) {
    Character& figure = *target.Figure();
    auto* const member = target.focusHeadWeight > 0 ? dynamic_cast<V6Character*>(&figure) : nullptr;
    const float end = target.focusStart + target.focusDuration;
    if (frame < target.focusStart || frame > end) {
        figure.SetFocusInterest(nullptr, 1);
        if (member) member->SetHeadLookatWeight(0);
        return;
    }
    if (!figure.SetFocusInterest(target.focusInterest, 1) || !member) return;
    const float in = target.focusHeadBlendIn, out = target.focusHeadBlendOut;
    float way = 1;
    if (in > 0 && frame <= target.focusStart + in)
        way = (frame - target.focusStart) / in;
    else if (out > 0 && frame >= end - out)
        way = (end - frame) / out;
    member->SetHeadLookatWeight(0.5f - 0.5f * std::cos(std::numbers::pi_v<float> * way));
}

// ---- Triggers

void RovuCamShot::SortTriggers() {
    std::stable_sort(mTriggers.begin(), mTriggers.end(),
                     [](const TimedTrigger& a, const TimedTrigger& b) { return a.frame < b.frame; });
    ResetCurTrigger(mLastTriggerFrame);
}

void RovuCamShot::ResetCurTrigger(float frame) {
    mCurTrigger = 0;
    while (mCurTrigger < mTriggers.size() && mTriggers[mCurTrigger].frame < frame) ++mCurTrigger;
}

void RovuCamShot::FireTriggers(float frame) {
    if (mLastTriggerFrame > frame) ResetCurTrigger(frame);
    mLastTriggerFrame = frame;
    while (mCurTrigger < mTriggers.size() && frame > mTriggers[mCurTrigger].frame) {
        const ObjPtr<RndTriggerGroup> group(mTriggers[mCurTrigger].group);
        EventTrigger* const trigger = mTriggers[mCurTrigger++].trigger;
        if (trigger) trigger->Trigger();
        if (group) group->FireGroupTrigger();
    }
}
