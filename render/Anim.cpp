#include "render/Anim.h"

#include "core/Record.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kAnimRevision = 1;

struct RateRow {
    TaskUnits mUnits;
    float mFramesPerUnit;
};
constexpr RateRow kRates[RndAnimatable::kRates] = {
    {kTaskSeconds, 30}, {kTaskBeats, 480}, {kTaskUISeconds, 30}, {kTaskBeats, 1}, {kTaskTutorialSeconds, 30}};

AnimTask* PlayOf(const Yrn::Object& object) {
    for (ObjRef* ref : object.Refs())
        if (auto* task = dynamic_cast<AnimTask*>(ref)) return task;
    return nullptr;
}

} // namespace

const Messages<RndAnimatable> RndAnimatable::kMessages = {
    {"set_frame", [](RndAnimatable& self, Args args) { self.SetFrame(args.Float(0), args.Float(1, 1)); }},
    {"set_key", &RndAnimatable::SetKey},
    {"start_frame", &RndAnimatable::StartFrame},
    {"end_frame", &RndAnimatable::EndFrame},
    {"animate", &RndAnimatable::OnAnimate},
    {"is_animating", &RndAnimatable::IsAnimating},
    {"stop_animation", &RndAnimatable::StopAnimation},
};

const Properties<RndAnimatable> RndAnimatable::kProperties = {
    {"frame", [](RndAnimatable& self) { return self.GetFrame(); },
     [](RndAnimatable& self, const DataNode& value) { self.SetFrame(value.Float(), 1); }},
    {"rate", &RndAnimatable::mRate, &RndAnimatable::CheckRate},
};

TaskUnits RndAnimatable::Units(Rate rate) { return ::kRates[rate].mUnits; }
float RndAnimatable::FramesPerUnit(Rate rate) { return ::kRates[rate].mFramesPerUnit; }

// ---- Plays

AnimTask* RndAnimatable::Animate(float blend, bool wait, float delay) {
    return Animate(blend, wait, delay, mRate, StartFrame(), EndFrame(), 0, 1, Loop() ? "loop" : "range");
}

AnimTask* RndAnimatable::Animate(float blend, bool wait, float delay, Rate rate, float start, float end,
                                 float period, float scale, Symbol type) {
    static const Symbol kDest("dest"), kLoop("loop");
    if (type == kDest) start = mFrame;
    const float speed =
        period != 0 ? std::abs((end - start) / period) : std::abs(scale) * FramesPerUnit(rate);
    if (const AnimTask* running = wait ? AnimTask::Find(AnimTarget()) : nullptr)
        delay += running->TimeUntilEnd();
    auto* task = new AnimTask(this, {start, end, speed, type == kLoop, blend});
    task->Start(Units(rate), delay);
    return task;
}

AnimTask* RndAnimatable::Animate(float start, float end, TaskUnits units, float period, float blend) {
    const float speed = period != 0 ? std::abs((end - start) / period)
                                    : FramesPerUnit(units == kTaskBeats ? kRateBeatFine : kRateSong);
    auto* task = new AnimTask(this, {start, end, speed, false, blend});
    task->Start(units, 0);
    return task;
}

// {anim animate (blend 0.5) (end 30) (type loop)}: what is left out is as for a play of the whole animation.
DataNode RndAnimatable::OnAnimate(Args args) {
    float blend = 0, delay = 0, start = StartFrame(), end = EndFrame(), period = 0, scale = 1;
    bool wait = false;
    int rate = mRate;
    Symbol type = Loop() ? "loop" : "range";
    const DataArray* settings = args.Message();
    settings->FindData("blend", blend);
    settings->FindData("wait", wait);
    settings->FindData("delay", delay);
    settings->FindData("rate", rate);
    settings->FindData("start", start);
    settings->FindData("end", end);
    settings->FindData("period", period);
    settings->FindData("scale", scale);
    settings->FindData("type", type);
    return Animate(blend, wait, delay, Rate(std::clamp(rate, 0, kRates - 1)), start, end, period, scale,
                   type);
}

bool RndAnimatable::IsAnimating() { return PlayOf(*this); }

void RndAnimatable::StopAnimation() {
    while (AnimTask* task = PlayOf(*this)) delete task;
}

AnimTask::AnimTask(RndAnimatable* animation, const Play& play) : mPlay(play) {
    mAnimation = animation;
    mTarget = animation->AnimTarget();
    animation->StartAnim();
}

AnimTask::~AnimTask() { delete mFormer.Ptr(); }

void AnimTask::Start(TaskUnits units, float delay) {
    mUnits = units;
    mDelay = std::max(delay, 0.0f);
    mDue = TheTaskMgr.Time(units) + delay;
    TheTaskMgr.Start(this, units, delay);
}

AnimTask* AnimTask::Find(Yrn::Object* target) { return FindOther(target, nullptr, false); }

// With `running` only plays that have begun and hold their own.
AnimTask* AnimTask::FindOther(Yrn::Object* target, const AnimTask* than, bool running) {
    if (!target) return nullptr;
    const std::vector<ObjRef*>& refs = target->Refs();
    for (auto ref = refs.rbegin(); ref != refs.rend(); ++ref) {
        auto* task = dynamic_cast<AnimTask*>(*ref);
        if (!task || task == than || task->mTarget != target) continue;
        if (!running || (task->mStarted && !task->mGivingWay)) return task;
    }
    return nullptr;
}

float AnimTask::TimeUntilEnd() const {
    if (mPlay.mLoop || mPlay.mFramesPerUnit == 0) return 0;
    // Its clock may have been set back since it was started.
    const float wait = mStarted ? 0 : std::clamp(mDue - TheTaskMgr.Time(mUnits), 0.0f, mDelay);
    return wait + std::max(std::abs(mPlay.mEnd - mPlay.mStart) / mPlay.mFramesPerUnit - mElapsed, 0.0f);
}

float AnimTask::FrameAt(float elapsed) const {
    const float length = std::abs(mPlay.mEnd - mPlay.mStart);
    float frames = elapsed * mPlay.mFramesPerUnit;
    if (length == 0) return mPlay.mStart;
    frames = mPlay.mLoop ? std::fmod(frames, length) : std::min(frames, length);
    return mPlay.mEnd > mPlay.mStart ? mPlay.mStart + frames : mPlay.mStart - frames;
}

// The play before this one goes on underneath while this one blends in, and ends at once otherwise.
void AnimTask::TakeOver() {
    mStarted = true;
    while (AnimTask* other = FindOther(mTarget, this, true)) {
        if (mPlay.mBlend > 0 && !mFormer) {
            mFormer = other;
            other->mGivingWay = true;
        } else {
            delete other;
        }
    }
}

void AnimTask::Poll(float elapsed) {
    if (!mStarted) TakeOver();
    mElapsed = elapsed;
    const float blend = mPlay.mBlend > 0 ? std::min(elapsed / mPlay.mBlend, 1.0f) : 1;
    if (blend == 1) delete mFormer.Ptr();

    const ObjPtr<AnimTask> self(nullptr, this); // whatever the frame sets off may end this play
    RndAnimatable* const animation = mAnimation;
    const bool ended = !mPlay.mLoop && TimeUntilEnd() == 0;
    // Rounding must not stop it just short of its last keys.
    animation->SetFrame(ended && mPlay.mFramesPerUnit != 0 ? mPlay.mEnd : FrameAt(elapsed), blend);
    if (!self || !ended) return;
    animation->EndAnim();
    if (self) delete this;
}

void AnimTask::Replace(Yrn::Object* from, Yrn::Object* to) {
    auto* animation = dynamic_cast<RndAnimatable*>(to);
    if (from == mAnimation.Object() && animation)
        mAnimation = animation;
    else if (from == mAnimation.Object())
        return delete this;
    if (from != mTarget.Object()) return;
    mTarget = to;
    if (!to) delete this;
}

// ---- Records and copies

int SyncAnimRevision(Record& record, int current) {
    unsigned revision = current;
    record(revision);
    return static_cast<int>(std::min<unsigned>(revision, current));
}

void RndAnimatable::SyncRecord(Record& record) {
    record.Revision(kAnimRevision);
    record(mFrame, mRate);
    CheckRate();
}

void RndAnimatable::CheckRate() {
    if (mRate < 0 || mRate >= kRates) mRate = kRateSong;
}

void RndAnimatable::Copy(const Yrn::Object* from, CopyType) {
    const auto* other = dynamic_cast<const RndAnimatable*>(from);
    if (!other) return;
    mFrame = other->mFrame;
    mRate = other->mRate;
}
