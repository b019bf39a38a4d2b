// Frames on their way to the display, the video mode, and text on the screen.
#include "tests/render/console/StageTest.h"

#include "core/Debug.h"
#include "core/Msg.h"
#include "platform/Clock.h"
#include "platform/OSPicture.h"
#include "platform/SplashThread.h"
#include "render/Overlay.h"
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
        TheRnd->Send(Message("frames_buffered", DataNode(1)));
        DrawEmptyFrame();
        TheRnd->Send(Message("frames_buffered", DataNode(asked)));
        for (int i = 1; i < waiting; ++i) DrawEmptyFrame();
        const int frame = ClockFrame();
        DrawEmptyFrame();
        EXPECT_EQ(ClockFrame(), frame + 1) << "one retrace makes room for one more";
        for (int i = 0; i < waiting; ++i) VIWaitForRetrace();
    }
    TheRnd->Send(Message("frames_buffered", DataNode(1)));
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

// At either end of the screen, over a shade as high as their text.
TEST_F(FramesTest, PanesTellHowFastTheyComeAndWhatIsInThem) {
    const auto draw = [&] {
        return Draw([] { TheRnd->DrawRect({0, 0, 608, 456}, {1, 1, 1}, nullptr, nullptr, nullptr); });
    };
    const auto shaded = [](const RndBitmap& picture, int y) { return At(picture, 590 - 16, y).r < 200; };
    RndOverlay *const rate = RndOverlay::Find("rate", false), *const stats = RndOverlay::Find("stats", false);
    TheRnd->Send(Message("show_overlay", Symbol("rate"), 1));
    EXPECT_EQ(TheRnd->Send(Message("overlay_showing", Symbol("rate"))).Int(), 1);
    RndBitmap picture;
    for (int i = 0; i < 90; ++i) picture = draw();
    EXPECT_TRUE(std::string(rate->CurrentLine()).starts_with("60.0 fps, ")) << rate->CurrentLine();
    EXPECT_TRUE(shaded(picture, 30));
    EXPECT_FALSE(shaded(picture, 50));
    TheRnd->Send(Message("toggle_overlay_position"));
    picture = draw();
    EXPECT_FALSE(shaded(picture, 30));
    EXPECT_TRUE(shaded(picture, 228 + 6));
    TheRnd->Send(Message("toggle_overlay_position"));
    rate->SetShowing(false);

    stats->SetLines(10);
    stats->SetShowing(true);
    picture = draw();
    EXPECT_TRUE(shaded(picture, 24 + 8 * 16));
    EXPECT_FALSE(shaded(picture, 24 + 11 * 16));
    stats->SetShowing(false);
}

TEST_F(FramesTest, TheyBeginInTheColourThatWasChosen) {
    const auto clear = [](float r, float g, float b) { TheRnd->Send(Message("clear_color", r, g, b)); };
    clear(0.2f, 0.4f, 0.6f);
    Draw([] {});
    ExpectColor(At(Draw([] {}), kMiddleX, kMiddleY), 51, 102, 153);
    clear(0, 0, 0);
    Draw([] {});
}

// By the player's choice, and by what the television needs on top.
TEST_F(FramesTest, GammaBrightensThem) {
    const struct {
        int gamma;
        float external;
        int shown; // of 128
    } kCases[] = {{1, 1, 170}, {2, 1, 186}, {2, 0.5f, 136}, {0, 2, 181}, {0, 1, 128}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.gamma << " " << c.external);
        TheRnd->Send(Message("set_gamma", c.gamma));
        TheRnd->Send(Message("set_external_gamma", c.external));
        EXPECT_EQ(TheRnd->Send(Message("get_gamma")).Int(), c.gamma);
        Draw([] {}); // the television takes it over with a picture
        const RndBitmap picture = Draw([] {
            TheRnd->DrawRect({0, 0, 608, 456}, {0.5f, 0.5f, 0.5f}, nullptr, nullptr, nullptr);
        });
        ExpectColor(At(picture, kMiddleX, kMiddleY), c.shown, c.shown, c.shown);
    }
}

// ---- The console's own messages, on a wide screen

TEST_F(FramesTest, IconsLieAboveThePicture) {
    OSPicture icon(56, 56);
    icon.Fill({0, 0, 56, 56}, 0, 255);
    icon.Finish();
    struct Case {
        void (WiiRnd::*draw)(short, const OSPicture&);
        int x;
    };
    for (const Case& c : {Case{&WiiRnd::HomeMenuBannedDraw, 92}, {&WiiRnd::SDIconDraw, 608 - 92}}) {
        const RndBitmap picture = Draw([&] {
            TheRnd->DrawRect({0, 0, 608, 456}, {1, 0, 0}, nullptr, nullptr, nullptr);
            (TheWiiRnd->*c.draw)(128, icon);
        });
        ExpectColor(At(picture, c.x, 92), 255, 128, 128);
        ExpectColor(At(picture, c.x - 35, 92), 255, 0, 0);
        ExpectColor(At(picture, c.x + 35, 92), 255, 0, 0);
    }
}

TEST_F(FramesTest, ADiscErrorStandsAloneInTheMiddle) {
    OSPicture message(64, 64);
    message.Fill({0, 0, 64, 64}, 0, 255);
    message.Finish();
    Draw([] { TheRnd->DrawRect({0, 0, 608, 456}, {1, 0, 0}, nullptr, nullptr, nullptr); });
    TheWiiRnd->DiscErrorStart();
    TheWiiRnd->DiscErrorDraw(message);
    VIWaitForRetrace();
    const RndBitmap picture = Shown();
    ExpectColor(At(picture, kMiddleX, kMiddleY), 255, 255, 255);
    ExpectColor(At(picture, 152 + 30, 120), 255, 255, 255);
    ExpectColor(At(picture, 152 + 20, kMiddleY), 0, 0, 0);
    ExpectColor(At(picture, kMiddleX, 350), 0, 0, 0);
    TheWiiRnd->DiscErrorEnd();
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
