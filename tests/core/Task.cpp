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
        DataArrayPtr script(DataReadString(text, ScriptTrust::kDisc));
        DataSetThis(&dir);
        const DataNode result = *script->Evaluate(0);
        DataSetThis(nullptr);
        return result;
    }
    void PollAt(float seconds) {
        TheTaskMgr.SetSecondsAndBeat(seconds, 2 * seconds, false);
        TheTaskMgr.Poll();
    }
    int Var(const char* name) { return DataVariable(name).Int(); }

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

} // namespace
