#include "char/CharEyes.h"

#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "core/Record.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "render/Cam.h"
#include "render/Overlay.h"
#include "render/Rnd.h"

#include <algorithm>

namespace {

constexpr int kMaxBlinks = 9; // in so many seconds
constexpr float kBlinkWindow = 15;
constexpr float kBlinkClosed = 0.115f, kBlinkOver = 0.3f; // seconds after its start

float Now() { return TheTaskMgr.Seconds(TaskMgr::kSet); }

Vector3 DirectionTo(const Vector3& from, const Vector3& to) {
    const Vector3 way = Normalized(to - from);
    return way;
}

} // namespace

bool PropSync(CharEyes::EyeDesc& eye, DataNode& value, DataArray* path, int index, PropOp op) {
    using EyeDesc = CharEyes::EyeDesc;
    static const Properties<EyeDesc> sProperties = {
        {"eye", &EyeDesc::eye},
        {"upper_lid", &EyeDesc::upperLid},
        {"lower_lid", &EyeDesc::lowerLid},
    };
    return sProperties.Sync(eye, value, path, index, op);
}

bool PropSync(CharEyes::CharInterestState& state, DataNode& value, DataArray* path, int index, PropOp op) {
    using CharInterestState = CharEyes::CharInterestState;
    static const Properties<CharInterestState> sProperties = {
        {"interest", &CharInterestState::interest},
    };
    return sProperties.Sync(state, value, path, index, op);
}

const Messages<CharEyes> CharEyes::kMessages = {
    {"add_interest", &CharEyes::AddInterestObject},
};

const Properties<CharEyes> CharEyes::kProperties = {
    {"eyes", &CharEyes::mEyes},
    {"interests", &CharEyes::mInterests},
    {"view_direction", &CharEyes::mViewDirection},
    {"face_servo", &CharEyes::mFaceServo},
    {"camera_weight", &CharEyes::mCameraWeight},
    {"default_interest_categories", &CharEyes::SyncCategories},
    {"head_lookat", &CharEyes::mHeadLookAt},
    {"max_extrapolation", &CharEyes::mMaxExtrapolation},
};

bool CharEyes::SyncCategories(CharEyes& eyes, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncInterestCategories(eyes.mDefaultCategories, value, path, index, op);
}

// ---- What it may look at

void CharEyes::AddInterestObject(CharInterest* interest) {
    if (!interest) return;
    mInterests.push_back();
    mInterests.back().interest = interest;
}

bool CharEyes::SetFocusInterest(CharInterest* interest, int priority) {
    if (mFocusInterest && mFocusPriority > priority) return false;
    mFocusChanged = mFocusChanged || mFocusInterest != interest;
    mFocusInterest = interest;
    mFocusPriority = interest ? priority : -1;
    return true;
}

void CharEyes::SetInterestFilterFlags(int flags) {
    mInterestFilter = flags;
    mFilterChanged = true;
}

RndTransformable* CharEyes::GetHead() const {
    if (mViewDirection) return mViewDirection;
    const CharLookAt* const eye = mEyes.empty() ? nullptr : mEyes[0].eye.Ptr();
    RndTransformable* const source = eye ? eye->GetSource() : nullptr;
    return source ? source->TransParent() : nullptr;
}

RndTransformable* CharEyes::GetTarget() const {
    return mEyes.empty() || !mEyes[0].eye ? nullptr : mEyes[0].eye->Target();
}

CharEyes::HeadView CharEyes::ViewFromHead() const {
    HeadView head{GetHead()->WorldXfm(), {}};
    head.forward = Normalized(head.place.m.y);
    return head;
}

// ---- Coming and going

void CharEyes::Enter() {
    mLookIsNew = false;
    mPrevTargetCos = 1;
    mLookTimer = mTargetCosRate = mLastHeadLookAtWeight = 0;
    mPrevBlinkWeight = mProceduralBlinkStart = mDartTimer = mBlinkWindowTimer = mLastBlinkTime = -1;
    mBlinkArmed = mTargetClamped = mDartSequenceActive = mProceduralBlinkActive = mFilterChanged =
        mFocusChanged = false;
    mDartsLeft = -1;
    mBlinkCount = 0;
    if (mFaceServo) mFaceServo->SetProceduralBlinkWeight(0);
    ClearInterestFilterFlags();
    mPrevHeadForward = GetHead() ? ViewFromHead().forward : Vector3();
    for (EyeDesc& eye : mEyes)
        if (eye.eye) eye.eye->Enter();
    for (CharInterestState& state : mInterests) state.lastLookTime = -1;
}

void CharEyes::Exit() {
    mFocusInterest = nullptr;
    mFocusPriority = -1;
    ClearAllInterestObjects();
    for (EyeDesc& eye : mEyes)
        if (eye.eye) eye.eye->Exit();
}

void CharEyes::ListPollChildren(std::list<RndPollable*>& children) const {
    for (const EyeDesc& eye : mEyes)
        if (eye.eye) children.push_back(eye.eye);
}

// The face is posed before its lids and eyes are moved.
void CharEyes::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    for (const CharInterestState& state : mInterests)
        if (state.interest && state.interest->Dir() == Dir()) changedBy.push_back(state.interest);
    changedBy.insert(changedBy.end(), {GetHead(), mHeadLookAt, mFaceServo});
    change.push_back(GetTarget());
}

// ---- Each frame

void CharEyes::Poll() {
    if (mEyes.empty() || !GetHead()) return;
    const float seconds = TheTaskMgr.DeltaSeconds();
    if (seconds < 0) return Enter();
    const float cameraWeight = mCameraWeight ? mCameraWeight->Weight() : 0;
    mLookTimer += seconds;
    const bool blinked = NoticeBlink();

    const HeadView head = ViewFromHead();
    const float targetCos = Clamp(-1, 1, Dot(head.forward, DirectionTo(head.place.v, mGazeTarget)));
    bool chose = false;
    if (!mLookIsNew) {
        mTargetCosRate += 0.1f * (targetCos - mPrevTargetCos - mTargetCosRate);
        chose = cameraWeight == 0 && WantsNewLook(head, targetCos, blinked);
    }
    mLookIsNew = false;
    if (chose) NextLook();
    mPrevTargetCos = targetCos;
    mPrevHeadForward = head.forward;
    mLastHeadLookAtWeight = mHeadLookAt ? mHeadLookAt->Weight() : 0;

    DartUpdate();
    if (mCurrentInterest) {
        if (!mProceduralBlinkActive) mGazeTarget = mCurrentInterest->WorldXfm().v;
        mGazeTarget = EnforceMinimumTargetDistance(head.place.v, mGazeTarget);
    }
    AimEyes(head, cameraWeight);
    ProceduralBlinkUpdate();
    for (EyeDesc& eye : mEyes)
        if (eye.eye) eye.eye->Poll();
    if (DataVariable("no_lids").Int() == 0) MoveLids();
    UpdateOverlay();
}

// ---- Looks

bool CharEyes::WantsNewLook(const HeadView& head, float targetCos, bool blinked) const {
    const float longest = mCurrentInterest ? mCurrentInterest->MaxLookTime() : 1.5f;
    const float shortest = mCurrentInterest ? mCurrentInterest->MinLookTime() : 0.75f;
    const float leastCos =
        mCurrentInterest ? mCurrentInterest->CosMaxViewAngle() : std::cos(kMaxEyeAng * kRadiansPerDegree);
    if (mLookTimer > longest || mFocusChanged) return true;
    if (mFocusInterest && mFocusInterest != mCurrentInterest) {
        const bool inView = mFocusInterest->IsWithinViewCone(head.place.v, head.forward);
        if ((mLookTimer > 0.4f && inView) || IsHeadIKWeightIncreasing()) return true;
    }
    if (mFilterChanged && mLookTimer > 0.25f) return true;
    const bool strained = targetCos < leastCos || EitherEyeClamped();
    return mLookTimer > shortest && (blinked || (strained && mTargetCosRate < 0));
}

bool CharEyes::EitherEyeClamped() const {
    return std::ranges::any_of(mEyes, [](const EyeDesc& eye) { return eye.eye && eye.eye->Clamped(); });
}

bool CharEyes::IsHeadIKWeightIncreasing() const {
    const float weight = mHeadLookAt ? mHeadLookAt->Weight() : 0;
    return weight > 0 && weight > mLastHeadLookAtWeight;
}

bool CharEyes::CanFocus(const HeadView& head) const {
    return mFocusInterest &&
           (mFocusInterest->IsWithinViewCone(head.place.v, head.forward) || IsHeadIKWeightIncreasing());
}

void CharEyes::NextLook() {
    const Vector3 oldTarget = mGazeTarget;
    const HeadView head = ViewFromHead();
    if (CanFocus(head)) {
        TakeInterest(mFocusInterest);
    } else {
        LookAhead(head);
        ChooseInterest(head);
    }
    mLookTimer = mTargetCosRate = 0;
    mLookIsNew = true;
    mFilterChanged = mFocusChanged = mDartSequenceActive = false;
    mDartTimer = 0.2f;
    mDartsLeft = -1;
    BlinkOnJump(head.place.v, oldTarget);
}

void CharEyes::TakeInterest(CharInterest* interest) {
    mCurrentInterest = interest;
    mDartRules = {};
    if (!interest) return;
    mGazeTarget = interest->WorldXfm().v;
    if (const CharEyeDartRuleset* const rules = interest->GetDartRulesetOverride()) mDartRules = rules->mData;
}

// Somewhere on the way that the head is turning, and not below the floor.
void CharEyes::LookAhead(const HeadView& head) {
    Vector3 lead = head.forward - mPrevHeadForward;
    lead *= 45;
    const float furthest = std::tan(mMaxExtrapolation * kRadiansPerDegree);
    if (Length(lead) > furthest) lead = WithLength(lead, furthest);
    Vector3 gaze = head.forward + lead;
    gaze *= 12 * RandomFloat(20, 100);
    mGazeTarget = head.place.v + gaze;

    auto* const figure = dynamic_cast<RndTransformable*>(Dir());
    const float floor = figure ? figure->WorldXfm().v.z : 0;
    if (!figure || mGazeTarget.z >= floor || gaze.z == 0) return;
    mGazeTarget = head.place.v + gaze * ((floor - head.place.v.z) / gaze.z);
}

void CharEyes::ChooseInterest(const HeadView& head) {
    if (mInterests.empty()) return TakeInterest(nullptr);
    float farthest = 0;
    for (const CharInterestState& state : mInterests)
        if (state.interest)
            farthest = std::max(farthest, DistanceSquared(state.interest->WorldXfm().v, head.place.v));
    if (farthest <= 0) return;

    const Vector3 ahead = DirectionTo(head.place.v, mGazeTarget);
    CharInterestState* best = nullptr;
    float bestScore = 0;
    for (CharInterestState& state : mInterests) {
        CharInterest* const interest = state.interest;
        if (!interest || interest == mCurrentInterest) continue;
        if (state.lastLookTime >= 0 && Now() - state.lastLookTime < interest->RefractoryPeriod()) continue;
        const float score = interest->ComputeScore(head.place.m.y, head.place.v, ahead, 1 / farthest,
                                                   mInterestFilter, mInterestFilter == mDefaultCategories);
        if (score < 0 || (best && score <= bestScore)) continue;
        best = &state;
        bestScore = score;
    }
    TakeInterest(best ? best->interest.Ptr() : nullptr);
    if (best) best->lastLookTime = Now();
}

// ---- Aiming

// Eyes that look at something very close would cross.
Vector3 CharEyes::EnforceMinimumTargetDistance(const Vector3& from, const Vector3& target) {
    const float least = mCurrentInterest ? mCurrentInterest->MinTargetDist(mMinTargetDist) : mMinTargetDist;
    Vector3 way = target - from;
    mTargetClamped = Length(way) < least;
    if (!mTargetClamped) return target;
    way = WithLength(way, least);
    way += from;
    return way;
}

Vector3 CharEyes::AdjustForInterest(const HeadView& head) const {
    if (!mCurrentInterest || !(mCurrentInterest->CategoryFlags() & CharInterest::kAdjustsEyes)) return {};
    const Vector3 way = mGazeTarget - head.place.v;
    float raise = mTuning.interestHeightOffset;
    if (mTuning.scaleHeightWithDistance) raise *= Length(way) / 75;
    Vector3 change(0, 0, 2 * raise);
    if (mTuning.interestSideCorrection > 0)
        change += head.place.m.x * (-mTuning.interestSideCorrection * Dot(way, head.place.m.x));
    return change;
}

void CharEyes::AimEyes(const HeadView& head, float cameraWeight) {
    RndTransformable* const target = GetTarget();
    if (!target) return;
    Vector3 place = mGazeTarget;
    float weight = Weight();
    if (cameraWeight > 0) {
        RndCam* camera = sCamera ? sCamera() : nullptr;
        if (!camera) camera = RndCam::sCurrent;
        if (!camera && TheRnd) camera = TheRnd->DefaultCam();
        if (!camera) return;
        place = camera->WorldXfm().v;
        weight = cameraWeight;
    } else {
        if (mDartSequenceActive) {
            place += mDartOffset;
            place = EnforceMinimumTargetDistance(head.place.v, place);
        }
        place += AdjustForInterest(head);
    }
    Interp(target->WorldXfm().v, place, weight, place);
    target->SetWorldPos(place);
}

// ---- Darts

void CharEyes::DartUpdate() {
    const auto& rules = mDartRules;
    mDartTimer -= TheTaskMgr.DeltaSeconds();
    if (mDartTimer >= 0) return;
    if (mDartSequenceActive && --mDartsLeft < 0) {
        mDartSequenceActive = false;
        mDartTimer = RandomFloat(rules.minSequencePause, rules.maxSequencePause);
        return;
    }
    if (!mDartSequenceActive) {
        if (mProceduralBlinkActive || !EyesOnTarget(rules.onTargetAngle)) return;
        mDartSequenceActive = true;
        mDartsLeft = RandomInt(rules.minDarts, rules.maxDarts);
    }
    mDartTimer = RandomFloat(rules.minDartPause, rules.maxDartPause);
    mDartOffset = GenerateDartOffset();
}

bool CharEyes::EyesOnTarget(float degrees) const {
    return std::ranges::all_of(mEyes, [&](const EyeDesc& eye) {
        RndTransformable* const source = eye.eye ? eye.eye->GetSource() : nullptr;
        if (!source) return true;
        return LevelAngle(source->WorldXfm().m.y, DirectionTo(source->WorldXfm().v, mGazeTarget)) <= degrees;
    });
}

Vector3 CharEyes::GenerateDartOffset() const {
    float scale = 1;
    if (mDartRules.scaleWithDistance && mDartRules.referenceDistance > 0.1f)
        scale = Distance(mGazeTarget, GetHead()->WorldXfm().v) / mDartRules.referenceDistance;
    const auto draw = [&] {
        const float sign = RandomFloat(0, 1) > 0.5f ? 1 : -1;
        return sign * RandomFloat(mDartRules.minRadius * scale, mDartRules.maxRadius * scale);
    };
    return Vector3{draw(), draw(), draw()};
}

// ---- Blinks

// A blink of the face's clips counts when it has passed its peak.
bool CharEyes::NoticeBlink() {
    const float weight = mFaceServo ? mFaceServo->BlinkWeightLeft() : 0;
    const bool passed = weight >= 0.3f && mBlinkArmed && mPrevBlinkWeight > 0.8f && weight < mPrevBlinkWeight;
    if (weight < 0.3f) mBlinkArmed = true;
    if (passed) {
        mBlinkArmed = false;
        ++mBlinkCount;
        mLastBlinkTime = Now();
    }
    mPrevBlinkWeight = weight;
    return passed;
}

void CharEyes::BlinkOnJump(const Vector3& head, const Vector3& oldTarget) {
    constexpr float kFarJump = 0.984808f; // the cosine of 10 degrees
    if (mProceduralBlinkActive || !mFaceServo || mBlinkCount >= kMaxBlinks || Now() - mLastBlinkTime <= 0.6f)
        return;
    if (mPrevBlinkWeight >= 0.5f ||
        Dot(DirectionTo(head, oldTarget), DirectionTo(head, mGazeTarget)) >= kFarJump)
        return;
    mProceduralBlinkActive = true;
    mProceduralBlinkStart = Now();
    ++mBlinkCount;
    mPendingTarget = mGazeTarget;
    mGazeTarget = oldTarget;
}

void CharEyes::ProceduralBlinkUpdate() {
    mBlinkWindowTimer -= TheTaskMgr.DeltaSeconds();
    if (mBlinkWindowTimer < 0) {
        mBlinkCount = 0;
        mBlinkWindowTimer = kBlinkWindow;
    }
    if (!mFaceServo || !mProceduralBlinkActive) return;
    const float time = Now() - mProceduralBlinkStart;
    if (time < kBlinkClosed)
        return mFaceServo->SetProceduralBlinkWeight(std::pow(Clamp(0, 1, time / kBlinkClosed), 3.76f));
    mGazeTarget = mPendingTarget;
    mProceduralBlinkActive = time < kBlinkOver;
    const float opened = Clamp(0, 1, (time - kBlinkClosed) / (kBlinkOver - kBlinkClosed));
    mFaceServo->SetProceduralBlinkWeight(mProceduralBlinkActive ? CosineSigmoid(1 - opened) : 0);
}

// They follow the eyes up and down, less so while they are shut.
void CharEyes::MoveLids() {
    for (const EyeDesc& eye : mEyes) {
        RndTransformable* const source = eye.eye ? eye.eye->GetSource() : nullptr;
        if (!source) continue;
        const float pitch = (1 - mPrevBlinkWeight) * source->LocalXfm().m.y.x;
        const bool up = pitch >= 0;
        if (eye.upperLid) {
            Yrn::Matrix3& axes = eye.upperLid->DirtyLocalXfm().m;
            RotateAboutZ(axes, -pitch * (up ? mTuning.upperLidGainPos : mTuning.upperLidGainNeg), axes);
        }
        if (eye.lowerLid) {
            Vector3& place = eye.lowerLid->DirtyLocalXfm().v;
            place.x += pitch * (up ? mTuning.lowerLidGainPosX : mTuning.lowerLidGainNegX);
            place.y += pitch * (up ? mTuning.lowerLidGainPosY : mTuning.lowerLidGainNegY);
        }
    }
}

void CharEyes::UpdateOverlay() {
    RndOverlay* const overlay = RndOverlay::Find("eye_status", false);
    if (!overlay || !overlay->Showing()) return;
    const HeadView head = ViewFromHead();
    const char* look = "GEN";
    if (mCurrentInterest) look = mCurrentInterest == mFocusInterest ? "FOC" : mCurrentInterest->Name();
    *overlay << SafeName(Dir()) << ": Look(" << look << ") ";
    if (mFocusInterest) {
        const bool inView = mFocusInterest->IsWithinViewCone(head.place.v, head.forward);
        *overlay << "Foc(" << mFocusInterest->Name() << " p(" << mFocusPriority << ") v("
                 << (inView ? "t" : "f") << ")) ";
    } else {
        *overlay << "Foc(NA) ";
    }
    const Vector3 target = GetTarget() ? GetTarget()->WorldXfm().v : mGazeTarget;
    *overlay << "t(" << mLookTimer << ") Dist(" << Distance(head.place.v, target) << ") ";
    if (mProceduralBlinkActive) *overlay << "P Blink! ";
    if (mDartSequenceActive) *overlay << "Dart! ";
    if (mTargetClamped) *overlay << "Close! ";
    *overlay << "\n";
}

// ---- Records and copies

BinStream& operator<<(BinStream& stream, const CharEyes::EyeDesc& eye) {
    return stream << eye.eye << eye.upperLid << eye.lowerLid;
}
BinStream& operator>>(BinStream& stream, CharEyes::EyeDesc& eye) {
    return stream >> eye.eye >> eye.upperLid >> eye.lowerLid;
}
BinStream& operator<<(BinStream& stream, const CharEyes::CharInterestState& state) {
    return stream << state.interest;
}
BinStream& operator>>(BinStream& stream, CharEyes::CharInterestState& state) {
    return stream >> state.interest;
}

void CharEyes::SyncFields(Record& record, int revision) {
    if (revision > 5) CharWeightable::SyncRecord(record);
    if (revision > 8)
        record(mEyes, mInterests);
    else
        LoadOldLists(record, revision);
    if (record.Loading()) {
        mFaceServo = nullptr;
        mCameraWeight = nullptr;
    }
    if (revision > 4) record(mFaceServo);
    if (revision > 7) record(mCameraWeight);
    if (revision > 9) record(mDefaultCategories);
    if (revision > 10) record(mViewDirection);
    if (revision > 11) record(mHeadLookAt);
    if (revision > 12) record(mMaxExtrapolation);
    if (revision > 13) record(mMinTargetDist);
    if (record.Copying()) record(mPrevHeadForward, mLookTimer);
    EyeTuning& t = mTuning;
    if (revision > 14)
        record(t.upperLidGainPos, t.upperLidGainNeg, t.lowerLidGainPosX, t.lowerLidGainPosY,
               t.lowerLidGainNegX, t.lowerLidGainNegY);
    if (revision > 15) record(t.interestHeightOffset, t.interestSideCorrection);
    if (revision > 16) record(t.scaleHeightWithDistance);
}

// Eyes were look-ats alone once, then lacked a lower lid; interests were something else.
void CharEyes::LoadOldLists(Record& record, int revision) {
    BinStream& stream = record.Stream();
    mEyes.clear();
    mInterests.clear();
    for (int count = stream.ReadCount(4); count > 0 && !stream.Fail(); --count) {
        mEyes.push_back();
        EyeDesc& eye = mEyes.back();
        record(eye.eye);
        if (revision > 4) record(eye.upperLid);
        if (revision > 6) record(eye.lowerLid);
        if (revision < 5 && !eye.eye) mEyes.pop_back();
    }
    if (revision == 3 || revision == 4) record.Skip<String>();
    if (revision < 4) return;
    for (int count = stream.ReadCount(8); count > 0 && !stream.Fail(); --count) {
        record.Skip<String>();
        record.Skip<int>();
    }
}

void CharEyes::Replace(Yrn::Object* from, Yrn::Object* to) {
    CharWeightable::Replace(from, to);
    const auto follow = [&](auto& list, auto field) {
        for (auto& entry : list)
            if ((entry.*field).Object() == from)
                entry.*field = dynamic_cast<std::remove_reference_t<decltype(*(entry.*field).Ptr())>*>(to);
    };
    follow(mEyes, &EyeDesc::eye);
    follow(mInterests, &CharInterestState::interest);
    std::erase_if(mEyes, [](const EyeDesc& eye) { return !eye.eye; });
    std::erase_if(mInterests, [](const CharInterestState& state) { return !state.interest; });
}
