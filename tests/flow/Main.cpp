// Runs each test in a process of its own. A filter is one pattern, or several with colons between them.
#include <gtest/gtest.h>

#include <fnmatch.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string>

static bool IsWanted(const std::string& name) {
    std::istringstream filter(GTEST_FLAG_GET(filter));
    for (std::string pattern; std::getline(filter, pattern, ':');)
        if (fnmatch(pattern.c_str(), name.c_str(), 0) == 0) return true;
    return false;
}

static bool PassesAlone(const std::string& name) {
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        GTEST_FLAG_SET(filter, name);
        std::exit(RUN_ALL_TESTS());
    }
    int status = 0;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    if (GTEST_FLAG_GET(list_tests)) return RUN_ALL_TESTS();
    int run = 0, failed = 0;
    const testing::UnitTest& all = *testing::UnitTest::GetInstance();
    for (int i = 0; i < all.total_test_suite_count(); ++i) {
        const testing::TestSuite& suite = *all.GetTestSuite(i);
        for (int j = 0; j < suite.total_test_count(); ++j) {
            const std::string name = std::string(suite.name()) + "." + suite.GetTestInfo(j)->name();
            if (!IsWanted(name)) continue;
            ++run;
            if (PassesAlone(name)) continue;
            ++failed;
            std::printf("%s failed\n", name.c_str());
        }
    }
    std::printf("%d of %d tests passed\n", run - failed, run);
    return run > 0 && failed == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
