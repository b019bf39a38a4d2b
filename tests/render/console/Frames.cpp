// Frames on their way to the display, the video mode, and text on the screen.
#include "tests/render/console/StageTest.h"

#include "core/Debug.h"
#include "core/Msg.h"
#include "platform/Clock.h"
#include "platform/SplashThread.h"
#include "render/console/GPUQueue.h"

#include <semaphore>

namespace {

using FramesTest = StageTest;

void DrawEmptyFrame() {
    TheRnd->BeginDrawing();
    TheRnd->EndDrawing();
}

} // namespace

TEST_F(FramesTest, TheSplashMovesWhileTheMainThreadWaitsAndEndsWithItsFirstFrame) {
    static std::counting_semaphore<> sPainted(0);
    ASSERT_TRUE(SplashThreadStart([](SplashPicture&, float) { sPainted.release(); }));
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(sPainted.try_acquire_for(std::chrono::minutes(1)));

    const RndBitmap picture = Draw([] {
        TheRnd->DrawRect({0, 0, 99, 99}, {1, 0, 0}, nullptr, nullptr, nullptr);
    });
    ExpectColor(At(picture, 50, 50), 255, 0, 0);
    while (sPainted.try_acquire()) {
    }
    EXPECT_FALSE(sPainted.try_acquire_for(std::chrono::milliseconds(50)));
}

// Values that were never of use are mended.
TEST_F(FramesTest, AtMostSoManyWaitForTheDisplay) {
    for (const auto& [asked, waiting] : {std::pair(1, 1), {3, 3}, {0, 1}, {99, 10}}) {
        SCOPED_TRACE(asked);
        TheRnd->Handle(Message("frames_buffered", DataNode(1)), true);
        DrawEmptyFrame();
        TheRnd->Handle(Message("frames_buffered", DataNode(asked)), true);
        for (int i = 1; i < waiting; ++i) DrawEmptyFrame();
        const int frame = ClockFrame();
        DrawEmptyFrame();
        EXPECT_EQ(ClockFrame(), frame + 1) << "one retrace makes room for one more";
        for (int i = 0; i < waiting; ++i) VIWaitForRetrace();
    }
    TheRnd->Handle(Message("frames_buffered", DataNode(1)), true);
}

TEST_F(FramesTest, ThePictureLiesInTheMiddleOfTheTelevision) {
    const auto expect = [](int x, int y, int width, int height) {
        const GXRenderModeObj& mode = TheWiiRnd->RenderMode();
        EXPECT_EQ(mode.mViX, x);
        EXPECT_EQ(mode.mViY, y);
        EXPECT_EQ(mode.mViWidth, width);
        EXPECT_EQ(mode.mViHeight, height);
    };
    const Rnd::Aspect aspect = TheRnd->GetAspect();
    TheRnd->SetAspect(Rnd::kRegular);
    TheRnd->ConfigureRenderMode();
    expect(26, 12, 668, 456);
    TheRnd->SetOverscan(true);
    TheRnd->ConfigureRenderMode();
    expect(8, 0, 704, 480);
    TheRnd->SetOverscan(false);
    TheRnd->SetAspect(aspect);
    TheRnd->ConfigureRenderMode();
}

TEST_F(FramesTest, StringsTellWhereTheyEnd) {
    const auto end = [](const char* text) { return TheRnd->DrawString(text, {10, 20}, {1, 1, 1}, false); };
    const Vector2 line = end("AB"), two = end("AB\nA");
    EXPECT_EQ(end("AB\n"), line); // the last line feed begins no line
    EXPECT_EQ(two.x, line.x);
    EXPECT_EQ(two.y - line.y, line.y - 20);
}

TEST_F(FramesTest, TheirMemoryIsHandedOutInWholeLines) {
    GPUQueue queue;
    queue.Init(); // a megabyte
    queue.Begin();
    auto* const first = static_cast<char*>(queue.Acquire(1));
    EXPECT_EQ(queue.Acquire(0), first + 32);
    EXPECT_EQ(queue.Acquire(1048576 - 31), nullptr);
    EXPECT_EQ(queue.Acquire(1048576 - 32), first + 32);
    EXPECT_EQ(queue.Acquire(1), nullptr);
    queue.Begin();
    EXPECT_EQ(queue.Acquire(1), first);
}

TEST_F(FramesTest, AFailureTakesThePictureWhereItIsToBeSeen) {
    Draw([] {});
    for (const bool seen : {false, true}) {
        TheDebug.ShowModal(seen);
        TheDebug.Fail("the lamp is out");
        ExpectColor(At(Shown(), kMiddleX, kMiddleY), seen ? 51 : 0, 0, seen ? 102 : 0);
    }
    TheDebug.ShowModal(false);
}
