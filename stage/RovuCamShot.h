#pragma once
// A shot that stages the band for as long as it runs: it may place figures and things, choose what a musician
// plays and looks at, freeze and light them, and fire triggers at its frames. When its own keyframes are done
// it hands over to a chain of further shots, which to everybody else looks like one long shot.
//
//     RovuCamShot.cpp          the shot, its record and its chain
//     RovuCamShotPlayback.cpp  how it runs

#include "render/EventTrigger.h"
#include "render/TriggerGroup.h"
#include "stage/V6Character.h"
#include "world/CameraShot.h"

class RovuCamShot : public CamShot {
    OBJECT_CLASS(RovuCamShot, "RovuCamShot", CamShot);
    OBJECT_COPIES_FIELDS(RovuCamShot, kRevisions, CamShot);

public:
    // Somebody or something that it stages. Times are frames of the shot.
    struct Target {
        explicit Target(Yrn::Object* shot)
            : target(shot), envOverride(shot), savedEnv(shot), focusInterest(shot), focusDir(shot) {}
        void UpdateTarget(RndTransformable* object);
        void Store(); // where it stands now
        Character* Figure() const { return dynamic_cast<Character*>(target.Ptr()); }
        void SyncRecord(Record& record, int revision, int secondRevision);

        ObjOwnerPtr<RndTransformable> target;
        Transform to, saved; // where it is put, and where it was before
        bool teleport = true, teleportHold = false, comesBack = true;
        String anim; // the group of clips
        float fastForward = 0;
        Symbol forwardEvent;
        bool freeze = false, frozen = false;
        float freezeDelay = 0;
        ObjPtr<RndEnviron> envOverride, savedEnv;
        int forceLod = -1;
        bool lodException = false;
        ObjPtr<CharInterest> focusInterest;
        ObjPtr<ObjectDir> focusDir;
        float focusStart = 0, focusDuration = 1000;
        float focusHeadWeight = 0, focusHeadBlendIn = 15, focusHeadBlendOut = 15;
    };
    struct TimedTrigger {
        explicit TimedTrigger(Yrn::Object* shot) : trigger(shot), group(shot) {}
        float frame = 0;
        ObjPtr<EventTrigger> trigger;
        ObjPtr<RndTriggerGroup> group;
    };

    RovuCamShot();
    const ObjVector<Target>& Targets() const { return mTargets; }

    void StartAnim() override;
    void EndAnim() override;
    void SetPreFrame(float frame, float blend) override;
    void SetFrame(float frame, float blend) override;
    float EndFrame() override { return mChainDuration; }
    bool CheckShotStarted() override;
    bool CheckShotOver(float frame) override;

    // ---- The chain. A link that would close a circle is removed.

    std::vector<RovuCamShot*> ListNextShots();
    float GetTotalDuration(); // frames
    float GetTotalDurationSeconds();
    int GetNumShots() { return 1 + static_cast<int>(ListNextShots().size()); }
    RovuCamShot* InitialShot();

    void SyncRecord(Record& record) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    static constexpr int kRevisions = 2 << 16 | 28; // the lower half counted first, then the upper one too
    void SyncFields(Record& record, int revisions); // files and copies

    bool Walk(std::vector<RovuCamShot*>& shots);
    DataNode AllowableNextShots();
    DataNode AllNextShots();
    bool TestDelta(float delta) const;
    void SyncNextShots();
    void TakeOldProperties(int revision);
    static bool SyncTargets(RovuCamShot& shot, DataNode& value, DataArray* path, int index, PropOp op);

    // Editing
    void Store();
    void View();
    void ViewFreeze();
    void Stop();
    void AddTarget(RndTransformable* object);
    void RemoveTarget(const char* name);
    static void AdjustIK(RndTransformable* a, RndTransformable* b, RndTransformable* c);

    // Running
    void StartTarget(Target& target);
    void EndTarget(Target& target);
    void TeleportTarget(RndTransformable* object, const Transform& place, bool returning);
    void AnimateShot(float frame, float blend);
    void Focus(Target& target, float frame);
    void FireTriggers(float frame);
    void SortTriggers();
    void ResetCurTrigger(float frame);
    bool SetEnviron(const Target& target, RndEnviron* environ);
    RndEnviron* EnvironOf(const Target& target) const;
    void ResetNextShot();
    void GoBack(float frame);
    void GoOn(float frame);
    RovuCamShot* Chained(int position) const;
    float OwnDuration() { return CamShot::EndFrame(); }

    ObjVector<Target> mTargets{this};
    ObjVector<TimedTrigger> mTriggers{this}; // in the order of their frames
    ObjPtr<EventTrigger> mEventAtStart{this}, mEventAtEnd{this};
    bool mResetEventAtStart = false;
    float mZeroTime = 0;
    int mMinTime = 0, mMaxTime = 0;
    float mCrowdAudioVolume = 0; // dB
    ObjPtrList<RovuCamShot> mNextShots{this};
    bool mDofTint = false;
    Yrn::Color mDofTintColor{0, 0, 0, 0};

    std::size_t mCurTrigger = 0;
    float mLastTriggerFrame = 0;
    int mChainPosition = -1;              // in mNextShots; -1 for the shot itself
    ObjPtr<RovuCamShot> mPlaying{this};   // of the chain; null for the shot itself
    ObjPtr<RovuCamShot> mChainedBy{this}; // the one whose chain started this one last
    float mChainOffset = 0;               // frames of the chain before the one that plays
    float mPlayingDuration = 0;           // of that one with its own chain
    float mChainDuration = 0;
    bool mDriven = false; // by another shot
    bool mVisiting = false;
    bool mPreFramed = false;
};

bool PropSync(RovuCamShot::Target& target, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(RovuCamShot::TimedTrigger& trigger, DataNode& value, DataArray* path, int index, PropOp op);
