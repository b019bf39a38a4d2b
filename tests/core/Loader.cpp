#include "core/Loader.h"
#include "core/DataArray.h"
#include "core/DataFunc.h"
#include "core/MemMgr.h"
#include "core/MemStream.h"
#include "tests/TempFolder.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

std::string sLog;

// Writes its name at each step, and is done after so many.
class TestLoader : public Loader {
public:
    TestLoader(const char* name, LoaderPos pos, int steps = 1) : Loader(FilePath(name), pos), mSteps(steps) {}
    bool IsLoaded() const override { return mSteps == 0; }
    void PollLoading() override {
        while (!IsLoaded() && TheLoadMgr.CurrentLoader() == this && !TheLoadMgr.PeriodOver()) {
            sLog += File().c_str()[0];
            --mSteps;
            if (onStep) onStep();
        }
    }
    std::function<void()> onStep;

private:
    int mSteps;
};

class LoadQueue : public testing::Test {
protected:
    void SetUp() override {
        sLog.clear();
        TheLoadMgr.SetLoadPeriod(1e6f);
    }
    void TearDown() override { TheLoadMgr.SetLoadPeriod(10); }
};

TEST_F(LoadQueue, PositionsSayWhoGoesFirst) {
    TestLoader last("last", kLoadBack), second("b", kLoadFrontStayBack), first("a", kLoadFront),
        third("c", kLoadFrontStayBack), fourth("d", kLoadBehindFront);
    TheLoadMgr.Poll();
    EXPECT_EQ(sLog, "abcdl");
    EXPECT_EQ(TheLoadMgr.CurrentLoader(), nullptr);
}

TEST_F(LoadQueue, AFrameTakesAtLeastOneStep) {
    TestLoader loader("x", kLoadBack, 3);
    TheLoadMgr.SetLoadPeriod(0);
    TheLoadMgr.Poll();
    EXPECT_EQ(sLog, "") << "a period of 0 pauses loading";
    TheLoadMgr.SetLoadPeriod(1e6f);
    loader.onStep = [] { TheLoadMgr.SetLoadPeriod(-1); }; // the time is up
    TheLoadMgr.Poll();
    EXPECT_EQ(sLog, "x");
    loader.onStep = nullptr;
    TheLoadMgr.PollUntilLoaded(&loader);
    EXPECT_EQ(sLog, "xxx") << "who waits for a file does not care";
}

TEST_F(LoadQueue, ARunningLoaderMayWaitForALaterOne) {
    TestLoader front("f", kLoadFront, 2), back("b", kLoadBack);
    front.onStep = [&] { TheLoadMgr.PollUntilLoaded(&back); };
    TheLoadMgr.Poll();
    EXPECT_EQ(sLog, "fbf");
}

TEST_F(LoadQueue, FilesArriveWhole) {
    TempFolder folder;
    folder.Write("words.txt", "some words");
    const auto load = [](const char* name) {
        Loader* loader = TheLoadMgr.GetLoader(FilePath(name), true);
        EXPECT_TRUE(loader->IsLoaded());
        EXPECT_EQ(TheLoadMgr.GetLoader(loader->File(), false), loader) << "until it is deleted";
        int size = -1;
        char* buffer = dynamic_cast<FileLoader*>(loader)->GetBuffer(&size);
        delete loader;
        const std::string content = buffer ? std::string(buffer, size) : "nothing";
        MemFree(buffer);
        return content;
    };
    EXPECT_EQ(load("words.txt"), "some words");
    EXPECT_EQ(load("missing.txt"), "nothing");
    EXPECT_EQ(TheLoadMgr.GetLoader(FilePath(""), true), nullptr);
}

TEST_F(LoadQueue, BlocksOfAStreamArriveWhole) {
    const std::pair<int, int> cases[] = {{4, 4}, {5, 0}, {-1, 0}}; // the stored size, and what is read
    for (const auto& [stored, read] : cases) {
        MemStream stream(kBigEndian);
        FileLoader::SaveData(stream, "data", 4);
        stream.Seek(0, BinStream::kSeekBegin);
        stream << stored;
        stream.Seek(0, BinStream::kSeekBegin);
        FileLoader loader(FilePath("x"), "x", kLoadFront, 0, false, true, &stream);
        TheLoadMgr.PollUntilLoaded(&loader);
        EXPECT_EQ(loader.GetSize(), read) << stored;
    }
}

} // namespace
