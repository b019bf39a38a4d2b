#include "meta/shell/RovuList.h"

#include "core/Record.h"
#include "core/Task.h"
#include "ui/UI.h"

#include <algorithm>
#include <cmath>

constexpr int kRovuListRevision = 18; // before: a UIList's record

const Messages<RovuList> RovuList::kMessages = {};
const Properties<RovuList> RovuList::kProperties = {
    {"focus_anim", &RovuList::mFocusAnim},
    {"pulse_anim", &RovuList::mPulseAnim},
};

void RovuList::Init() {
    if (TheUI) TheUI->InitResources(StaticClassName());
    Register<RovuList>();
}

RovuList::RovuList() = default;

// The selected row is there already when the list appears.
void RovuList::Enter() {
    UIList::Enter();
    Row& row = mRows[SelectedDisplay()];
    row.mState = kFocusing;
    row.mStart = TheTaskMgr.UISeconds();
    if (mFocusAnim)
        row.mStart -= (mFocusAnim->EndFrame() - mFocusAnim->StartFrame()) / mFocusAnim->FramesPerUnit();
}

void RovuList::AdjustTrans(Transform& xfm, const UIListElementDrawState& element) {
    if (!mFocusAnim) return;
    Row& row = mRows[element.mDisplay];
    const bool selected = element.mWidgetState == kUIListWidgetHighlight;
    const bool rising = row.mState == kFocusing || row.mState == kFocused;
    if (selected != rising) StartAnim(row, selected ? kFocusing : kUnfocusing);
    Transform moved;
    UpdateAnim(row)->MakeTransform(row.mFrame, moved, true, 1);
    Multiply(xfm, moved, xfm);
}

// One that turns round halfway goes on from where it is.
void RovuList::StartAnim(Row& row, AnimState state) {
    const bool rising = row.mState == kFocusing || row.mState == kFocused;
    const float rest = rising ? mFocusAnim->EndFrame() : mFocusAnim->StartFrame();
    row.mStart = TheTaskMgr.UISeconds();
    if (row.mState == kFocusing || row.mState == kUnfocusing)
        row.mStart -= std::abs(rest - row.mFrame) / mFocusAnim->FramesPerUnit();
    else
        row.mFrame = rest;
    row.mState = state;
}

// Moves the row's frame on; answers the animation that it counts in.
RndTransAnim* RovuList::UpdateAnim(Row& row) {
    const float now = TheTaskMgr.UISeconds();
    const float first = mFocusAnim->StartFrame(), last = mFocusAnim->EndFrame();
    row.mStart = std::min(row.mStart, now); // the clock may have started again
    const float elapsed = (now - row.mStart) * mFocusAnim->FramesPerUnit();
    switch (row.mState) {
    case kFocusing:
        row.mFrame = std::min(first + elapsed, last);
        if (row.mFrame < last) break;
        row.mState = kFocused;
        row.mStart = now;
        break;
    case kUnfocusing:
        row.mFrame = std::max(last - elapsed, first);
        if (row.mFrame == first) row.mState = kUnfocused;
        break;
    case kFocused:
        if (mPulseAnim) {
            UpdatePulse(row, now);
            return mPulseAnim;
        }
        row.mFrame = last;
        break;
    case kUnfocused:
        row.mFrame = first;
        break;
    }
    return mFocusAnim;
}

void RovuList::UpdatePulse(Row& row, float now) {
    const float first = mPulseAnim->StartFrame(), length = mPulseAnim->EndFrame() - first;
    const float frame = (now - row.mStart) * mPulseAnim->FramesPerUnit();
    row.mFrame = first + (length > 0 ? std::fmod(frame, length) : 0);
}

// ---- The record

void RovuList::SyncRecord(Record& record) {
    const int revision = record.Revision(kRovuListRevision);
    if (revision < 18) return SyncRecordWithRev(record, revision);
    UIList::SyncRecord(record);
    record(mFocusAnim, mPulseAnim);
}

void RovuList::Copy(const Yrn::Object* from, CopyType type) {
    UIList::Copy(from, type);
    const auto* other = dynamic_cast<const RovuList*>(from);
    if (!other) return;
    mFocusAnim = other->mFocusAnim;
    mPulseAnim = other->mPulseAnim;
}
