// The records of camera shots, from the first, which moved from one place to another.
#include "world/CameraShot.h"
#include "world/RecordLists.h"

void CamShot::SyncTargets(Record& record, ObjVector<ShotTarget>& targets) { SyncElements(record, targets); }

// A shot knew one crowd, and at first not by name.
struct CamShot::OldCrowd {
    std::vector<WorldCrowd::Place> mPlaces;
    int mStamp = -1;
    Symbol mCrowd;
    WorldCrowd::Rotation mRotate = WorldCrowd::kAsPlaced;
};

void CamShot::TakeOldCrowd(const OldCrowd& old, int revision) {
    mCrowds.clear();
    if (revision < 5 || !Dir()) return;
    const DataNode* const hide = TryProperty("hide_crowd");
    WorldCrowd* crowd = nullptr;
    if (revision > 11)
        crowd = Dir()->TryFind<WorldCrowd>(old.mCrowd.Str());
    else if (!hide || !hide->Int())
        crowd = ObjDirItr<WorldCrowd>(Dir(), true);
    if (!crowd) return;
    mCrowds.push_back();
    mCrowds[0].mCrowd = crowd;
    mCrowds[0].mRotate = old.mRotate;
    if (crowd->Stamp() == old.mStamp) mCrowds[0].mPlaces = old.mPlaces;
}

// Places are numbers among others: they mean nothing in a crowd that was made anew.
void CamShotCrowd::SyncRecord(Record& record) {
    record(mCrowd, mRotate, mPlaces);
    const int current = mCrowd ? mCrowd->Stamp() : -1;
    int stamp = current;
    record(stamp);
    if (stamp != current) mPlaces.clear();
}

void CamShot::SyncRecord(Record& record) {
    const int revision = record.Revision(kRevision);
    if (revision > 0) {
        Yrn::Object::SyncRecord(record);
        RndAnimatable::SyncRecord(record);
    }
    SyncFields(record, revision);
}

void CamShot::SyncFields(Record& record, int revision) {
    const bool hidden = mHidden;
    if (record.Loading()) UnHide();
    if (revision > 12)
        SyncMoves(record, revision);
    else
        LoadOldMoves(record, revision);

    record(mPath);
    if (revision > 45) record(mCamAnim);
    if (revision > 46) record(mPropAnim);
    if (revision > 44) record(mRelativeTo);
    if (revision == 43 || revision == 44) record.Skip<bool>();
    if (revision > 1) record(mFadeTime);
    if (revision > 2) record(mCategory);
    if (revision > 2 && revision < 38) record.Skip<int>();
    SyncPlatform(record, revision);
    if (revision > 43) record(mPersistent);
    if (revision == 0) RndAnimatable::SyncRecord(record);

    if (revision > 47) record(mSyncCharacter);
    OldCrowd old;
    if (revision > 4 && revision < 42) record(old.mPlaces);
    if (revision > 7 && revision < 42) record(old.mStamp);
    if (revision > 5) record(mHideList);
    if (revision > 27) record(mShowList);
    if (revision > 11 && revision < 42) record(old.mCrowd);
    if (revision > 32 && revision < 42) record(old.mRotate);
    LoadOldShake(record, revision);
    if (revision > 19) record(mGlowSpot);
    if (revision > 29) record(mDrawOverrides);
    if (revision > 31) record(mPostProcOverrides);
    if (revision > 35) record(mPS3PerPixel);
    if (revision > 36) record(mFlags);
    if (revision > 39) record(mSyncAnim);
    if (revision > 41)
        SyncElements(record, mCrowds);
    else
        TakeOldCrowd(old, revision);
    if (revision > 48) record.Skip<bool>();

    if (record.Saving()) return;
    if (record.Copying())
        for (CamShotFrame& frame : mKeyframes) frame.BeginAnew();
    CacheFrames();
    if (hidden) DoHide();
}

void CamShot::SyncMoves(Record& record, int revision) {
    SyncElements(record, mKeyframes, revision);
    record(mLooping);
    if (revision > 30) record(mLoopKeyframe);
    if (revision < 40) record.Skip<int>();
    record(mNearPlane, mFarPlane, mUseDepthOfField, mFilter, mClampHeight);
}

// From one view to the other, and there it stays.
void CamShot::LoadOldMoves(Record& record, int revision) {
    CamShotFrame from(this), to(this);
    float duration = 0;
    record(from.mFieldOfView, to.mFieldOfView, from.mWorldOffset, to.mWorldOffset, from.mScreenOffset,
           to.mScreenOffset);
    record.Skip<float>();
    record(duration, mNearPlane, mFarPlane, mUseDepthOfField);
    to.mBlurDepth = to.mMaxBlur = 1;
    if (revision > 9) {
        record(to.mBlurDepth);
        to.mBlurDepth = 1 - to.mBlurDepth;
        record.Skip<float>();
        record.Skip<float>();
    }
    if (revision < 4) {
        bool seconds = false;
        record(seconds);
        SetRate(seconds ? kRateSong : kRateBeatFine);
    }
    record(mFilter, mClampHeight);
    if (revision < 7) mFilter = 0.9f;
    SyncTargets(record, to.mTargets);
    to.mParent.SyncRecord(record);
    if (revision > 10) record(to.mUseParentRotation);

    mKeyframes.clear();
    if (duration > 0) {
        CamShotFrame first(to);
        first.mBlend = duration;
        first.mFieldOfView = from.mFieldOfView;
        first.mWorldOffset = from.mWorldOffset;
        first.mScreenOffset = from.mScreenOffset;
        mKeyframes.push_back(first);
    }
    mKeyframes.push_back(to);
    if (revision < 9) {
        constexpr float kOldAspect = 0.75f;
        for (CamShotFrame& frame : mKeyframes)
            frame.mFieldOfView = ConvertFov(frame.mFieldOfView, kOldAspect);
    }
    mLooping = false;
    mLoopKeyframe = 0;
}

// The first revision that had it counted the machines in another way.
void CamShot::SyncPlatform(Record& record, int revision) {
    if (revision > 34) return record(mPlatformOnly);
    if (revision < 34) return;
    int number = 0;
    record(number);
    mPlatformOnly = number == 1 ? kPlatformXBox : number == 2 ? kPlatformPS3 : kPlatformNone;
}

// One for the whole shot.
void CamShot::LoadOldShake(Record& record, int revision) {
    if (revision == 14)
        for (int i = 0; i < 3; ++i) record.Skip<int>();
    if (revision != 16 && revision != 17) return;
    float frequency = 0, amplitude = 0;
    Vector2 maxAngle;
    record(frequency, amplitude);
    if (revision == 17) record(maxAngle);
    for (CamShotFrame& frame : mKeyframes) {
        frame.mShakeNoiseFreq = frequency;
        frame.mShakeNoiseAmp = amplitude;
        frame.mShakeMaxAngle = maxAngle;
    }
}
