#pragma once
// A small moving picture in the middle of the window, which a thread of its own paints and shows while the
// main thread is busy. The graphics processor can be used meanwhile; the next retrace ends the thread.

#include "platform/GXTypes.h"

#include <array>

struct SplashPicture {
    static constexpr int kWidth = 400, kHeight = 160; // on a screen 720 high
    std::array<GXColor, kWidth * kHeight> mPixels;    // top row first; the first fills the rest of the window
};

// False where the host can't draw from two threads.
bool SplashThreadStart(void (*paint)(SplashPicture& picture, float seconds));
void SplashThreadEnd();
