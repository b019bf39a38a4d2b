#pragma once
// What has frames: an animation that is set to a frame by whoever drives it, or plays by itself as a task on
// one of the timelines.

#include "core/ObjPtr.h"
#include "core/Task.h"

#include <list>

class AnimTask;

class RndAnimatable : public virtual Yrn::Object {
    OBJECT_MIXIN(RndAnimatable, "Anim");

public:
    enum Rate : int {
        kRateSong,     // 30 frames a second of the song
        kRateBeatFine, // 480 frames a beat
        kRateUI,       // 30 frames a second of the interface
        kRateBeat,     // a frame a beat
        kRateTutorial, // 30 frames a second of the tutorial
        kRates
    };

    float GetFrame() const { return mFrame; }
    // `blend` is how much of the frame's values replaces what is there, 0 to 1.
    virtual void SetFrame(float frame, float /*blend*/) { mFrame = frame; }
    virtual void SetKey(float /*frame*/) {} // keeps what it drives as keys of the frame
    virtual float StartFrame() { return 0; }
    virtual float EndFrame() { return 0; }
    virtual bool Loop() { return false; }
    virtual Yrn::Object* AnimTarget() { return this; } // plays of the same target replace each other
    virtual void ListAnimChildren(std::list<RndAnimatable*>& /*children*/) const {}

    Rate GetRate() const { return mRate; }
    void SetRate(Rate rate) { mRate = rate; }
    TaskUnits Units() const { return Units(mRate); }
    float FramesPerUnit() const { return FramesPerUnit(mRate); }
    static TaskUnits Units(Rate rate);
    static float FramesPerUnit(Rate rate);

    // Starts a play; deleting the task stops it. `blend` is the time over which it takes over, `wait` puts it
    // off until a running play of the same target has ended, and `delay` by some time more.
    AnimTask* Animate(float blend, bool wait, float delay);
    // A period of 0 plays at the rate, `scale` times as fast. "dest" begins at the current frame, "loop"
    // loops.
    AnimTask* Animate(float blend, bool wait, float delay, Rate rate, float start, float end, float period,
                      float scale, Symbol type);
    AnimTask* Animate(float start, float end, TaskUnits units, float period, float blend);
    // Its own plays and those that have it as their target; not those of others that share its target.
    bool IsAnimating();
    void StopAnimation();
    virtual void StartAnim() {}
    virtual void EndAnim() {}

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    float mFrame = 0;
    Rate mRate = kRateSong;

private:
    void CheckRate(); // files and scripts may say anything
    DataNode OnAnimate(Args args);
};

// The revision of a record of keys or triggers. Of a newer one, what the current one holds is read.
int SyncAnimRevision(Record& record, int current);

// A play. It ends itself at its last frame unless it loops, and when the animation or its target dies.
class AnimTask : public Task {
public:
    struct Play {
        float mStart, mEnd;
        float mFramesPerUnit; // without a sign: the play runs from start to end either way
        bool mLoop;
        float mBlend;
    };

    AnimTask(RndAnimatable* animation, const Play& play);
    ~AnimTask() override;

    void Start(TaskUnits units, float delay);
    void Poll(float elapsed) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

    RndAnimatable* Animation() const { return mAnimation; }
    // How long it still waits and runs; 0 for a loop, which nobody can wait for.
    float TimeUntilEnd() const;

    static AnimTask* Find(Yrn::Object* target); // the newest play of the target, or null

private:
    static AnimTask* FindOther(Yrn::Object* target, const AnimTask* than, bool running);
    float FrameAt(float elapsed) const;
    void TakeOver();

    ObjOwnerPtr<RndAnimatable> mAnimation{this};
    ObjOwnerPtr<Yrn::Object> mTarget{this};
    ObjPtr<AnimTask> mFormer{this}; // goes on until this one has taken over
    Play mPlay;
    TaskUnits mUnits = kTaskSeconds;
    float mDelay = 0, mDue = 0;
    float mElapsed = 0;
    bool mStarted = false;
    bool mGivingWay = false; // to a newer play that blends in
};
