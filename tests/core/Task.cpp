// Clocks, and when the work that waits for them runs.
#include "core/Task.h"

#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Dir.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

class Note : public Task {
public:
    Note(std::string& log, const char* name, std::function<void(float)> then = {})
        : mLog(log), mName(name), mThen(then) {}
    void Poll(float elapsed) override {
        mLog += mName;
        if (mThen) mThen(elapsed);
    }

private:
    std::string& mLog;
    const char* mName;
    std::function<void(float)> mThen;
};

class Tasks : public testing::Test {
protected:
    void SetUp() override {
        DataInitFuncs();
        DataRegisterFunc("kill", [](DataArray* command) {
            delete command->GetObj(1);
            return DataNode(0);
        });
        ObjectDir::sMainDir = &dir;
        dir.SetName("main", &dir);
        TheTaskMgr.Init();
        TheTaskMgr.SetSecondsAndBeat(0, 0, true);
        TheTaskMgr.SetUISeconds(0, true);
    }
    void TearDown() override {
        TheTaskMgr.ClearTasks();
        TheTaskMgr.Terminate();
        ObjectDir::sMainDir = nullptr;
    }

    DataNode Run(const char* text) {
        const DataArrayPtr script(DataReadString(text, ScriptTrust::kDisc));
        const DataThisScope scope(&dir);
        return script->Value(0);
    }
    void PollAt(float seconds) {
        TheTaskMgr.SetSecondsAndBeat(seconds, 2 * seconds, false);
        TheTaskMgr.Poll();
    }
    int Var(const char* name) { return DataVariable(name).Int(); }

    Yrn::Object* NewObject(const char* name) {
        Yrn::Object* object = new Yrn::Object;
        object->SetName(name, &dir);
        return object;
    }

    ObjectDir dir;
    std::string log;
};

TEST_F(Tasks, RunWhenTheyAreDueInTheOrderTheyWereStarted) {
    TheTaskMgr.Start(new Note(log, "c"), kTaskSeconds, 2);
    TheTaskMgr.Start(new Note(log, "a"), kTaskSeconds, 1);
    TheTaskMgr.Start(new Note(log, "b"), kTaskSeconds, 1);
    PollAt(0.5f);
    EXPECT_EQ(log, "");
    PollAt(1);
    EXPECT_EQ(log, "ab");
    TheTaskMgr.ResetTaskTime(10); // what waits goes on waiting as long
    PollAt(10.5f);
    PollAt(11);
    EXPECT_EQ(log, "abababc");
}

TEST_F(Tasks, StartedWhileOthersRun) {
    const auto start = [this](const char* name, TaskUnits units) {
        return [=, this](float) {
            if (log.find(name) == std::string::npos) TheTaskMgr.Start(new Note(log, name), units, 0);
        };
    };
    TheTaskMgr.Start(new Note(log, "a", start("b", kTaskSeconds)), kTaskSeconds, 0);
    TheTaskMgr.Start(new Note(log, "c", start("d", kTaskUISeconds)), kTaskSeconds, 0);
    PollAt(1);
    EXPECT_EQ(log, "acd") << "the same timeline waits for the next frame, a later one does not";
    PollAt(2);
    EXPECT_EQ(log, "acdacbd");
}

TEST_F(Tasks, ScriptsRunOnceOrUntilTheyAnswerZero) {
    Run("{set $runs 0}");
    Run("{script_task 0 (delay 1) (script {set $runs {+ $runs 1}})}");
    PollAt(0.5f);
    EXPECT_EQ(Var("runs"), 0);
    // The task counts on a copy of its own: the variable shows the value from outside.
    PollAt(1);
    EXPECT_EQ(Var("runs"), 0);

    Run("{set $seen 0}");
    Run("{script_task 0 (once 0) (preserve 0) (script ($time) {set $seen {+ $seen 1}} {< $seen 3})}");
    for (int i = 2; i < 8; ++i) PollAt(float(i));
    EXPECT_EQ(Var("seen"), 3);
}

TEST_F(Tasks, AScriptDiesWithWhatItMentions) {
    auto* lamp = new Yrn::Object;
    lamp->SetName("lamp", &dir);
    Yrn::Object* const task = Run("{script_task 0 (once 0) (preserve 0) (script {lamp name} 1)}").GetObj();
    ObjPtr<Yrn::Object> watched(nullptr, task);
    ObjPtr<Yrn::Object> other(nullptr, Run("{script_task 0 (once 0) (script {lamp name} 1)}").GetObj());
    delete lamp;
    EXPECT_TRUE(watched) << "asked to preserve nothing";
    EXPECT_FALSE(other);
}

TEST_F(Tasks, ThreadsWaitAndSleep) {
    Run("{set $go 0}");
    Run("{set $step 0}");
    Run("{set $late 0}");
    Run("{thread_task 0 (preserve 0) (script {set $step 1} {$task wait {! $go}} {set $step 2} {$task sleep "
        "1} {set $step 3}"
        " {$task wait_timeout 1 2 $late} {set $step 4})}");
    const struct {
        float mTime;
        int mStep, mLate;
    } frames[] = {{0.5f, 1, 0}, {1, 1, 0}, {2, 2, 0}, {2.5f, 2, 0}, {3, 3, 0}, {4.5f, 3, 0}, {5, 4, 1}};
    for (const auto& frame : frames) {
        if (frame.mTime == 2) Run("{set $go 1}");
        PollAt(frame.mTime);
        EXPECT_EQ(Var("step"), frame.mStep) << frame.mTime;
        EXPECT_EQ(Var("late"), frame.mLate) << frame.mTime;
    }
}

TEST_F(Tasks, AThreadMayBeginAgainAndEndEarly) {
    Run("{set $rounds 0}");
    Run("{set $after 0}");
    Run("{thread_task 0 (preserve 0) (script {++ $rounds} {$task sleep 1} {if {== $rounds 3} {$task exit}}"
        " {$task loop} {set $after 1})}");
    for (int second = 1; second <= 6; ++second) {
        PollAt(static_cast<float>(second));
        EXPECT_EQ(Var("rounds"), std::min(second, 3)) << second;
    }
    EXPECT_EQ(Var("after"), 0);
}

TEST_F(Tasks, ClocksAnswerScripts) {
    TheTaskMgr.SetSecondsAndBeat(1, 4.05f, false);
    TheTaskMgr.SetAVOffset(0.25f);
    TheTaskMgr.SetSongPos({100, 4, 12, 3, 7});
    EXPECT_EQ(Run("{taskmgr seconds}").Float(), 1);
    EXPECT_EQ(TheTaskMgr.Seconds(TaskMgr::kHeard), 0.75f);
    EXPECT_EQ(Run("{taskmgr delta_seconds}").Float(), 1);
    EXPECT_STREQ(Run("{taskmgr mbt}").Str(), "12:3:007");
    EXPECT_EQ(Run("{taskmgr time_til_next 1 0.1}").Float(), 0);
    TheTaskMgr.SetSecondsAndBeat(1, 4.5f, false);
    EXPECT_FLOAT_EQ(Run("{taskmgr time_til_next 1 0.1}").Float(), 0.5f);
    TheTaskMgr.SetAVOffset(0);
}

TEST_F(Tasks, ScriptsMayDeleteAnything) {
    struct {
        const char* task;
        int ran;
    } cases[] = {
        {"{script_task 0 (preserve 0) (script {set $ran 1} {kill victim} {set $ran 2})}", 2},
        {"{script_task 0 (script {kill victim} {set $ran 2})}", 0},
        {"{script_task 0 (once 0) (script {victim name} {kill victim} 1)}", 0},
        {"{script_task 0 (preserve 0) (once 0) (script {set $ran {+ $ran 1}} {kill $task} 1)}", 1},
        {"{script_task 0 (preserve 0) (once 0) (script {set $ran {+ $ran 1}} {taskmgr clear_tasks} 0)}", 1},
        {"{thread_task 0 (preserve 0) (script {set $ran 1} {kill victim} {set $ran 2})}", 2},
        {"{thread_task 0 (preserve 0) (script {set $ran 1} {kill $task} {set $ran 2})}", 1},
        {"{thread_task 0 (script {kill victim} {$task sleep 0} {kill other})}", 0},
    };
    float time = 0;
    for (const auto& c : cases) {
        DataVariable("ran") = 0;
        Yrn::Object* victim = NewObject("victim");
        Yrn::Object* other = NewObject("other");
        const ObjPtr<Yrn::Object> victimLives(nullptr, victim), otherLives(nullptr, other);
        Run(c.task);
        for (int frame = 0; frame < 4; ++frame) PollAt(++time);
        EXPECT_EQ(Var("ran"), c.ran) << c.task;
        delete victimLives.Ptr();
        delete otherLives.Ptr();
    }
}

TEST_F(Tasks, EndWithTheObjectsTheyName) {
    Yrn::Object* first = NewObject("first");
    Yrn::Object* second = NewObject("second");
    const ObjPtr<Yrn::Object> task(nullptr,
                                   Run("{script_task 0 (once 0) (script {first name} nobody 1)}").GetObj());
    ASSERT_TRUE(task);
    PollAt(1);
    first->ReplaceRefs(second);
    delete first;
    EXPECT_TRUE(task) << "it goes on with the object that took over";
    delete second;
    EXPECT_FALSE(task);

    // The current object counts too, while the task runs and while it doesn't.
    for (const char* script : {"{thread_task 0 (script {kill [me]} {$task sleep 1})}",
                               "{thread_task 0 (script {$task sleep 1} {$task sleep 1})}"}) {
        Yrn::Object* owner = NewObject("owner");
        const ObjPtr<Yrn::Object> ownerLives(nullptr, owner);
        owner->SetProperty(Symbol("me"), DataNode(owner));
        const DataArrayPtr command(DataReadString(script, ScriptTrust::kDisc));
        DataSetThis(owner);
        const ObjPtr<Yrn::Object> thread(nullptr, command->GetObj(0));
        DataSetThis(nullptr);
        PollAt(TheTaskMgr.Seconds(TaskMgr::kSet) + 1);
        delete ownerLives.Ptr();
        PollAt(TheTaskMgr.Seconds(TaskMgr::kSet) + 1);
        EXPECT_FALSE(thread) << script;
    }
}

TEST_F(Tasks, MessagesAreSentUntilHandled) {
    Yrn::Object* target = NewObject("target");
    const DataArrayPtr unknown(DataReadString("0 no_such_message", ScriptTrust::kDisc));
    const DataArrayPtr known(DataReadString("0 name", ScriptTrust::kDisc));
    const ObjPtr<Yrn::Object> waiting(nullptr, new MessageTask(target, unknown));
    const ObjPtr<Yrn::Object> handled(nullptr, new MessageTask(target, known));
    for (const ObjPtr<Yrn::Object>* task : {&waiting, &handled})
        TheTaskMgr.Start(dynamic_cast<Task*>(task->Ptr()), kTaskSeconds, 0);
    PollAt(1);
    EXPECT_FALSE(handled);
    EXPECT_TRUE(waiting);
    delete target;
    EXPECT_FALSE(waiting);
}

} // namespace
