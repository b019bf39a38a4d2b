#include "ui/UITrigger.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "core/Task.h"
#include "ui/UIComponent.h"

#include <cmath>

constexpr int kUITriggerRevision = 1; // 0: one event, one animation
static constexpr float kFramesPerSecond = 30;
static constexpr float kLongestBlock = 5; // seconds that a player may be kept waiting

const Messages<UITrigger> UITrigger::kMessages = {
    {"end_time", &UITrigger::EndTime},
    {"play_start_of_anims", &UITrigger::PlayStartOfAnims},
    {"play_end_of_anims", &UITrigger::PlayEndOfAnims},
};
const Properties<UITrigger> UITrigger::kProperties = {{"block_transition", &UITrigger::mBlockTransition}};

// ---- Its time

void UITrigger::Enter() {
    mStartTime = TheTaskMgr.UISeconds();
    mEndTime = 0;
}

void UITrigger::Trigger() {
    EventTrigger::Trigger();
    float seconds = 0;
    for (const Anim& entry : mAnims)
        if (entry.mAnim) seconds = std::max(seconds, entry.mDelay + Duration(entry));
    if (mBlockTransition && seconds > kLongestBlock)
        TheDebug.Notify(MakeString("%s blocks for %.1f seconds", PathName(this), seconds));
    mEndTime = TheTaskMgr.UISeconds() + seconds;
}

float UITrigger::Duration(const Anim& entry) {
    if (entry.mEnable && entry.mPeriod != 0) return entry.mPeriod;
    const float frames = std::abs(EndFrame(entry) - StartFrame(entry));
    const float scale = entry.mEnable && entry.mScale != 0 ? entry.mScale : 1;
    return frames / scale / kFramesPerSecond;
}

// Once the clock has started again, what began before is over.
float UITrigger::EndTime() const { return mStartTime > TheTaskMgr.UISeconds() ? 0 : mEndTime; }

bool UITrigger::IsBlocking() const { return mBlockTransition && !IsDone(); }
bool UITrigger::IsDone() const { return EndTime() <= TheTaskMgr.UISeconds(); }

// ---- Its animations

void UITrigger::CheckAnims() {
    for (Anim& entry : mAnims) {
        if (entry.mAnim) entry.mAnim->SetRate(RndAnimatable::kRateUI);
        entry.mRate = RndAnimatable::kRateUI;
    }
}

float UITrigger::StartFrame(const Anim& entry) {
    return entry.mEnable ? entry.mStart : entry.mAnim->StartFrame();
}
float UITrigger::EndFrame(const Anim& entry) { return entry.mEnable ? entry.mEnd : entry.mAnim->EndFrame(); }

void UITrigger::StopAnimations() {
    for (const Anim& entry : mAnims)
        if (entry.mAnim && entry.mAnim->IsAnimating()) entry.mAnim->StopAnimation();
}

void UITrigger::SetAnimsToStartFrame() {
    for (const Anim& entry : mAnims)
        if (entry.mAnim) entry.mAnim->SetFrame(StartFrame(entry), 1);
}

static constexpr float kHair = 0.01f; // frames

void UITrigger::PlayStartOfAnims() {
    for (const Anim& entry : mAnims) {
        if (!entry.mAnim) continue;
        const float start = StartFrame(entry),
                    step = entry.mEnable && entry.mStart > entry.mEnd ? -kHair : kHair;
        entry.mAnim->Animate(start + step, start, kTaskUISeconds, 0, 0);
    }
}

void UITrigger::PlayEndOfAnims() {
    for (const Anim& entry : mAnims) {
        if (!entry.mAnim) continue;
        const float end = EndFrame(entry), step = entry.mEnable && entry.mStart > entry.mEnd ? -kHair : kHair;
        entry.mAnim->Animate(end - step, end, kTaskUISeconds, 0, 0);
    }
}

DataArray* UITrigger::SupportedEvents() {
    const DataArray* const events = SystemConfig("objects", "UITrigger", "supported_events");
    return events ? events->Array(1) : nullptr;
}

// ---- The record

void UITrigger::SyncRecord(Record& record) {
    if (record.Revision(kUITriggerRevision) == 0) return LoadOldRecord(record);
    EventTrigger::SyncRecord(record);
    record(mBlockTransition);
}

void UITrigger::LoadOldRecord(Record& record) {
    UIComponent component; // triggers were components once
    component.UIComponent::SyncRecord(record);
    Symbol event;
    ObjPtr<RndAnimatable> anim(this);
    record(event, anim, mBlockTransition);

    static const Symbol sEvents("trigger_events");
    for (int i = PropertySize(DataArrayPtr(DataNode(sEvents))); i-- > 0;)
        RemoveProperty(DataArrayPtr(DataNode(sEvents), DataNode(i)));
    InsertProperty(DataArrayPtr(DataNode(sEvents), DataNode(0)), DataNode(event));
    mAnims.clear();
    mAnims.push_back();
    mAnims.back().mAnim = anim;
}

void UITrigger::Copy(const Yrn::Object* from, CopyType type) {
    EventTrigger::Copy(from, type);
    if (const auto* other = dynamic_cast<const UITrigger*>(from)) mBlockTransition = other->mBlockTransition;
}
