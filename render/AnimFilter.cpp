#include "render/AnimFilter.h"

#include "core/Rand.h"
#include "core/Record.h"
#include "render/Visit.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kAnimFilterRevision = 2;

} // namespace

const Messages<RndAnimFilter> RndAnimFilter::kMessages = {};

const Properties<RndAnimFilter> RndAnimFilter::kProperties = {
    {"anim", &RndAnimFilter::GetAnim, &RndAnimFilter::SetAnim},
    {"scale", &RndAnimFilter::Speed, &RndAnimFilter::SetSpeed},
    {"offset", &RndAnimFilter::mOffset},
    {"period", &RndAnimFilter::mPeriod},
    {"start", &RndAnimFilter::mStart},
    {"end", &RndAnimFilter::mEnd},
    {"snap", &RndAnimFilter::mSnap},
    {"jitter", &RndAnimFilter::mJitter, &RndAnimFilter::ForgetJitter},
    {"type", &RndAnimFilter::mType},
};

void RndAnimFilter::SetSpeed(float scale) { mScale = std::fabs(scale); }

void RndAnimFilter::SetAnim(RndAnimatable* anim) {
    mAnim = anim;
    if (!anim) return;
    mRate = anim->GetRate();
    mStart = anim->StartFrame();
    mEnd = anim->EndFrame();
}

// ---- From the filter's frames to the animation's

float RndAnimFilter::Scale() const {
    if (mPeriod != 0) return (mEnd - mStart) / (mPeriod * FramesPerUnit());
    return mEnd >= mStart ? mScale : -mScale;
}

float RndAnimFilter::FrameOffset() const { return mEnd >= mStart ? mOffset : mOffset + (mStart - mEnd); }

float RndAnimFilter::FilterFrame(float frame) const {
    const float scale = Scale();
    return (frame - FrameOffset()) / (scale == 0 ? 1 : scale);
}

float RndAnimFilter::StartFrame() { return mAnim ? FilterFrame(mStart) : 0; }

float RndAnimFilter::EndFrame() {
    if (!mAnim) return 0;
    const float start = FilterFrame(mStart), end = FilterFrame(mEnd);
    return mType == kShuttle ? start + 2 * (end - start) : end; // there and back
}

float RndAnimFilter::MapFrame(float frame) {
    frame = frame * Scale() + FrameOffset();
    if (mSnap != 0) frame = mSnap * std::trunc(frame / mSnap + 0.5f);
    if (mJitter != 0 && frame != mJitterFrame) {
        mJitterFrame = frame;
        frame += RandomFloat(-mJitter, mJitter);
    }
    return KeepInRange(frame);
}

float RndAnimFilter::KeepInRange(float frame) const {
    const float low = std::min(mStart, mEnd), high = std::max(mStart, mEnd), length = high - low;
    if (mType == kRange) return std::clamp(frame, low, high);
    if (mType != kLoop && mType != kShuttle) return frame;
    if (length == 0) return low;
    const float rounds = std::floor((frame - low) / length);
    frame = std::clamp(frame - rounds * length, low, high);
    const bool back = mType == kShuttle && std::fmod(rounds, 2.0f) != 0;
    return back ? mStart + mEnd - frame : frame;
}

// Filters may filter one another in a circle, which does nothing.
void RndAnimFilter::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    const Visit visit(*this, Visit::kEndCircles);
    if (mAnim && !visit.Refused()) mAnim->SetFrame(MapFrame(frame), blend);
}

void RndAnimFilter::ListAnimChildren(std::list<RndAnimatable*>& children) const {
    if (mAnim) children.push_back(mAnim);
}

// ---- Records and copies

void RndAnimFilter::SyncRecord(Record& record) {
    const int revision = record.Revision(kAnimFilterRevision);
    Yrn::Object::SyncRecord(record);
    RndAnimatable::SyncRecord(record);
    SyncFields(record, revision);
}

void RndAnimFilter::SyncFields(Record& record, int revision) {
    record(mAnim, mScale, mOffset, mStart, mEnd);
    if (revision > 0) {
        record(mType, mPeriod);
    } else {
        bool loop = false;
        record(loop);
        mType = loop ? kLoop : kRange;
    }
    if (revision > 1) record(mSnap, mJitter);
}

void RndAnimFilter::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndAnimatable::Copy(from, type);
    const auto* other = dynamic_cast<const RndAnimFilter*>(from);
    if (!other || type == kCopyPartial) return;
    Record::CopyFields(*other, *this, [](RndAnimFilter& each, Record& record) {
        each.SyncFields(record, kAnimFilterRevision);
    });
}
