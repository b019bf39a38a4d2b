#pragma once
// The engine's clocks, and work that is put off or spread over frames. There are four timelines: song
// seconds, song beats, and the seconds of the interface and of the tutorials. Whoever owns a timeline sets it
// each frame; a task started on one is polled once a frame from its time on, until it deletes itself.

#include "core/ObjPtr.h"
#include "core/Timer.h"

#include <list>
#include <vector>

enum TaskUnits { kTaskSeconds, kTaskBeats, kTaskUISeconds, kTaskTutorialSeconds, kTaskNumUnits };

class Task : public virtual Yrn::Object {
public:
    // `elapsed` is the time since the task was due.
    virtual void Poll(float elapsed) = 0;
};

struct SongPos {
    float mTotalTick = 0;
    float mTotalBeat = 0;
    int mMeasure = 0;
    int mBeat = 0; // within the measure
    int mTick = 0; // within the beat
};

class TaskTimeline {
public:
    float Time() const { return mTime; }
    float DeltaTime() const { return mTime - mPreviousTime; }
    void SetTime(float time, bool reset);
    void SetDeltaTime(float delta) { mPreviousTime = mTime - delta; }
    // Moves the clock and everything that waits on it.
    void Shift(float time);

    void Start(Task* task, float delay);
    void Poll();
    void ClearTasks(); // all but the one that is running

private:
    struct TaskInfo {
        ObjPtr<Task> mTask;
        float mStart;
    };
    void AddTask(const TaskInfo& info);

    float mTime = 0, mPreviousTime = 0;
    std::list<TaskInfo> mTasks;   // by start time
    std::list<TaskInfo> mPending; // started while the others were polled
    Task* mCurrent = nullptr;
};

class TaskMgr : public virtual Yrn::Object {
    OBJECT_MIXIN(TaskMgr, "TaskMgr");

public:
    // Two moments of the song at once: the one that is set, which all that is shown goes by, and the one whose
    // sound is mixed now. What has to be heard at a moment of the song begins when kHeard comes to it; how
    // late the player sees and hears is in the offset.
    enum TimeReference { kHeard = 0, kSet = 1 };

    void Init();
    void Terminate();
    void Poll(); // once a frame, after the interface and before drawing

    void Start(Task* task, TaskUnits units, float delay);
    void ClearTasks();
    void ClearTimelineTasks(TaskUnits units) { mTimelines[units].ClearTasks(); }

    float Time(TaskUnits units) const { return mTimelines[units].Time(); }
    float DeltaTime(TaskUnits units) const { return mTimelines[units].DeltaTime(); }
    void SetDeltaTime(TaskUnits units, float delta) { mTimelines[units].SetDeltaTime(delta); }
    float Seconds(TimeReference reference) const {
        return Time(kTaskSeconds) - (reference == kHeard ? mAVOffset : 0);
    }
    float DeltaSeconds() const { return DeltaTime(kTaskSeconds); }
    float Beat() const { return Time(kTaskBeats); }
    float HeardBeat() const; // the beat of Seconds(kHeard)
    float DeltaBeat() const { return DeltaTime(kTaskBeats); }
    float UISeconds() const { return Time(kTaskUISeconds); }
    float DeltaUISeconds() const { return DeltaTime(kTaskUISeconds); }
    float TutorialSeconds() const { return Time(kTaskTutorialSeconds); }
    float DeltaTutorialSeconds() const { return DeltaTime(kTaskTutorialSeconds); }

    // With `reset` no time has passed since the last frame. Until the first of these two calls the song's
    // clocks run by themselves, at 120 beats a minute.
    void SetSeconds(float seconds, bool reset); // the beat follows from the song's tempo
    void SetSecondsAndBeat(float seconds, float beat, bool reset);
    void SetUISeconds(float seconds, bool reset) { mTimelines[kTaskUISeconds].SetTime(seconds, reset); }
    // The interface's clock starts again; what waits on it keeps what it still has to wait.
    void ResetUITime() { mTimelines[kTaskUISeconds].Shift(0); }
    void SetTutorialSeconds(float seconds, bool reset) {
        mTimelines[kTaskTutorialSeconds].SetTime(seconds, reset);
    }
    void ResetTaskTime(float time); // of the song's clocks; tasks keep what they still have to wait

    // By how much the song's clocks are ahead of its sound. Whoever sets them sets it.
    void SetAVOffset(float seconds) { mAVOffset = seconds; }
    float AVOffset() const { return mAVOffset; }
    const SongPos& GetSongPos() const { return mSongPos; }
    void SetSongPos(const SongPos& position) { mSongPos = position; }
    const char* GetMBT() const; // "measure:beat:tick"

    DataNode Handle(DataArray* message, bool warn) override;

private:
    float OnTimeTilNext(float period, float tolerance) const;

    TaskTimeline mTimelines[kTaskNumUnits];
    SongPos mSongPos;
    bool mAutomatic = false;
    Timer mStopwatch;
    float mAVOffset = 0;
};

extern TaskMgr& TheTaskMgr;

// Sends one message, again each frame until the target answers it.
class MessageTask : public Task {
public:
    MessageTask(Yrn::Object* target, DataArray* message);
    ~MessageTask() override;
    void Poll(float elapsed) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    ObjOwnerPtr<Yrn::Object> mTarget{this};
    DataArray* mMessage;
};

// Runs a script once, or each frame until it answers 0. Variables that the script mentions keep values of
// their own for it, and it dies with the objects that it mentions.
class ScriptTask : public Task {
public:
    // `preserve` is searched for variables and objects in place of the script.
    ScriptTask(DataArray* script, bool once, DataArray* preserve);
    ~ScriptTask() override;
    void Poll(float elapsed) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

protected:
    void SwapVars();
    bool ForgetObject(Yrn::Object* object); // one that the script mentions; false for any other

    ObjOwnerPtr<Yrn::Object> mThis{this};
    DataArray* mScript;
    bool mEnded = false; // an object that it needs died while the script ran

private:
    struct Var {
        DataNode* mVariable;
        DataNode mValue;
    };
    void UpdateVarsObjects(const DataArray* from);
    void Watch(Yrn::Object* object);

    std::vector<Var> mVars;
    std::vector<Yrn::Object*> mWatched;
    bool mOnce;
    bool mSwapped = false; // the variables hold this task's values
};

// Runs a script's commands one after the other, over many frames: commands may wait for something or sleep.
class ThreadTask : public ScriptTask {
    OBJECT_MIXIN(ThreadTask, "ThreadTask");

public:
    ThreadTask(DataArray* script, DataArray* preserve) : ScriptTask(script, false, preserve) {}
    void Poll(float elapsed) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    void Wait(bool condition) { mStop = condition; }
    DataNode WaitTimeout(Args args);
    void Sleep(float time);
    void Loop() { mCommand = 1; }
    void Exit();

    int mCommand = 1;
    float mWakeTime = 0; // while commands run, the time elapsed
    bool mStop = false;
    bool mExecuting = false;
    float mDeadline = -1; // of the current "wait_timeout"; -1 when there is none
};
