#pragma once
// For tests that draw a frame and then look at the picture.
#include "tests/render/console/Stage.h"

#include "core/BufStream.h"
#include "tests/TempFolder.h"

#include <gtest/gtest.h>

#include <functional>

constexpr int kMiddleX = 304, kMiddleY = 228; // of the screen

class StageTest : public testing::Test, protected Stage {
protected:
    static void SetUpTestSuite() { Start(); }
    static void TearDownTestSuite() { End(); }

    // One frame with this in its world, as the display shows it.
    RndBitmap Draw(const std::function<void()>& world) {
        TheRnd->BeginDrawing();
        world();
        TheRnd->EndDrawing();
        VIWaitForRetrace();
        return Shown();
    }
    static RndBitmap Shown() {
        const TempFolder folder;
        EXPECT_TRUE(VIWritePicture((folder.Path() / "frame.bmp").c_str()));
        std::string bytes = folder.Read("frame.bmp");
        BufStream stream(bytes.data(), int(bytes.size()), kLittleEndian);
        RndBitmap picture;
        EXPECT_TRUE(picture.LoadBmp(stream));
        return picture;
    }

    // By the screen's own pixels.
    static GXColor At(const RndBitmap& picture, int x, int y) {
        return picture.Pixel(x * picture.Width() / TheRnd->Width(), y * picture.Height() / TheRnd->Height());
    }
    static void ExpectColor(GXColor got, int r, int g, int b, int tolerance = 3) {
        EXPECT_NEAR(got.r, r, tolerance);
        EXPECT_NEAR(got.g, g, tolerance);
        EXPECT_NEAR(got.b, b, tolerance);
    }
};
