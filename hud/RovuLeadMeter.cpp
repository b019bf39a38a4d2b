#include "hud/RovuLeadMeter.h"

#include "core/Record.h"
#include "hud/Cues.h"

#include <algorithm>

namespace {

constexpr int kRovuLeadMeterRevision = 8; // 7: lens; 8: stands before the directory's record
constexpr int kOldestRevision = 6;

// The leading side, 1 or 2; 0 for none.
int GetColor(int difference) { return difference > 0 ? 1 : difference < 0 ? 2 : 0; }

} // namespace

const Messages<RovuLeadMeter> RovuLeadMeter::kMessages = {
    {"refresh", &RovuLeadMeter::SyncScores},
};

const Properties<RovuLeadMeter> RovuLeadMeter::kProperties = {
    {"needle_anim", &RovuLeadMeter::mNeedleAnim},
    {"logo_glow_anim", &RovuLeadMeter::mLogoGlowAnim},
    {"glow_mesh_1", &RovuLeadMeter::mGlowMesh1},
    {"glow_mesh_2", &RovuLeadMeter::mGlowMesh2},
    {"pegged_anim_1", &RovuLeadMeter::mPeggedAnim1},
    {"pegged_anim_2", &RovuLeadMeter::mPeggedAnim2},
    {"lens_mesh", &RovuLeadMeter::mLensMesh},
    {"lens_mat_neutral", &RovuLeadMeter::mLensMatNeutral},
    {"lens_mat_1", &RovuLeadMeter::mLensMat1},
    {"lens_mat_2", &RovuLeadMeter::mLensMat2},
    {"score_diff", &RovuLeadMeter::mScoreDiff, &RovuLeadMeter::SyncScores},
};

void RovuLeadMeter::SyncScores() {
    const int leader = GetColor(mScoreDiff);
    ShowFrame(mLogoGlowAnim, static_cast<float>(leader));
    if (mGlowMesh1) mGlowMesh1->SetShowing(leader == 1);
    if (mGlowMesh2) mGlowMesh2->SetShowing(leader == 2);
    if (mLensMesh) mLensMesh->SetMat(leader == 0 ? mLensMatNeutral : leader == 1 ? mLensMat2 : mLensMat1);
    // Beyond the gauge the needle stays, and the leader's animation takes over.
    if (mScoreDiff < -kMaxDifference || mScoreDiff > kMaxDifference) return;
    ShowFrame(mNeedleAnim, 50 - 50 * (static_cast<float>(mScoreDiff) / kMaxDifference));
}

void RovuLeadMeter::Enter() {
    RndDir::Enter();
    SyncScores();
}

void RovuLeadMeter::Poll() {
    const float frame = 30 * TheTaskMgr.Seconds(TaskMgr::kSet);
    if (mScoreDiff > kMaxDifference) ShowFrame(mPeggedAnim1, frame);
    if (mScoreDiff < -kMaxDifference) ShowFrame(mPeggedAnim2, frame);
}

// ---- As an object

void RovuLeadMeter::SyncParts(Record& record, int revision) {
    record(mNeedleAnim, mLogoGlowAnim, mGlowMesh1, mGlowMesh2, mPeggedAnim1, mPeggedAnim2);
    if (revision > 6) record(mLensMesh, mLensMatNeutral, mLensMat1, mLensMat2);
}

void RovuLeadMeter::Save(BinStream& stream) {
    stream << kRovuLeadMeterRevision << mScoreDiff;
    Record record(stream, Record::kSave);
    if (OwnsRecord()) SyncParts(record, kRovuLeadMeterRevision);
    RndDir::Save(stream);
}

void RovuLeadMeter::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kRovuLeadMeterRevision, kOldestRevision);
    if (revision > 7) {
        const int kept = mScoreDiff;
        record(mScoreDiff);
        if (gLoadingProxyFromDisk) mScoreDiff = kept;
        if (OwnsRecord()) SyncParts(record, revision);
    }
    RndDir::PreLoad(stream);
    PushRev(revision);
}

void RovuLeadMeter::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    RndDir::PostLoad(stream);
    if (revision > 7) return;
    Record record(stream, Record::kLoad);
    record(mScoreDiff);
    SyncParts(record, revision);
}

void RovuLeadMeter::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    const auto* other = dynamic_cast<const RovuLeadMeter*>(from);
    if (!other || type == kCopyPartial) return;
    mScoreDiff = other->mScoreDiff;
    Record::CopyFields(*other, *this, [](RovuLeadMeter& each, Record& record) {
        each.SyncParts(record, kRovuLeadMeterRevision);
    });
}
