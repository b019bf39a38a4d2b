// Pictures that are painted shape by shape.
#include "tools/disc/Canvas.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {

// In texels, which count by their alpha.
float Covered(const Canvas& canvas) {
    float sum = 0;
    for (const GXColor& texel : canvas.Texels()) sum += texel.a / 255.0f;
    return sum;
}

TEST(Canvas, ShapesCoverTheirArea) {
    constexpr float kPi = std::numbers::pi_v<float>;
    const Canvas::Contour square = {{10, 10}, {50, 10}, {50, 50}, {10, 50}};
    const Canvas::Contour hole = {{20, 20}, {20, 40}, {40, 40}, {40, 20}};
    const struct {
        Canvas::Shape mShape;
        Canvas::Ink mInk;
        float mArea;
    } kCases[] = {
        {Canvas::Rect({10.3f, 10}, {30, 20}, 0), {}, 600},
        {Canvas::Rect({-20, -20}, {40, 40}, 0), {}, 400},
        {Canvas::Oval({32, 32}, {25, 10}), {}, kPi * 250},
        {Canvas::Oval({32, 32}, {20, 20}), {.mOutline = 4}, kPi * 160},
        {Canvas::Stroke({{10, 30}, {50, 30}}, 10), {}, 400 + kPi * 25},
        {Canvas::Area({square, hole}), {}, 1200},
    };
    for (const auto& [shape, ink, area] : kCases) {
        Canvas canvas(64, 64);
        canvas.Paint(shape, ink);
        EXPECT_NEAR(Covered(canvas), area, area / 100);
    }
}

TEST(Canvas, WhatIsTwiceAsFarIsHalfAsLarge) {
    Canvas canvas(64, 64);
    canvas.mFrame = {{1, 0, 0}, {0, 1, 0}, {0, 0, 2}};
    canvas.Paint(Canvas::Rect({20, 20}, {80, 40}, 0), {});
    EXPECT_NEAR(Covered(canvas), 800, 8);
}

TEST(Canvas, PaintCoversAndLightAdds) {
    for (const bool light : {false, true}) {
        Canvas canvas(4, 4);
        const Canvas::Shape all = Canvas::Rect({-2, -2}, {8, 8}, 0);
        canvas.Paint(all, {.mTop = {1, 0, 0}, .mBottom = {1, 0, 0}});
        canvas.Paint(all, {.mTop = {0, 1, 0}, .mBottom = {0, 1, 0}, .mLight = light});
        const GXColor texel = canvas.Texels()[5];
        EXPECT_EQ(texel.r, light ? 255 : 0);
        EXPECT_EQ(texel.g, 255);
    }
}

} // namespace
