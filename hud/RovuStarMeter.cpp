#include "hud/RovuStarMeter.h"

#include "core/Record.h"
#include "hud/Cues.h"

#include <algorithm>

namespace {

constexpr int kRovuStarMeterRevision =
    5; // 2: names in the scene's own file alone; 3: player; 4: engaging; 5: anim group

constexpr float kSpeed = 0.0005f; // a millisecond: full in 2 seconds
constexpr float kReady = 0.5f;

} // namespace

const Messages<RovuStarMeter> RovuStarMeter::kMessages = {};

const Properties<RovuStarMeter> RovuStarMeter::kProperties = {
    {"value", &RovuStarMeter::mValue},
    {"using_star_power", &RovuStarMeter::mUsingStarPower},
    {"main_group", &RovuStarMeter::mMainGroup},
    {"fill_group", &RovuStarMeter::mFillGroup},
    {"ready_group", &RovuStarMeter::mReadyGroup},
    {"anim_group", &RovuStarMeter::mAnimGroup},
    {"engage_anim_1", &RovuStarMeter::mEngageAnim1},
    {"engage_anim_2", &RovuStarMeter::mEngageAnim2},
    {"engaging_1", &RovuStarMeter::mEngaging1},
    {"engaging_2", &RovuStarMeter::mEngaging2},
    {"player", &RovuStarMeter::mPlayer},
};

void RovuStarMeter::Poll() {
    const float frame = 30 * TheTaskMgr.Seconds(TaskMgr::kSet);
    const bool moving = mDisplayedValue != mValue;
    ChaseValue(mValue, 1000 * TheTaskMgr.DeltaSeconds());
    if (mFillGroup) mFillGroup->SetShowing(moving && !mUsingStarPower);
    PollReadyGroup();
    for (RndGroup* running : {mFillGroup.Ptr(), mReadyGroup.Ptr(), mAnimGroup.Ptr()})
        ShowFrame(running, frame);
    ShowFrame(mMainGroup, 100 * mDisplayedValue);
    ShowFrame(mEngageAnim1, mEngaging1 || mUsingStarPower ? frame : 0);
    ShowFrame(mEngageAnim2, mEngaging2 || mUsingStarPower ? frame : 0);
}

void RovuStarMeter::ChaseValue(float value, float ms) {
    const float step = kSpeed * std::abs(ms);
    mDisplayedValue = std::clamp(value, mDisplayedValue - step, mDisplayedValue + step);
}

void RovuStarMeter::PollReadyGroup() {
    if (mReadyGroup) mReadyGroup->SetShowing(mDisplayedValue >= kReady || mUsingStarPower);
}

// ---- As an object: its fields stand before the directory's record.

void RovuStarMeter::SyncFields(Record& record, int revision) {
    if (revision < 2 || record.Copying() || OwnsRecord()) {
        record(mMainGroup, mFillGroup, mReadyGroup);
        if (revision > 3) record(mEngageAnim1, mEngageAnim2);
        if (revision > 4) record(mAnimGroup);
    }
    // A meter inside another scene keeps what that one has said.
    float value = mValue;
    int player = mPlayer;
    bool engaging1 = mEngaging1, engaging2 = mEngaging2;
    record(value);
    if (revision > 2) record(player);
    if (revision > 3) record(engaging1, engaging2);
    if (record.Saving() || (!record.Copying() && gLoadingProxyFromDisk)) return;
    mValue = value;
    mPlayer = player;
    mEngaging1 = engaging1;
    mEngaging2 = engaging2;
}

void RovuStarMeter::Save(BinStream& stream) {
    Record record(stream, Record::kSave);
    SyncFields(record, record.Revision(kRovuStarMeterRevision));
    RndDir::Save(stream);
}

void RovuStarMeter::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncFields(record, record.Revision(kRovuStarMeterRevision));
    RndDir::PreLoad(stream);
}

void RovuStarMeter::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    const auto* other = dynamic_cast<const RovuStarMeter*>(from);
    if (!other || type == kCopyPartial) return;
    Record::CopyFields(*other, *this, [](RovuStarMeter& each, Record& record) {
        each.SyncFields(record, kRovuStarMeterRevision);
    });
}
