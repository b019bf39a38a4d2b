#include "hud/StreakMeter.h"

#include "core/MakeString.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "core/Trig.h"
#include "game/GameMode.h"
#include "hud/Cues.h"

namespace {

constexpr int kStreakMeterRevision = 2; // 1: the label is a UILabel; 2: the wipe is a PropAnim

constexpr float kFaded = 0.9f; // of a part's fade

} // namespace

const Messages<StreakMeter> StreakMeter::kMessages = {
    {"set_multiplier", [](StreakMeter& meter, Args args) { meter.SetMultiplier(args.Int(0)); }},
    {"set_rovu_multiplier", &StreakMeter::SetRovuMultiplier},
    {"break_streak", [](StreakMeter& meter) { meter.BreakStreak(true); }},
    {"star_deploy", &StreakMeter::Overdrive},
    {"star_deploy_stop", &StreakMeter::EndOverdrive},
    {"reset", &StreakMeter::Reset},
    {"set_wipe", &StreakMeter::SetWipe},
    {"super_streak", &StreakMeter::GlowBlue},
};

const Properties<StreakMeter> StreakMeter::kProperties = {
    {"streak_multiplier", &StreakMeter::mStreakMultiplier},
    {"rovu_multiplier", &StreakMeter::mRovuMultiplier},
    {"max_multiplier", &StreakMeter::mMaxMultiplier},
    {"show_rovu_mult", &StreakMeter::mShowRovuMultiplier},
};

// ---- The multiplier

bool StreakMeter::SetMultiplier(int multiplier) {
    if (multiplier == mStreakMultiplier || multiplier > mMaxMultiplier) return false;
    mStreakMultiplier = multiplier;
    if (multiplier > 1) Fire(mNewStreak);
    MultiplierChanged();
    return true;
}

void StreakMeter::SetRovuMultiplier(int multiplier) {
    if (multiplier == mRovuMultiplier) return;
    mRovuMultiplier = multiplier;
    if (mShowRovuMultiplier) Fire(mNewStreak);
    MultiplierChanged();
}

int StreakMeter::GetMultiplierToShow() const {
    return mShowRovuMultiplier ? mStreakMultiplier * mRovuMultiplier : mStreakMultiplier;
}

void StreakMeter::MultiplierChanged() {
    const int multiplier = GetMultiplierToShow();
    if (multiplier == mLastShown) return;
    if (multiplier > 1)
        UpdateMultiplierText(multiplier);
    else
        Fire(mHideMultiplier);
    mLastShown = multiplier;
}

void StreakMeter::UpdateMultiplierText(int multiplier) {
    if (!mLabel) return;
    mLabel->SetShowing(true);
    mLabel->SetTokenFmt(mLabel->TextToken(), multiplier);
}

void StreakMeter::BreakStreak(bool dropped) {
    mStreakMultiplier = 1;
    const int multiplier = GetMultiplierToShow();
    if (multiplier == 1) {
        Fire(mEndStreak);
        mLastShown = 1; // the label is gone, and must come again with the next multiplier
    } else if (dropped) {
        Fire(mBreakOverdrive);
        UpdateMultiplierText(multiplier);
    }
    SetWipe(0);
}

// ---- The dial

void StreakMeter::Reset() {
    Fire(mResetTrig);
    SetWipe(0);
    for (Part& part : mParts) part.launchSparks = false;
    mLastShown = 1;
}

void StreakMeter::SetWipe(float fraction) { ShowFrame(mWipe, fraction); }
void StreakMeter::GlowBlue() const { Fire(mShowBlue); }
void StreakMeter::Overdrive() const { Fire(mStarDeploy); }
void StreakMeter::EndOverdrive() const { Fire(mStarDeployStop); }

void StreakMeter::SetPitch(float degrees) {
    Vector3 angles, scale;
    Yrn::Matrix3& m = DirtyLocalXfm().m;
    MakeEulerScale(m, angles, scale);
    angles.x = degrees * kRadiansPerDegree;
    MakeRotMatrix(angles, m, true);
    Scale(scale, m, m);
}

// ---- Singers' parts

void StreakMeter::SetNumParts(int parts) {
    if (HasParts()) ShowFrame(mNumPartsAnim, static_cast<float>(parts));
    mNumParts = parts;
}

int StreakMeter::NumActiveParts() const {
    if (!HasParts()) return 1;
    return static_cast<int>(std::count_if(mParts.begin(), mParts.end(), [](auto& p) { return p.active; }));
}

void StreakMeter::SetPartColor(int part, VocalHUDColor color) {
    if (color == kVocalNoColor)
        SetPartActive(part, false);
    else if (HasPart(part))
        ShowFrame(mParts[part].color, static_cast<float>(color));
}

void StreakMeter::SetPartActive(int part, bool active) {
    if (!HasPart(part) || mNumParts <= 1 || part >= mNumParts || !mParts[part].fade) return;
    mParts[part].active = active;
    const bool shown = active && (mIsolatedPart == -1 || mIsolatedPart == part);
    RndPropAnim& fade = *mParts[part].fade;
    if (!shown && fade.GetFrame() >= 0.1f) return; // it is fading by itself
    fade.SetFrame(shown ? 0 : 1, 1);
}

void StreakMeter::SetIsolatedPart(int part) {
    mIsolatedPart = part;
    for (int i = 0; i < kParts; ++i) SetPartActive(i, mParts[i].active);
}

void StreakMeter::SetPartPct(int part, float fraction, bool sparks) {
    if (part < 0 || part >= kParts) return;
    if (HasParts()) ShowFrame(mParts[part].wipe, fraction);
    mParts[part].launchSparks = sparks;
}

// What the parts had reached stays for a moment as a residue, while the bars begin anew.
void StreakMeter::ShowPhraseFeedback(int rating, bool quiet) {
    SyncVoxPhraseTriggers();
    if (!quiet && rating >= 4 && rating <= 6) Fire(mFlashSparks);
    if (!quiet && (rating == 2 || rating == 3)) Fire(mFlash);
    SetWipe(0);
    if (!HasParts() || mNumParts <= 1) return;
    for (int i = 0; i < std::min(mNumParts, kParts); ++i) {
        Part& part = mParts[i];
        if (part.fade && part.fade->GetFrame() > kFaded) {
            ShowFrame(part.fade, 2);
            ShowFrame(part.residue, 0);
        } else if (part.wipe) {
            ShowFrame(part.residue, part.wipe->GetFrame());
        }
        if (std::exchange(part.launchSparks, false) && part.sparks) part.sparks->LaunchParticles();
    }
    Fire(mResidueFade);
}

void StreakMeter::SyncVoxPhraseTriggers() {
    FindMissing(this, mFlash, "flash.trig");
    FindMissing(this, mFlashSparks, "flash_sparks.trig");
}

void StreakMeter::ForceFadeInactiveParts() const { Fire(mResidueFade); }

// ---- As an object

void StreakMeter::SyncObjects() {
    const bool silent = TheGameMode && !TheGameMode->Has("play_streak_sfx");
    mNewStreak = TryFind<EventTrigger>(silent ? "new_streak_silent.trig" : "new_streak.trig");
    mEndStreak = TryFind<EventTrigger>("end_streak.trig");
    mShowBlue = TryFind<EventTrigger>("show_blue.trig");
    mBreakOverdrive = TryFind<EventTrigger>("break_overdrive.trig");
    mStarDeploy = TryFind<EventTrigger>("star_deploy.trig");
    mStarDeployStop = TryFind<EventTrigger>("star_deploy_stop.trig");
    mEndOverdrive = TryFind<EventTrigger>("end_overdrive.trig");
    mResetTrig = TryFind<EventTrigger>("reset.trig");
    mHideMultiplier = TryFind<EventTrigger>("hide_multiplier.trig");
    mMultiMeter = TryFind<RndTransAnim>("multi-meter_anim.tnm");
    mLabel = TryFind<UILabel>("multiplier.lbl");
    mWipe = TryFind<RndPropAnim>("meter_wipe.anim");
    SyncParts();
    RndDir::SyncObjects();
}

void StreakMeter::SyncParts() {
    mPartBars = TryFind<RndGroup>("part_bars.grp");
    if (!mPartBars) return;
    for (int i = 0; i < kParts; ++i) {
        Part& part = mParts[i];
        const auto anim = [&](const char* name) { return TryFind<RndPropAnim>(MakeString(name, i + 1)); };
        part.color = anim("part_color%d.anim");
        part.fade = anim("part_fade%d.anim");
        part.wipe = anim("part_wipe%d.anim");
        part.residue = anim("part_wipe%d_residual.anim");
        part.sparks = TryFind<RovuMeshLauncher>(MakeString("part_sparks%d.ml", i + 1));
    }
    mResidueFade = TryFind<EventTrigger>("residue_fade.trig");
    mNumPartsAnim = TryFind<RndPropAnim>("num_parts.anim");
}

// Its fields stand before the directory's record.
void StreakMeter::SyncFields(Record& record, int revision) {
    record(mStreakMultiplier, mRovuMultiplier, mMaxMultiplier);
    if (!record.Copying() && !OwnsRecord()) return;
    record(mNewStreak, mEndStreak, mShowBlue, mMultiMeter);
    if (revision > 0)
        record(mLabel);
    else
        record.Skip<String>();
    if (revision > 1)
        record(mWipe);
    else
        record.Skip<String>();
    record(mStarDeploy, mEndOverdrive, mResetTrig);
}

void StreakMeter::Save(BinStream& stream) {
    Record record(stream, Record::kSave);
    SyncFields(record, record.Revision(kStreakMeterRevision));
    RndDir::Save(stream);
}

void StreakMeter::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncFields(record, record.Revision(kStreakMeterRevision));
    RndDir::PreLoad(stream);
}

void StreakMeter::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    const auto* other = dynamic_cast<const StreakMeter*>(from);
    if (!other) return;
    Record::CopyFields(*other, *this, [](StreakMeter& each, Record& record) {
        each.SyncFields(record, kStreakMeterRevision);
    });
}
