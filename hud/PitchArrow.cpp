#include "hud/PitchArrow.h"

#include "core/Record.h"
#include "render/EventTrigger.h"
#include "render/Part.h"

#include <algorithm>

namespace {

constexpr int kPitchArrowRevision = 1; // 1: the helix

constexpr float kAudible = 0.1f;  // the score from which an arrow has its colour
constexpr float kFadeStep = 0.1f; // a frame
constexpr float kVolumeStep = 0.05f;
constexpr float kSplitStep = 0.05f;

} // namespace

const Messages<PitchArrow> PitchArrow::kMessages = {
    {"reset", [](PitchArrow& arrow) { arrow.Reset(nullptr); }},
    {"setup_fx", &PitchArrow::SetupFx},
    // For the editor, which has written a property
    {"toggle_pitched", [](PitchArrow& arrow) { arrow.SetPitched(!arrow.mLook.mPitched); }},
    {"toggle_spotlight", [](PitchArrow& arrow) { arrow.SetSpotlight(!arrow.mLook.mSpotlight); }},
    {"toggle_deploying", [](PitchArrow& arrow) { arrow.SetDeploying(!arrow.mLook.mDeploying); }},
    {"sync_score", [](PitchArrow& arrow) { ShowFrame(arrow.mScoreAnim, arrow.mLook.mScore); }},
    {"sync_harm_score", [](PitchArrow& arrow) { ShowFrame(arrow.mHarmonyAnim, arrow.mLook.mHarmony); }},
    {"sync_tilt", &PitchArrow::ShowTilt},
    {"sync_color", &PitchArrow::ShowTestColor},
    {"sync_color_fade", [](PitchArrow& arrow) { ShowFrame(arrow.mColorFadeAnim, arrow.mLook.mColorFade); }},
    {"sync_volume", [](PitchArrow& arrow) { ShowFrame(arrow.mVolumeAnim, arrow.mLook.mVolume); }},
};

template <auto Part, auto Field>
bool PitchArrow::SyncPart(PitchArrow& arrow, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync((arrow.*Part).*Field, value, path, index, op);
}

const Properties<PitchArrow> PitchArrow::kProperties = {
    {"pitched", &SyncPart<&PitchArrow::mLook, &Look::mPitched>},
    {"spotlight", &SyncPart<&PitchArrow::mLook, &Look::mSpotlight>},
    {"deploying", &SyncPart<&PitchArrow::mLook, &Look::mDeploying>},
    {"score", &SyncPart<&PitchArrow::mLook, &Look::mScore>},
    {"harmony_fx", &SyncPart<&PitchArrow::mLook, &Look::mHarmony>},
    {"volume", &SyncPart<&PitchArrow::mLook, &Look::mVolume>},
    {"tilt", &SyncPart<&PitchArrow::mLook, &Look::mTilt>},
    {"color_fade", &SyncPart<&PitchArrow::mLook, &Look::mColorFade>},
    {"test_color", &PitchArrow::mTestColor},
    {"spin_anim", &PitchArrow::mSpinAnim},
    {"spin_speed", &SyncPart<&PitchArrow::mSpin, &Spin::mSpeed>},
    {"spin_begin_frame", &SyncPart<&PitchArrow::mSpin, &Spin::mBeginFrame>},
    {"spin_end_frame", &SyncPart<&PitchArrow::mSpin, &Spin::mEndFrame>},
    {"spin_rest_frame", &SyncPart<&PitchArrow::mSpin, &Spin::mRestFrame>},
};

// ---- Each frame

void PitchArrow::SetFrameScore(float score, VocalHUDColor color, float harmony) {
    if (mColor == kVocalNoColor && color == kVocalNoColor) color = kVocalWhite;
    if (score != mLook.mScore) ShowFrame(mScoreAnim, mLook.mScore = score);
    mResortEffects = false;
    SetColor(color);
    SetColorFade(score > kAudible ? 0 : 1);
    if (harmony != mLook.mHarmony) ShowFrame(mHarmonyAnim, mLook.mHarmony = harmony);
}

// The effects of one colour are drawn together. White ones stay where they are.
void PitchArrow::SetColor(VocalHUDColor color) {
    if (color == kVocalNoColor || color == mColor || !mColorAnim || !mColorFadeAnim) return;
    mColor = color;
    const float order = static_cast<float>(color);
    ShowFrame(mColorAnim, order);
    if (color == kVocalWhite || !mEffects || mEffects->Order() == order) return;
    mEffects->SetOrder(order);
    mResortEffects = true;
}

void PitchArrow::SetColorFade(float target) {
    float& fade = mLook.mColorFade;
    target = std::clamp(target, 0.0f, 1.0f);
    if (target == fade || !mColorAnim || !mColorFadeAnim) return;
    ShowFrame(mColorFadeAnim, fade = std::clamp(target, fade - kFadeStep, fade + kFadeStep));
}

void PitchArrow::SetVolume(float volume) {
    volume = std::min(std::max(volume, mLook.mVolume - kVolumeStep), 1.0f);
    if (volume != mLook.mVolume && mVolumeAnim) ShowFrame(mVolumeAnim, mLook.mVolume = volume);
}

void PitchArrow::SetTiltDegrees(float degrees) {
    if (degrees == mLook.mTilt || !mTiltAnim) return;
    mLook.mTilt = degrees;
    ShowTilt();
}

void PitchArrow::ShowTilt() { ShowFrame(mTiltAnim, 1 + mLook.mTilt / 90); }

void PitchArrow::SetState(bool& state, bool on, EventTrigger* start, EventTrigger* end) {
    if (state == on || !start || !end) return;
    Fire(on ? start : end);
    state = on;
}

void PitchArrow::SetPitched(bool pitched) {
    if (mLook.mScore > 0) SetState(mLook.mPitched, pitched, mPitchedTrig, mUnpitchedTrig);
}
void PitchArrow::SetSpotlight(bool on) { SetState(mLook.mSpotlight, on, mSpotlightStart, mSpotlightEnd); }
void PitchArrow::SetDeploying(bool on) { SetState(mLook.mDeploying, on, mDeployStart, mDeployEnd); }

void PitchArrow::SetSplit(bool on) {
    if (mSplitAnim)
        ShowFrame(mSplitAnim,
                  std::clamp(mSplitAnim->GetFrame() + (on ? kSplitStep : -kSplitStep), 0.0f, 1.0f));
}

void PitchArrow::SetGhostFade(float fade) { ShowFrame(mGhostFadeAnim, 10 * fade); }

void PitchArrow::Poll() {
    PollHelix();
    RndDir::Poll();
}

void PitchArrow::PollHelix() {
    if (!mSpinAnim) return;
    float next = mSpin.mRestFrame;
    if (mSpin.mSpeed > 0 && mSpin.mBeginFrame < mSpin.mEndFrame) {
        next = mSpinAnim->GetFrame() + mSpin.mSpeed;
        if (next > mSpin.mEndFrame) next -= mSpin.mEndFrame - mSpin.mBeginFrame;
    }
    if (next != mSpinAnim->GetFrame()) ShowFrame(mSpinAnim, next);
}

// ---- Anew

void PitchArrow::Reset(RndGroup* effects) {
    Fire(mLook.mPitched ? mPitchedTrig : mUnpitchedTrig);
    Fire(mLook.mDeploying ? mDeployStart : mDeployEnd);
    Fire(mLook.mSpotlight ? mSpotlightStart : mSpotlightEnd);
    ShowTilt();
    Play(mScoreAnim, mLook.mScore, mLook.mScore);
    ShowFrame(mHarmonyAnim, mLook.mHarmony);
    if (mColor != kVocalNoColor && mColorFadeAnim) {
        ShowFrame(mColorFadeAnim, 0);
        ShowFrame(mColorAnim, static_cast<float>(mColor));
        mColorFadeAnim->SetKey(0); // the colour that it fades from
    }
    ShowFrame(mColorFadeAnim, mLook.mColorFade);
    ShowFrame(mVolumeAnim, mLook.mVolume);
    if (effects && !InEditor()) SetupFx(effects);
    ShowFrame(mSplitAnim, 0);
    if (!mGhost) return;
    mGhost->SetTransParent(TransParent(), false);
    mGhost->SetLocalXfm(LocalXfm());
}

void PitchArrow::SetupFx(RndGroup* effects) {
    if (!effects || !mEffects) return;
    if (auto* own = TryFind<RndGroup>("tilt.grp")) own->RemoveObject(mEffects);
    effects->AddObject(mEffects);
}

void PitchArrow::Clear() {
    mLook = Look{.mVolume = 0, .mColorFade = 1};
    mColor = kVocalNoColor;
    ShowFrame(mColorAnim, 0);
    if (mEffects) mEffects->SetOrder(0);
    SetLocalPos(Vector3());
    Reset(nullptr);
}

void PitchArrow::ClearParticles() {
    for (ObjDirItr<RndParticleSys> particles(this, true); particles; ++particles)
        particles->FreeAllParticles();
}

void PitchArrow::ShowTestColor() {
    SetColor(GetVocalHUDColor(mTestColor));
    ShowFrame(mColorFadeAnim, mLook.mColorFade);
}

// ---- As an object

void PitchArrow::SyncObjects() {
    const std::pair<ObjPtr<RndPropAnim>&, const char*> anims[] = {
        {mScoreAnim, "score.anim"}, {mHarmonyAnim, "harmony_fx.anim"},  {mVolumeAnim, "volume.anim"},
        {mTiltAnim, "tilt.anim"},   {mColorAnim, "color.anim"},         {mColorFadeAnim, "color_fade.anim"},
        {mSplitAnim, "split.anim"}, {mGhostFadeAnim, "ghost_fade.anim"}};
    for (const auto& [anim, name] : anims) anim = TryFind<RndPropAnim>(name);
    const std::pair<ObjPtr<EventTrigger>&, const char*> triggers[] = {
        {mPitchedTrig, "set_pitched.trig"},        {mUnpitchedTrig, "set_unpitched.trig"},
        {mSpotlightStart, "spotlight_start.trig"}, {mSpotlightEnd, "spotlight_end.trig"},
        {mDeployStart, "deploy_start.trig"},       {mDeployEnd, "deploy_end.trig"}};
    for (const auto& [trigger, name] : triggers) trigger = TryFind<EventTrigger>(name);
    mGhost = TryFind<RndGroup>("ghost.grp");
    mEffects = TryFind<RndGroup>("arrow_fx.grp");
    RndDir::SyncObjects();
}

void PitchArrow::SyncFields(Record& record) {
    const int revision = record.Revision(kPitchArrowRevision);
    record(mLook.mPitched, mLook.mSpotlight, mLook.mDeploying);
    record(mLook.mScore, mLook.mHarmony, mLook.mVolume, mLook.mTilt);
    record(mTestColor, mLook.mColorFade);
    if (revision > 0 && (record.Copying() || OwnsRecord()))
        record(mSpin.mSpeed, mSpinAnim, mSpin.mBeginFrame, mSpin.mEndFrame, mSpin.mRestFrame);
}

void PitchArrow::Save(BinStream& stream) {
    Record record(stream, Record::kSave);
    SyncFields(record);
    RndDir::Save(stream);
}

void PitchArrow::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncFields(record);
    RndDir::PreLoad(stream);
}

void PitchArrow::Copy(const Yrn::Object* from, CopyType type) {
    if (const auto* other = dynamic_cast<const PitchArrow*>(from))
        Record::CopyFields(*other, *this, [](PitchArrow& each, Record& record) { each.SyncFields(record); });
    RndDir::Copy(from, type);
}
