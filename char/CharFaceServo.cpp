#include "char/CharFaceServo.h"

#include "core/Record.h"

const Messages<CharFaceServo> CharFaceServo::kMessages = {};

const Properties<CharFaceServo> CharFaceServo::kProperties = {
    {"clips", &CharFaceServo::GetClips, &CharFaceServo::SetClips},
    {"blink_clip_left", &CharFaceServo::mBlinkClipLeft},
    {"blink_clip_left2", &CharFaceServo::mBlinkClipLeft2},
    {"blink_clip_right", &CharFaceServo::mBlinkClipRight},
    {"blink_clip_right2", &CharFaceServo::mBlinkClipRight2},
};

// The blinks keep their roles where the new set has clips of their names.
void CharFaceServo::SetClips(CharClipSet* clips) {
    if (clips == mClips) return;
    ClipPtr* const blinks[] = {&mBlinkClipLeft, &mBlinkClipLeft2, &mBlinkClipRight, &mBlinkClipRight2};
    mClips = clips;
    mBaseClip = nullptr;
    ClearBones();
    if (clips) {
        mBaseClip = clips->TryFind<CharClip>("Base");
        for (ClipPtr* blink : blinks)
            if (*blink) *blink = clips->TryFind<CharClip>((*blink)->Name());
        StuffClipsBones(clips);
    }
    mProceduralBlinkWeight = 0;
    Reset();
}

// New room for the values begins with the pose of the bones, and clips must find it empty.
void CharFaceServo::ReallocateInternal() {
    CharBonesMeshes::ReallocateInternal();
    Reset();
}

// ---- One frame: clips are added, then the blink, then the face is posed

void CharFaceServo::ScaleAdd(CharClip* clip, float weight, float beat, float deltaBeat) {
    weight = std::max(weight, 0.0f);
    StartBlinkSums();
    if (clip == mBlinkClipLeft || clip == mBlinkClipLeft2)
        mBlinkWeightLeft = Clamp(0, 1, mBlinkWeightLeft + weight);
    else if (clip == mBlinkClipRight || clip == mBlinkClipRight2)
        mBlinkWeightRight = Clamp(0, 1, mBlinkWeightRight + weight);
    clip->ScaleAdd(*this, weight, beat, deltaBeat);
}

void CharFaceServo::StartBlinkSums() {
    if (mClearBlinkSums) mBlinkWeightLeft = mBlinkWeightRight = 0;
    mClearBlinkSums = false;
}

void CharFaceServo::ApplyProceduralWeights() {
    StartBlinkSums();
    if (!mProceduralBlinkEnabled || mProceduralBlinkWeight <= 0) return;
    if (mBlinkClipLeft)
        mBlinkClipLeft->ScaleAdd(*this, mProceduralBlinkWeight * (1 - mBlinkWeightLeft), 0, 0);
    if (mBlinkClipRight)
        mBlinkClipRight->ScaleAdd(*this, mProceduralBlinkWeight * (1 - mBlinkWeightRight), 0, 0);
}

void CharFaceServo::Poll() {
    StartBlinkSums(); // nothing may have been added at all
    if (mBaseClip) {
        ScaleAddIdentity();
        mBaseClip->RotateBy(*this, mBaseClip->StartBeat());
        PoseMeshes();
    }
    Reset();
}

void CharFaceServo::Reset() {
    mClearBlinkSums = true;
    if (mBaseClip) mBaseClip->ScaleDown(*this, 0);
}

void CharFaceServo::Enter() {
    RndPollable::Enter();
    Reset();
    mProceduralBlinkWeight = 0;
}

void CharFaceServo::PollDeps(std::list<Yrn::Object*>& /*changedBy*/, std::list<Yrn::Object*>& change) {
    StuffMeshes(change);
}

// ---- Records and copies

void CharFaceServo::SyncFields(Record& record, int revision) {
    ObjPtr<CharClipSet> clips(this, mClips);
    record(clips);
    SetClips(clips);
    const auto blink = [&](int since, ClipPtr& clip) {
        if (revision < since) return;
        if (record.Saving() || record.Copying())
            record(clip);
        else
            clip.Load(record.Stream(), true, mClips);
    };
    blink(1, mBlinkClipLeft);
    blink(2, mBlinkClipRight);
    blink(3, mBlinkClipLeft2);
    blink(3, mBlinkClipRight2);
}
