// OpenGL lets one thread at a time draw into a window. So the main thread's context waits on a hidden window,
// and the splash has a context of its own on the real one.
#include "platform/SplashThread.h"

#include "platform/OS.h"
#include "platform/Window.h"

#include <SDL2/SDL.h>
#include <epoxy/gl.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

namespace {

constexpr std::chrono::microseconds kFrame(16667);

struct Splash {
    SDL_Window *mWindow, *mHiddenWindow;
    SDL_GLContext mContext, mMainContext;
    int mWidth, mHeight; // of the window
    void (*mPaint)(SplashPicture&, float);
    SplashPicture mPicture;
    OSThread mThread;
    std::atomic<bool> mRunning;
} sSplash;

// Frames are read from a texture; both go with the context.
void BindPictureTexture() {
    GLuint texture, frameBuffer;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, SplashPicture::kWidth, SplashPicture::kHeight, 0, GL_RGBA,
                 GL_UNSIGNED_BYTE, nullptr);
    glGenFramebuffers(1, &frameBuffer);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, frameBuffer);
    glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
}

void Show(const SplashPicture& picture) {
    const GXColor ground = picture.mPixels[0];
    glClearColor(ground.r / 255.f, ground.g / 255.f, ground.b / 255.f, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, picture.kWidth, picture.kHeight, GL_RGBA, GL_UNSIGNED_BYTE,
                    picture.mPixels.data());
    const int width = picture.kWidth * sSplash.mHeight / 720,
              height = picture.kHeight * sSplash.mHeight / 720;
    const int left = (sSplash.mWidth - width) / 2, bottom = (sSplash.mHeight - height) / 2;
    glBlitFramebuffer(0, 0, picture.kWidth, picture.kHeight, left, bottom + height, left + width, bottom,
                      GL_COLOR_BUFFER_BIT, GL_LINEAR);
    SDL_GL_SwapWindow(sSplash.mWindow);
}

// By the wall clock: the game's may stand still until the first retrace.
void Animate() {
    BindPictureTexture();
    const auto start = std::chrono::steady_clock::now();
    while (sSplash.mRunning) {
        const auto now = std::chrono::steady_clock::now();
        sSplash.mPaint(sSplash.mPicture, std::chrono::duration<float>(now - start).count());
        Show(sSplash.mPicture);
        std::this_thread::sleep_until(now + kFrame);
    }
}

void* Run(void*) {
    if (SDL_GL_MakeCurrent(sSplash.mWindow, sSplash.mContext) == 0) {
        Animate();
        SDL_GL_MakeCurrent(sSplash.mWindow, nullptr);
    }
    SDL_TLSCleanup(); // SDL only does that for threads of its own making
    return nullptr;
}

bool LendWindow() {
    sSplash.mWindow = SDL_GL_GetCurrentWindow();
    sSplash.mMainContext = SDL_GL_GetCurrentContext();
    WindowGetSize(sSplash.mWidth, sSplash.mHeight);
    sSplash.mHiddenWindow = SDL_CreateWindow("", 0, 0, 1, 1, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
    sSplash.mContext = SDL_GL_CreateContext(sSplash.mWindow);
    return sSplash.mHiddenWindow && sSplash.mContext &&
           SDL_GL_MakeCurrent(sSplash.mHiddenWindow, sSplash.mMainContext) == 0;
}

void TakeWindowBack() {
    SDL_GL_MakeCurrent(sSplash.mWindow, sSplash.mMainContext);
    if (sSplash.mContext) SDL_GL_DeleteContext(sSplash.mContext);
    if (sSplash.mHiddenWindow) SDL_DestroyWindow(sSplash.mHiddenWindow);
}

} // namespace

bool SplashThreadStart(void (*paint)(SplashPicture&, float)) {
    SplashThreadEnd();
    WindowOpen();
    sSplash.mPaint = paint;
    sSplash.mRunning = true;
    OSCreateThread(sSplash.mThread, Run, nullptr);
    if (!LendWindow() || !OSResumeThread(sSplash.mThread)) {
        sSplash.mRunning = false;
        TakeWindowBack();
        return false;
    }
    std::atexit(SplashThreadEnd); // a start that fails must not pull the driver from under the thread
    return true;
}

void SplashThreadEnd() {
    if (!sSplash.mRunning.exchange(false)) return;
    OSJoinThread(sSplash.mThread);
    TakeWindowBack();
}
