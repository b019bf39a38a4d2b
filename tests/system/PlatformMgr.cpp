#include "system/PlatformMgr.h"

#include "platform/OS.h"
#include "platform/PadSources.h"
#include "system/Joypad.h"
#include "system/ThreadCall.h"
#include "system/User.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <utility>

namespace {

// The folder is looked up once, so it is set before anything asks.
const std::string sDisc = [] {
    const std::string disc = std::filesystem::temp_directory_path() / "falwen_disc_test";
    std::filesystem::remove_all(disc);
    std::filesystem::create_directory(disc);
    setenv("FALWEN_DISC", disc.c_str(), 1);
    setenv("FALWEN_INPUT", "/dev/null", 1);
    return disc;
}();

class Listener : public Yrn::Object {
public:
    DataNode Handle(DataArray* message, bool) override {
        mHeard += message->Sym(1).Str();
        for (int i = 2; i < message->Size(); i++) mHeard += " " + std::to_string(message->Int(i));
        mHeard += ";";
        return DataNode(0);
    }
    std::string Take() { return std::exchange(mHeard, {}); }

private:
    std::string mHeard;
};

class PlatformTest : public testing::Test {
protected:
    void SetUp() override {
        ThePlatformMgr.GetDiscErrorMgr().StartNotifying();
        JoypadPoll();
        ThePlatformMgr.Poll();
        ThePlatformMgr.AddSink(&mListener);
    }
    void TearDown() override { ThePlatformMgr.RemoveSink(&mListener); }

    Listener mListener;
};

TEST_F(PlatformTest, WhoeverHoldsAControllerIsSignedIn) {
    LocalUser first;
    LocalUser second;
    PadsSetKind(1, PadKind::Guitar);
    JoypadPoll();
    ThePlatformMgr.Poll();
    EXPECT_EQ(mListener.Take(), "signin_changed 2 2;");
    EXPECT_TRUE(ThePlatformMgr.IsUserSignedIn(&second));
    EXPECT_FALSE(ThePlatformMgr.IsUserSignedIn(&first));
    EXPECT_TRUE(ThePlatformMgr.HasUserSigninChanged(&second));
    ThePlatformMgr.Poll();
    EXPECT_FALSE(ThePlatformMgr.HasUserSigninChanged(&second));
    PadsSetKind(1, PadKind::None);
    JoypadPoll();
    ThePlatformMgr.Poll();
    EXPECT_EQ(mListener.Take(), "signin_changed 0 2;");
}

bool Never() { return false; }

TEST_F(PlatformTest, TheSystemMenuOpensWhereTheGameAllowsIt) {
    HomeMenu& menu = ThePlatformMgr.GetHomeMenu();
    menu.SetAllowedTest(Never);
    menu.Toggle();
    EXPECT_FALSE(menu.IsShown());
    menu.SetAllowedTest(nullptr);
    menu.Toggle();
    EXPECT_TRUE(menu.IsShown());
    ThePlatformMgr.Draw();
    EXPECT_EQ(mListener.Take(), "ui_changed 1;");
    PadsSetButton(0, kPadSouth, true);
    PadsSetButton(0, kPadSouth, false);
    ThePlatformMgr.Poll();
    EXPECT_FALSE(menu.IsShown()) << "its first item goes on with the game";
    ThePlatformMgr.Draw();
    EXPECT_EQ(mListener.Take(), "ui_changed 0;");
}

struct DiscScreen : DiscErrorMgrWii::Callback {
    DiscScreen() { ThePlatformMgr.GetDiscErrorMgr().RegisterCallback(this); }
    ~DiscScreen() override { ThePlatformMgr.GetDiscErrorMgr().UnregisterCallback(this); }
    void DiscErrorStart() override { mCalls += "start "; }
    void DiscErrorEnd() override { mCalls += "end"; }
    void DiscErrorDraw(const OSPicture&) override {
        mCalls += "draw ";
        if (++mFrames == 3) mPutRight();
    }
    std::string mCalls;
    int mFrames = 0;
    void (*mPutRight)() = nullptr;
};

TEST_F(PlatformTest, AMissingDiscStopsEverythingUntilItIsBack) {
    DiscScreen screen;
    screen.mPutRight = [] { std::filesystem::create_directory(sDisc); };
    std::filesystem::remove(sDisc);
    ThePlatformMgr.Poll();
    EXPECT_EQ(screen.mCalls, "start draw draw draw end");
    ThePlatformMgr.Poll();
    EXPECT_EQ(screen.mFrames, 3);
}

TEST_F(PlatformTest, ADamagedFileLetsThePlayerGoOn) {
    DiscScreen screen;
    screen.mPutRight = [] { PadsSetButton(0, kPadSouth, true); };
    ThePlatformMgr.SetDiscError(kDiscErrorChecksum);
    ThePlatformMgr.Poll();
    EXPECT_EQ(screen.mCalls, "start draw draw draw end");
    EXPECT_EQ(mListener.Take(), "focus_lost;") << "a song waits meanwhile";
    EXPECT_EQ(ThePlatformMgr.GetDiscErrorMgr().GetError(), kDiscErrorNone);
    PadsSetButton(0, kPadSouth, false);
}

TEST_F(PlatformTest, ADiscErrorDuringAMovieOrOnlineGoesToTheGame) {
    DiscScreen screen;
    ThePlatformMgr.SetMoviePlaying(true);
    ThePlatformMgr.SetDiscError(kDiscErrorRead);
    ThePlatformMgr.Poll();
    ThePlatformMgr.Poll();
    EXPECT_EQ(mListener.Take(), "disk_error 1;");
    EXPECT_TRUE(gNetworkDiscError);

    ThePlatformMgr.SetMoviePlaying(false);
    ThePlatformMgr.SetOnlineTest([] { return true; });
    ThePlatformMgr.Poll();
    ThePlatformMgr.Poll();
    EXPECT_EQ(mListener.Take(), "disk_error 0;") << "though the movie's screen never looked";
    EXPECT_FALSE(gNetworkDiscError);
    ThePlatformMgr.SetOnlineTest(nullptr);
    EXPECT_EQ(screen.mCalls, "");
}

// The worker writes saves.
TEST_F(PlatformTest, NamesAreLookedUpWhateverTheWorkerDoes) {
    struct LongWork : ThreadCallback {
        int ThreadStart() override {
            while (!mFree) OSYieldThread();
            return 0;
        }
        void ThreadDone(int) override { mDone = true; }
        std::atomic<bool> mFree = false;
        bool mDone = false;
    } work;
    ThreadCallInit();
    ThreadCall(&work);
    EXPECT_TRUE(ThePlatformMgr.StartDNSLookup("localhost"));
    EXPECT_FALSE(ThePlatformMgr.StartDNSLookup("elsewhere")) << "one at a time";
    String address;
    const int64_t start = OSGetTime();
    while (!ThePlatformMgr.CheckDNSLookup(address) && OSGetTime() - start < 10 * kOSTicksPerSecond)
        ThreadCallPoll();
    EXPECT_STREQ(address.c_str(), "127.0.0.1");
    work.mFree = true;
    while (!work.mDone) ThreadCallPoll();
    ThreadCallTerminate();
}

} // namespace
