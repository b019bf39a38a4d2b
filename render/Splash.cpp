#include "render/Splash.h"

#include "core/Timer.h"
#include "render/Rnd.h"

namespace {

constexpr float kBetweenFrames = 50; // milliseconds: starting is not to wait for the display
constexpr Yrn::Color kNight(0.043f, 0.055f, 0.137f), kDusk(0.106f, 0.129f, 0.282f), kLamp(1, 0.702f, 0.278f);

} // namespace

void DrawSplash(float done) {
    static Timer sLastFrame;
    if (sLastFrame.Running() && sLastFrame.SplitMs() < kBetweenFrames) return;
    sLastFrame.Restart();
    TheRnd->BeginDrawing();
    const float width = float(TheRnd->Width()), height = float(TheRnd->Height());
    TheRnd->DrawRect({0, 0, width, height}, kNight, nullptr, nullptr, &kDusk);
    const Yrn::Rect bar(width * 0.3f, height * 0.5f, width * 0.4f, 4);
    TheRnd->DrawRect(bar, kDusk, nullptr, nullptr, nullptr);
    TheRnd->DrawRect({bar.x, bar.y, bar.w * done, bar.h}, kLamp, nullptr, nullptr, nullptr);
    TheRnd->EndDrawing();
}
