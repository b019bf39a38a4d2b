#include "char/CharIKMidi.h"

#include "core/Dir.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "core/Task.h"
#include "core/Trig.h"

const Messages<CharIKMidi> CharIKMidi::kMessages = {
    {"new_spot",
     [](CharIKMidi& move, Args args) {
         ObjectDir* const dir = move.Dir();
         move.NewSpot(dir ? dir->TryFind<RndTransformable>(args.Str(0)) : nullptr, args.Float(1));
     }},
};

const Properties<CharIKMidi> CharIKMidi::kProperties = {
    {"bone", &CharIKMidi::mBone},
    {"cur_spot", &CharIKMidi::Spot, &CharIKMidi::JumpToSpot},
    {"anim_blend_weightable", &CharIKMidi::mAnimBlend},
    {"anim_blend_max", &CharIKMidi::mAnimBlendMax},
};

void CharIKMidi::Enter() {
    Forget();
    RndPollable::Enter();
}

void CharIKMidi::Forget() {
    mSpot = mNewSpot = nullptr;
    mStart.Reset();
    mNow.Reset();
    mProgress = mRate = 0;
    mChanged = false;
}

void CharIKMidi::NewSpot(RndTransformable* spot, float beats) {
    constexpr float kAtOnce = 1e30f, kShortest = 0.1f, kShortestBlend = 0.2f;
    if (spot == mNewSpot) return;
    if (!mNewSpot && beats <= 0) {
        mRate = kAtOnce;
    } else {
        beats = std::max(beats, kShortest);
        mRate = 1 / beats;
        if (beats > kShortestBlend) mAnimBlendRate = mAnimBlendMax / beats;
    }
    mProgress = mAnimBlendWeight = 0;
    mChanged = true;
    mNewSpot = spot;
}

void CharIKMidi::Poll() {
    if (!mBone) return;
    if (mChanged) StartMove();
    if (!mSpot) return;
    const float beats = TheTaskMgr.DeltaBeat();
    mProgress = Clamp(0, 1, mProgress + mRate * beats);
    BlendAnim(beats);

    const float ease = CosineSigmoid(mProgress);
    Yrn::Quat turn(mStart.m);
    IdentityInterp(turn, ease, turn);
    MakeRotMatrix(turn, mNow.m);
    mNow.v = mStart.v * (1 - ease);
    Transform place;
    Multiply(mNow, mSpot->WorldXfm(), place);
    mBone->SetWorldXfm(place);
}

// From where the bone is now, as seen from the new spot.
void CharIKMidi::StartMove() {
    mChanged = false;
    if (!mSpot) {
        mSpot = mBone;
        mNow.Reset();
    }
    if (mNewSpot) {
        Transform toSpot;
        FastInvert(mNewSpot->WorldXfm(), toSpot);
        Multiply(mNow, mSpot->WorldXfm(), mStart);
        Multiply(mStart, toSpot, mStart);
    }
    mSpot = mNewSpot;
}

void CharIKMidi::BlendAnim(float beats) {
    if (mAnimBlendRate <= 0 || !mAnimBlend) return;
    mAnimBlendWeight += (mProgress < 0.5f ? mAnimBlendRate : -mAnimBlendRate) * beats;
    mAnimBlendWeight = Clamp(0, mAnimBlendMax, mAnimBlendWeight);
    mAnimBlend->SetWeight(mAnimBlendWeight);
}

void CharIKMidi::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    change.push_back(mBone);
    changedBy.insert(changedBy.end(), {mBone, mSpot});
}

void CharIKMidi::SyncFields(Record& record, int revision) {
    record(mBone);
    if (revision < 3) record.Skip<std::vector<String>>(); // spots
    if (revision == 2 || revision == 3) record.Skip<String>();
    if (revision > 4) record(mAnimBlend, mAnimBlendMax);
}
