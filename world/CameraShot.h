#pragma once
// A camera shot: drives the camera of its directory through keyframes (world/CameraShotFrame.h), each held
// for a while and then blended into the next. While it runs it may hide and show things, play animations
// along with it, and replace what the world draws.
//
// The camera manager finds shots by their category and runs one at a time (world/CameraManager.h): StartAnim,
// then each frame SetPreFrame and SetFrame, at last EndAnim. A shot tells its type's script "start_shot",
// "shot_started" when the camera stands for the first time, "shot_over" when its keyframes have run out, and
// "stop_shot".

#include "render/CamAnim.h"
#include "render/PropAnim.h"
#include "render/TexRenderer.h"
#include "render/TransAnim.h"
#include "world/CameraShake.h"
#include "world/CameraShotFrame.h"
#include "world/Crowd.h"
#include "world/Spotlight.h"

// What a shot wants of a crowd: how its spectators are turned, and which of them are drawn as figures.
struct CamShotCrowd {
    explicit CamShotCrowd(Yrn::Object* shot) : mCrowd(shot) {}
    void Apply() const;
    void AddSelected(bool instead); // for an editor
    void SyncRecord(Record& record);

    ObjPtr<WorldCrowd> mCrowd;
    WorldCrowd::Rotation mRotate = WorldCrowd::kAsPlaced;
    std::vector<WorldCrowd::Place> mPlaces;
};

class CamShot : public RndAnimatable, public RndCamShot {
    OBJECT_CLASS(CamShot, "CamShot", RndAnimatable);

public:
    static constexpr int kRevision = 49;
    static CamShot* sCurrent; // the one that runs, or null

    CamShot();
    ~CamShot() override;

    // ---- Running

    void StartAnim() override;
    void EndAnim() override;
    virtual void SetPreFrame(float /*frame*/, float /*blend*/) {}
    void SetFrame(float frame, float blend) override;
    float EndFrame() override { return mTotalDuration; }
    Yrn::Object* AnimTarget() override; // the same for all shots: only one plays
    virtual bool CheckShotStarted() { return !mStarted; }
    virtual bool CheckShotOver(float frame);
    bool HasStarted() const { return mStarted; }

    Symbol Category() const { return mCategory; }
    bool Enabled() const { return mEnabled; }
    void SetEnabled(bool enabled) { mEnabled = enabled; }
    bool PlatformOk() const { return IsForThisConsole(mPlatformOnly); }
    int Flags() const { return mFlags; }
    float GetDurationSeconds() const; // 0 for one that counts in beats
    float DeltaTime() const;          // on its timeline

    // What is hidden and shown for as long as it runs.
    void DoHide();
    void UnHide();

    // ---- The camera: the one of its directory, unless another one is given

    RndCam* GetCam() const;
    void SetOverrideCam(RndCam* cam);
    bool HasOverrideCam() const { return mOverrideCam; }
    void PlaceCamera(RndCam& cam) override;

    // ---- Keyframes

    // What applies at a frame: `previous` on its way into `next` by the weight, or `next` alone.
    struct Moment {
        CamShotFrame* mPrevious;
        CamShotFrame* mNext;
        float mWeight;
    };
    Moment GetKey(float frame);
    ObjVector<CamShotFrame>& Keyframes() { return mKeyframes; }
    ObjVector<CamShotCrowd>& Crowds() { return mCrowds; }
    void CacheFrames(); // after any change of their durations or number
    // Takes the place and the lens that the camera has now; false without a camera.
    bool SetPos(CamShotFrame& frame);
    // Divides the keyframe at that time, for shots that keep their own time.
    void SplitKeyframe(float time, float blendBefore, float blendAfter);

    // What it plays, for whoever moves it elsewhere; some may be null.
    std::array<Yrn::Object*, 3> Animations() const { return {mPath.Ptr(), mCamAnim.Ptr(), mPropAnim.Ptr()}; }
    // The path must be there first, and the camera's animation as long as it.
    void SetCamAnim(RndCamAnim* anim);
    void SetPropAnim(RndPropAnim* anim);

    void SyncRecord(Record& record) override;
    void SyncFields(Record& record, int revision); // files and copies
    OBJECT_COPIES_FIELDS(CamShot, kRevision, Yrn::Object, RndAnimatable);

public:
    static void SyncTargets(Record& record, ObjVector<ShotTarget>& targets);

    // What the world draws while the shot runs: these instead of its contents, and these after everything.
    const ObjPtrList<RndDrawable>& DrawOverrides() const { return mDrawOverrides; }
    const ObjPtrList<RndDrawable>& PostProcOverrides() const { return mPostProcOverrides; }
    Spotlight* GlowSpot() const { return mGlowSpot; } // tints the screen with its colour

protected:
    void SetShotOver();
    bool TellType(Symbol message); // false when the script has deleted the shot

    bool mLooping = false;
    bool mPersistent = false;               // its clock begins at 0 and not when it starts
    ObjPtr<Character> mSyncCharacter{this}; // with this figure's clip

private:
    friend class CameraManager;
    friend class CamShotFrame;

    static bool SyncFirstKeyframe(CamShot& shot, DataNode& value, DataArray* path, int index, PropOp op);
    static bool SyncFlags(CamShot& shot, DataNode& value, DataArray* path, int index, PropOp op);
    template <auto List>
    static bool SyncHidden(CamShot& shot, DataNode& value, DataArray* path, int index, PropOp op);
    CamShotFrame* Keyframe(int index);

    bool LoopsBack() const;
    void MoveCamera(const Moment& now, float blend, RndCam& cam);
    void TellOfFrame(float frame);
    float Along() const; // how far it has come on its path, 0 to 1
    Transform PlaceOnPath(float along) const;
    void Shake(float frequency, float amplitude, const Vector2& maxDegrees, Transform& view);

    void SyncMoves(Record& record, int revision);
    void LoadOldMoves(Record& record, int revision);
    void SyncPlatform(Record& record, int revision);
    void LoadOldShake(Record& record, int revision);
    struct OldCrowd;
    void TakeOldCrowd(const OldCrowd& old, int revision);
    CamShotCrowd* Crowd(int index);

    ObjVector<CamShotFrame> mKeyframes{this};
    int mLoopKeyframe = 0;
    float mNearPlane = 1, mFarPlane = 1000;
    bool mUseDepthOfField = false;
    float mFilter = 0.9f;    // how fast the view follows what moves, 0 to 1
    float mClampHeight = -1; // above 0: stays so far above its target
    ObjPtr<RndTransAnim> mPath{this};
    ObjPtr<RndCamAnim> mCamAnim{this};
    ObjPtr<RndPropAnim> mPropAnim{this};
    ObjPtr<RndTransformable> mRelativeTo{this}; // the path is
    ObjPtr<RndAnimatable> mSyncAnim{this};      // played along, from its first frame to its last
    float mPathFrame = -1;                      // 0 or more: the place on the path, for one frame
    float mFadeTime = 0;                        // of the blur at its start

    Symbol mCategory;
    Platform mPlatformOnly = kPlatformNone; // none: for all
    int mFlags = 0;                         // the stage's configurations that it suits
    bool mEnabled = true;
    ObjPtrList<RndDrawable> mHideList{this}, mShowList{this};
    ObjPtrList<RndDrawable> mDrawOverrides{this}, mPostProcOverrides{this};
    ObjPtr<Spotlight> mGlowSpot{this};
    ObjVector<CamShotCrowd> mCrowds{this}; // any other crowd is hidden while it runs
    bool mPS3PerPixel = true;              // kept for another machine

    // What follows from the settings, and from its run
    float mTotalDuration = 0;
    bool mStarted = true, mShotOver = false;
    bool mBusy = false; // sets a frame
    const CamShotFrame *mLastNext = nullptr, *mLastPrevious = nullptr;
    CameraShake mShake;
    ObjPtr<RndCam> mOverrideCam{this};
    bool mHidden = false;
    ObjPtrList<RndDrawable> mHid{this}, mShowed{this};
};

bool PropSync(CamShotCrowd& crowd, DataNode& value, DataArray* path, int index, PropOp op);
