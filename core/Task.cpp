#include "core/Task.h"

#include "core/BeatMap.h"
#include "core/Contains.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/TempoMap.h"

#include <algorithm>
#include <cmath>

// ---- A timeline

void TaskTimeline::SetTime(float time, bool reset) {
    mPreviousTime = reset ? time : mTime;
    mTime = time;
}

void TaskTimeline::Shift(float time) {
    const float difference = time - mTime;
    for (std::list<TaskInfo>* tasks : {&mTasks, &mPending})
        for (TaskInfo& info : *tasks) info.mStart += difference;
    mTime += difference;
    mPreviousTime += difference;
}

void TaskTimeline::Start(Task* task, float delay) { AddTask({ObjPtr<Task>(nullptr, task), mTime + delay}); }

// Equal start times keep the order in which they were started.
void TaskTimeline::AddTask(const TaskInfo& info) {
    if (mCurrent) return mPending.push_back(info);
    const auto later = std::find_if(mTasks.begin(), mTasks.end(),
                                    [&](const TaskInfo& other) { return other.mStart > info.mStart; });
    mTasks.insert(later, info);
}

void TaskTimeline::Poll() {
    for (auto info = mTasks.begin(); info != mTasks.end() && !(info->mStart > mTime);) {
        mCurrent = info->mTask;
        if (!mCurrent) { // it deleted itself in an earlier frame
            info = mTasks.erase(info);
            continue;
        }
        mCurrent->Poll(mTime - info->mStart);
        ++info;
    }
    mCurrent = nullptr;
    // Those that died waiting, for a time that may never come.
    mTasks.remove_if([](const TaskInfo& info) { return !info.mTask; });
    std::list<TaskInfo> pending;
    pending.swap(mPending);
    for (const TaskInfo& info : pending) AddTask(info);
}

// The entries stay, empty, until a poll comes to them: one may be running now.
void TaskTimeline::ClearTasks() {
    for (TaskInfo& info : mTasks)
        if (info.mTask != mCurrent) delete info.mTask.Ptr();
}

// ---- The task manager

namespace {

// What "script_task" and "thread_task" have in common.
DataNode StartScript(DataArray* command, bool thread) {
    DataArray* const script = command->FindArray("script");
    if (!script) {
        TheDebug.Fail(MakeString("%s, line %d: a task without a script", command->File(), command->Line()));
        return 0;
    }
    int units = command->Int(1);
    bool once = true;
    float delay = 0;
    String name;
    command->FindData("delay", delay);
    command->FindData("name", name);
    DataArray* const preserve = command->FindArray("preserve");
    if (!thread) {
        command->FindData("once", once);
        command->FindData("units", units);
    }
    if (units < 0 || units >= kTaskNumUnits) return 0;
    Task* const task = thread ? static_cast<Task*>(new ThreadTask(script, preserve))
                              : new ScriptTask(script, once, preserve);
    if (!name.empty()) task->SetName(name.c_str(), DataThis() ? DataThis()->DataDir() : ObjectDir::sMainDir);
    TheTaskMgr.Start(task, TaskUnits(units), delay);
    return static_cast<Yrn::Object*>(task);
}

DataNode OnScriptTask(DataArray* command) { return StartScript(command, false); }
DataNode OnThreadTask(DataArray* command) { return StartScript(command, true); }

} // namespace

// Never destroyed: objects that die with the program still ask it for the time.
TaskMgr& TheTaskMgr = *new TaskMgr;

const Messages<TaskMgr> TaskMgr::kMessages = {
    {"clear_tasks", &TaskMgr::ClearTasks},
    {"seconds", [](TaskMgr& tasks) { return tasks.Seconds(kSet); }},
    {"ms", [](TaskMgr& tasks) { return tasks.Seconds(kSet) * 1000; }},
    {"delta_seconds", &TaskMgr::DeltaSeconds},
    {"beat", &TaskMgr::Beat},
    {"delta_beat", &TaskMgr::DeltaBeat},
    {"ui_seconds", &TaskMgr::UISeconds},
    {"ui_delta_seconds", &TaskMgr::DeltaUISeconds},
    {"tutorial_seconds", &TaskMgr::TutorialSeconds},
    {"delta_tutorial_seconds", &TaskMgr::DeltaTutorialSeconds},
    {"mbt", &TaskMgr::GetMBT},
    {"total_tick", [](TaskMgr& tasks) { return tasks.mSongPos.mTotalTick; }},
    {"time_til_next", &TaskMgr::OnTimeTilNext},
    {"set_seconds", &TaskMgr::SetSeconds},
};
const Properties<TaskMgr> TaskMgr::kProperties = {};

// It answers its own messages and none that every object knows.
DataNode TaskMgr::Handle(DataArray* message, bool) {
    DataNode result = DataNode::Unhandled();
    kMessages.Answer(*this, Args(message), message->Sym(1), result);
    return result;
}

void TaskMgr::Init() {
    SetName("taskmgr", ObjectDir::sMainDir);
    for (TaskTimeline& timeline : mTimelines) timeline = TaskTimeline();
    mAutomatic = true;
    mStopwatch.Restart();
    DataRegisterFunc("script_task", OnScriptTask);
    DataRegisterFunc("thread_task", OnThreadTask);
}

void TaskMgr::Terminate() {
    SetName(nullptr, nullptr);
    for (TaskTimeline& timeline : mTimelines) timeline = TaskTimeline();
}

void TaskMgr::Start(Task* task, TaskUnits units, float delay) { mTimelines[units].Start(task, delay); }

void TaskMgr::ClearTasks() {
    for (TaskTimeline& timeline : mTimelines) timeline.ClearTasks();
}

void TaskMgr::Poll() {
    if (mStopwatch.Running()) mStopwatch.Split();
    if (mAutomatic) {
        const float seconds = mStopwatch.Ms() / 1000;
        mTimelines[kTaskSeconds].SetTime(seconds, false);
        mTimelines[kTaskBeats].SetTime(2 * seconds, false);
    }
    for (TaskTimeline& timeline : mTimelines) timeline.Poll();
}

void TaskMgr::SetSeconds(float seconds, bool reset) {
    const int tick = WholeTick(TheTempoMap->TimeToTick(seconds * 1000));
    SetSecondsAndBeat(seconds, TheBeatMap->Beat(tick), reset);
}

void TaskMgr::SetSecondsAndBeat(float seconds, float beat, bool reset) {
    mAutomatic = false;
    mTimelines[kTaskSeconds].SetTime(seconds, reset);
    mTimelines[kTaskBeats].SetTime(beat, reset);
}

// By the song's position, which is known before the clocks are set: whoever is polled in between would begin
// each sound a frame late.
float TaskMgr::HeardBeat() const {
    const float ms = TheTempoMap->TickToTime(mSongPos.mTotalTick) - 1000 * mAVOffset;
    return TheBeatMap->Beat(WholeTick(TheTempoMap->TimeToTick(ms)));
}

void TaskMgr::ResetTaskTime(float time) {
    mTimelines[kTaskSeconds].Shift(time);
    mTimelines[kTaskBeats].Shift(time);
}

const char* TaskMgr::GetMBT() const {
    return MakeString("%d:%d:%03d", mSongPos.mMeasure, mSongPos.mBeat, mSongPos.mTick);
}

// The beats until the next multiple of the period; 0 shortly after one.
float TaskMgr::OnTimeTilNext(float period, float tolerance) const {
    const float periods = Beat() / period, left = period * (1 - (periods - std::floor(periods)));
    return period - left <= tolerance ? 0 : left;
}

// ---- One message

MessageTask::MessageTask(Yrn::Object* target, DataArray* message) : mMessage(message) {
    mTarget = target;
    if (mMessage) mMessage->AddRef();
}

MessageTask::~MessageTask() {
    if (mMessage) mMessage->Release();
}

void MessageTask::Poll(float) {
    if (!mTarget || !mMessage) return;
    const ObjectId self(this); // the message may delete the target, and with it this task
    const DataNode message(mMessage, kDataArray);
    if (mTarget->Offer(message.LiteralArray()).Type() != kDataUnhandled && self) delete this;
}

void MessageTask::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (from != mTarget.Object()) return;
    mTarget = to;
    if (!to) delete this;
}

// ---- A script

ScriptTask::ScriptTask(DataArray* script, bool once, DataArray* preserve) : mScript(script), mOnce(once) {
    mThis = DataThis();
    mScript->AddRef();
    mVars.push_back({&DataVariable("task"), static_cast<Yrn::Object*>(this)});
    UpdateVarsObjects(preserve ? preserve : script);
}

// It may die by its own script: then the variables still hold its values.
ScriptTask::~ScriptTask() {
    if (mSwapped) SwapVars();
    for (Yrn::Object* object : mWatched) object->Release(this);
    mScript->Release();
}

void ScriptTask::Watch(Yrn::Object* object) {
    if (!object || object == mThis || Contains(mWatched, object)) return;
    mWatched.push_back(object);
    object->AddRef(this);
}

void ScriptTask::UpdateVarsObjects(const DataArray* from) {
    ObjectDir* const dir = mThis ? mThis->DataDir() : ObjectDir::sMainDir;
    for (const DataNode& node : *from) {
        switch (node.Type()) {
        case kDataObject:
            Watch(node.LiteralObj());
            break;
        case kDataSymbol:
        case kDataString:
            if (dir) Watch(dir->FindObjectUpwards(node.LiteralStr()));
            break;
        case kDataVar: {
            DataNode* const variable = node.Var();
            const auto same = [=](const Var& var) { return var.mVariable == variable; };
            if (std::none_of(mVars.begin(), mVars.end(), same)) mVars.push_back({variable, *variable});
            break;
        }
        case kDataArray:
        case kDataCommand:
            UpdateVarsObjects(node.LiteralArray());
            break;
        default:
            break;
        }
    }
}

void ScriptTask::SwapVars() {
    for (Var& var : mVars) var.mVariable->Swap(var.mValue);
    mSwapped = !mSwapped;
}

void ScriptTask::Poll(float elapsed) {
    static DataArray* const sArguments = new DataArray(1);
    SwapVars();
    sArguments->Node(0) = elapsed;
    const ObjectId self(this);
    const DataNode result = mScript->ExecuteScript(1, mThis, sArguments, 0);
    if (!self) return;
    SwapVars();
    if (mEnded || mOnce || result.Int() == 0) delete this;
}

bool ScriptTask::ForgetObject(Yrn::Object* object) {
    if (std::erase(mWatched, object) == 0) return false;
    object->Release(this);
    return true;
}

// The task goes on with an object that takes another's place, and ends with one that dies. While its script
// runs, the variables are its own: it ends after that.
void ScriptTask::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (from == mThis.Object()) {
        ForgetObject(to);
        mThis = to;
    } else if (ForgetObject(from)) {
        Watch(to);
    } else {
        return;
    }
    if (to) return;
    if (!mSwapped) return delete this;
    mEnded = true;
}

// ---- A script over many frames

const Messages<ThreadTask> ThreadTask::kMessages = {
    {"wait", &ThreadTask::Wait},
    {"wait_timeout", &ThreadTask::WaitTimeout},
    {"sleep", &ThreadTask::Sleep},
    {"loop", &ThreadTask::Loop},
    {"exit", &ThreadTask::Exit},
    {"current", [](ThreadTask& task) { return task.mCommand; }},
    {"set_current", [](ThreadTask& task, Args args) { task.mCommand = std::max(args.Int(0), 1); }},
};
const Properties<ThreadTask> ThreadTask::kProperties = {};

DataNode ThreadTask::WaitTimeout(Args args) {
    if (mDeadline < 0) mDeadline = mWakeTime + args.Float(1);
    const bool late = mWakeTime >= mDeadline;
    mStop = !late && args.Bool(0);
    if (mStop) return 0;
    mDeadline = -1;
    args.Store(2, late);
    return 0;
}

void ThreadTask::Sleep(float time) {
    mStop = true;
    mWakeTime += time;
    ++mCommand;
}

void ThreadTask::Exit() {
    mStop = true;
    mCommand = mScript->Size();
}

void ThreadTask::Poll(float elapsed) {
    if (elapsed < mWakeTime) return;
    mWakeTime = elapsed;
    mStop = false;
    mExecuting = true;
    SwapVars();
    const ObjectId self(this);
    {
        const DataThisScope scope(mThis);
        while (mCommand < mScript->Size()) {
            const int command = mCommand;
            if (DataArray* const call = mScript->Command(command)) call->Execute();
            if (!self) return;
            if (mStop) break;
            if (mCommand == command) ++mCommand;
        }
    }
    SwapVars();
    mExecuting = false;
    if (mEnded || mCommand >= mScript->Size()) delete this;
}

// Other objects may die by its own commands without ending it.
void ThreadTask::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (mExecuting && !to && from != mThis.Object())
        ForgetObject(from);
    else
        ScriptTask::Replace(from, to);
}
