#include "render/Splash.h"

#include "platform/SplashThread.h"
#include "platform/Window.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

constexpr GXColor kNight = {0x0B, 0x0E, 0x23, 255}, kDusk = {0x1B, 0x21, 0x48, 255},
                  kLamp = {0xFF, 0xB3, 0x47, 255};
constexpr GXColor kGems[] = {{0x3D, 0xDC, 0x6B, 255},
                             {0xFF, 0x4D, 0x5E, 255},
                             {0xFF, 0xD8, 0x3D, 255},
                             {0x4D, 0xA3, 0xFF, 255},
                             {0xFF, 0x91, 0x40, 255}};
constexpr float kLanesLeft = 50, kLaneWidth = 60, kLineWidth = kLaneWidth * std::size(kGems), kLineY = 120;
constexpr float kHopHeight = 44, kHopsPerSecond = 1.25f;

std::atomic<float> sDone;

// A level stroke with round ends and smooth edges, which lies within the picture.
void PaintStroke(SplashPicture& picture, float left, float right, float y, float radius, GXColor color) {
    for (int row = int(y - radius); row <= int(y + radius); ++row) {
        for (int column = int(left - radius); column <= int(right + radius); ++column) {
            const float x = float(column) + 0.5f;
            const float distance = std::hypot(x - std::clamp(x, left, right), float(row) + 0.5f - y);
            const float cover = std::clamp(radius + 0.5f - distance, 0.f, 1.f);
            GXColor& pixel = picture.mPixels[row * picture.kWidth + column];
            for (const auto channel : {&GXColor::r, &GXColor::g, &GXColor::b})
                pixel.*channel = uint8_t(std::lerp(float(pixel.*channel), float(color.*channel), cover));
        }
    }
}

void Paint(SplashPicture& picture, float seconds) {
    picture.mPixels.fill(kNight);
    PaintStroke(picture, kLanesLeft, kLanesLeft + kLineWidth, kLineY, 2, kDusk);
    PaintStroke(picture, kLanesLeft, kLanesLeft + kLineWidth * sDone, kLineY, 2, kLamp);
    float lane = 0;
    for (const GXColor color : kGems) {
        const float phase = 2 * std::numbers::pi_v<float> * (seconds * kHopsPerSecond - lane / 10);
        const float x = kLanesLeft + kLaneWidth * (lane++ + 0.5f);
        const float y = kLineY - 24 - kHopHeight * std::max(std::sin(phase), 0.f);
        PaintStroke(picture, x - 12, x + 12, y, 11, color);
    }
}

} // namespace

void AdvanceSplash(float done) {
    static bool sStarted = false;
    sDone = std::clamp(done, 0.f, 1.f);
    if (!std::exchange(sStarted, true) && !WindowIsOffscreen()) SplashThreadStart(Paint);
}
