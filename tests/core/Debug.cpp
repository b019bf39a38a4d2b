#include "core/Debug.h"

#include "core/Str.h"

#include <gtest/gtest.h>

#include <thread>

static std::vector<std::string> sHeard;

TEST(Debug, AFailureIsHeardAndTheProgramGoesOn) {
    sHeard.clear();
    String log;
    TheDebug.SetLog(&log);
    const auto hear = [](const char* text) {
        sHeard.push_back(text);
        TheDebug.Fail("inside");
    };
    TheDebug.AddFailCallback(hear);
    TheDebug.Fail("broken");
    TheDebug.RemoveFailCallback(hear);
    TheDebug.SetLog(nullptr);
    EXPECT_EQ(sHeard, std::vector<std::string>{"broken"});
    EXPECT_EQ(log, "broken\ninside\n");
}

TEST(Debug, FailuresOfOtherThreadsWaitForTheMainOne) {
    sHeard.clear();
    String log;
    TheDebug.SetLog(&log);
    const auto hear = [](const char* text) { sHeard.push_back(text); };
    TheDebug.AddFailCallback(hear);
    std::thread other([] {
        TheDebug.Fail("afar");
        TheDebug.Notify("awake");
    });
    while (sHeard.empty()) TheDebug.Poll();
    other.join();
    TheDebug.RemoveFailCallback(hear);
    TheDebug.SetLog(nullptr);
    EXPECT_EQ(log, "afar\nawake\n");
}

TEST(Debug, ExitRunsEveryCallbackOnceInOrder) {
    static Debug debug;
    sHeard.clear();
    static const Debug::ExitCallback kSecond = [] { sHeard.push_back("second"); };
    static const Debug::ExitCallback kFirst = [] {
        sHeard.push_back("first");
        debug.RemoveExitCallback(kSecond);
    };
    debug.AddExitCallback(kFirst);
    debug.AddExitCallback(kSecond);
    debug.AddExitCallback([] { sHeard.push_back("third"); });
    debug.Exit(0, false);
    debug.Exit(0, false);
    EXPECT_TRUE(debug.Exiting());
    EXPECT_EQ(sHeard, (std::vector<std::string>{"first", "third"}));
}
