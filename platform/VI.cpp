#include "platform/VI.h"

#include "platform/Clock.h"
#include "platform/Events.h"
#include "platform/GXState.h"
#include "platform/OS.h"
#include "platform/SC.h"
#include "platform/Settings.h"
#include "platform/SplashThread.h"
#include "platform/Window.h"

#include <SDL2/SDL.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

const GXRenderModeObj GXNtsc480Prog = {VI_NTSC, true, 640, 480, 480, 40, 0, 640, 480};
const GXRenderModeObj GXNtsc480IntDf = {VI_NTSC, false, 640, 480, 480, 40, 0, 640, 480};
const GXRenderModeObj GXPal528IntDf = {VI_PAL, false, 640, 528, 528, 40, 23, 640, 528};
const GXRenderModeObj GXEurgb60Hz480Prog = {VI_EURGB60, true, 640, 480, 480, 40, 0, 640, 480};
const GXRenderModeObj GXEurgb60Hz480IntDf = {VI_EURGB60, false, 640, 480, 480, 40, 0, 640, 480};

namespace {

struct Output {
    const void* mFrameBuffer = nullptr;
    GXRenderModeObj mMode = GXNtsc480Prog;
    bool mBlack = true;
    int mGamma = 10;
};

Output sAsked, sFlushed, sShown;
void (*sPreRetrace)();

// Width to height of the picture as a television would show it. A dot of the signal is not square.
float Proportions(const GXRenderModeObj& mode) {
    const float dot = mode.mFormat == VI_PAL ? 59.f / 54 : 10.f / 11;
    const float stretch = SCGetAspectRatio() == SCAspectRatio::Ratio16x9 ? 4.f / 3 : 1;
    return mode.mViWidth * dot * stretch / std::max<int>(mode.mViHeight, 1);
}

// As large as its proportions allow. Multiples of four halve twice without a rest, as effects do.
gx::Rect PlaceOfPicture(int width, int height) {
    const float proportions = Proportions(sShown.mMode);
    const int shownWidth = std::min(width, int(height * proportions) + 3) & ~3;
    const int shownHeight = std::min(height, int(width / proportions) + 3) & ~3;
    return {(width - shownWidth) / 2, (height - shownHeight) / 2, shownWidth, shownHeight};
}

const gx::ExternalFrameBuffer* ShownFrameBuffer() { return gx::FindExternalFrameBuffer(sShown.mFrameBuffer); }

// Fills the bound frame buffer with the picture and black around it.
void Present(int width, int height, bool topRowLast) {
    const gx::ExternalFrameBuffer* const shown = sShown.mBlack ? nullptr : ShownFrameBuffer();
    const gx::Rect place = PlaceOfPicture(width, height);
    if (!shown || place.mWidth < width || place.mHeight < height) {
        glScissor(0, 0, width, height);
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        glClearColor(0, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        gx::ForgetSentState();
    }
    if (!shown) return;
    const gx::Picture& picture = shown->mPicture;
    gx::DrawPicture(
        picture, {0, 0, picture.mWidth, picture.mHeight}, place,
        {.mOpaque = true, .mUpsideDown = topRowLast, .mGamma = sShown.mGamma * shown->mGamma / 10});
}

// The software renderer has its hands full with the console's dots.
bool DrawsAsFineAsWindow() {
    const std::string_view detail = SettingText(Setting::Detail);
    return detail == "window" || (detail != "console" && !WindowIsOffscreen() && !WindowDrawsInSoftware());
}

// A pixel for each of the window's. Where those are very many, their edges need less smoothing.
void FitResolution(int width, int height) {
    static const bool sFine = DrawsAsFineAsWindow();
    if (!sFine) return;
    const gx::Rect place = PlaceOfPicture(width, height);
    gx::SetResolution({float(place.mWidth) / sShown.mMode.mFrameBufferWidth,
                       float(place.mHeight) / sShown.mMode.mEfbHeight, place.mHeight <= 1440 ? 4 : 2});
}

// The display paces the frames when it can; the clock does otherwise, and when a hidden window waits for
// nothing.
void WaitForFrame() {
    static int64_t sNext = 0;
    const int64_t now = OSGetTime(), frame = kOSTicksPerFrame;
    const int64_t wake = WindowPacesFrames() ? sNext - frame / 5 : sNext;
    if (now < wake) OSSleepTicks(wake - now);
    sNext = std::max(sNext + frame, OSGetTime() + frame / 2);
}

void ShowFrame() {
    SplashThreadEnd();
    if (!ClockIsStepped()) WaitForFrame();
    int width, height;
    WindowGetSize(width, height);
    FitResolution(width, height);
    if (WindowIsOffscreen()) return;
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    Present(width, height, true);
    WindowSwap();
    // A driver that is let run ahead of the display shows every press that many frames later.
    if (WindowPacesFrames()) GXDrawDone();
}

// "120:a.bmp,300:b.bmp": each of these frames goes into its file.
void WriteAskedPictures() {
    static const char* const sAskedPictures = SettingText(Setting::Picture);
    if (!*sAskedPictures) return;
    std::istringstream list(sAskedPictures);
    for (std::string entry; std::getline(list, entry, ',');) {
        char* path;
        const long frame = std::strtol(entry.c_str(), &path, 10);
        if (*path != ':' || frame != ClockFrame()) continue;
        if (!VIWritePicture(path + 1)) OSReport("Cannot write the picture %s\n", path + 1);
    }
}

} // namespace

void VIInit() { sAsked = sFlushed = sShown = Output(); }

// The host's display takes what any television would; the richest is a progressive NTSC set.
VITvFormat VIGetTvFormat() { return VI_NTSC; }
bool VIGetProgressive() { return true; }

void VIConfigure(const GXRenderModeObj& mode) { sAsked.mMode = mode; }
void VISetNextFrameBuffer(const void* frameBuffer) { sAsked.mFrameBuffer = frameBuffer; }
void VISetBlack(bool black) { sAsked.mBlack = black; }
void VISetGamma(int tenths) { sAsked.mGamma = std::clamp(tenths, 1, 30); }
void VIFlush() { sFlushed = sAsked; }

void VIWaitForRetrace() {
    if (sPreRetrace) sPreRetrace();
    sShown = sFlushed;
    ShowFrame();
    ClockNextFrame();
    WriteAskedPictures();
    EventsPump();
}

void VISetPreRetraceCallback(void (*callback)()) { sPreRetrace = callback; }

VIPicture VIReadPicture() {
    const int height = std::max(480, ShownFrameBuffer() ? ShownFrameBuffer()->mPicture.mHeight & ~3 : 0);
    const int width = PlaceOfPicture(4 * height, height).mWidth;
    GLuint frameBuffer, color;
    glGenFramebuffers(1, &frameBuffer);
    glGenRenderbuffers(1, &color);
    glBindFramebuffer(GL_FRAMEBUFFER, frameBuffer);
    glBindRenderbuffer(GL_RENDERBUFFER, color);
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, width, height);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, color);
    Present(width, height, false);
    std::vector<uint8_t> pixels(size_t(width) * height * 3);
    glReadPixels(0, 0, width, height, GL_RGB, GL_UNSIGNED_BYTE, pixels.data());
    glDeleteFramebuffers(1, &frameBuffer);
    glDeleteRenderbuffers(1, &color);
    return {width, height, std::move(pixels)};
}

bool VIWritePicture(const char* path) {
    VIPicture picture = VIReadPicture();
    SDL_Surface* surface =
        SDL_CreateRGBSurfaceWithFormatFrom(picture.mPixels.data(), picture.mWidth, picture.mHeight, 24,
                                           picture.mWidth * 3, SDL_PIXELFORMAT_RGB24);
    const bool written = surface && SDL_SaveBMP(surface, path) == 0;
    SDL_FreeSurface(surface);
    return written;
}
