#include "platform/Window.h"

#include "platform/Events.h"
#include "platform/OS.h"
#include "platform/SC.h"
#include "platform/Settings.h"

#include <SDL2/SDL.h>
#include <epoxy/gl.h>

#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <utility>

namespace {

SDL_Window* sWindow;
bool sOffscreen, sPacesFrames, sLostFocus;

[[noreturn]] void Fail(const char* what) {
    OSReport("%s: %s\n", what, SDL_GetError());
    std::_Exit(EXIT_FAILURE);
}

// Where it finds no display, the library goes on by itself without one, and nobody would see the game.
bool StartVideo() {
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) return false;
    if (sOffscreen || std::strcmp(SDL_GetCurrentVideoDriver(), "offscreen") != 0) return true;
    SDL_SetError("none answers");
    return false;
}

// A display with another rate would make the game's frames longer or shorter.
bool DisplayRunsAtConsoleRate() {
    SDL_DisplayMode mode;
    return SDL_GetCurrentDisplayMode(SDL_GetWindowDisplayIndex(sWindow), &mode) == 0 &&
           mode.refresh_rate >= 59 && mode.refresh_rate <= 60;
}

// The window may have come to another display.
void ChoosePacing() { sPacesFrames = SDL_GL_SetSwapInterval(1) == 0 && DisplayRunsAtConsoleRate(); }

void OnWindowEvent(const SDL_Event& event) {
    if (event.type == SDL_WINDOWEVENT) {
        if (event.window.event == SDL_WINDOWEVENT_DISPLAY_CHANGED) ChoosePacing();
        if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) sLostFocus = true;
    }
    if (event.type != SDL_KEYDOWN || event.key.repeat) return;
    const SDL_Keysym& key = event.key.keysym;
    if (key.sym == SDLK_F11 || (key.sym == SDLK_RETURN && key.mod & KMOD_ALT))
        WindowSetFullScreen(!WindowIsFullScreen());
}

// The software driver takes large blocks of memory and frees them again in every frame. When the C library
// keeps them, a frame costs a quarter less.
void KeepFreedMemory() {
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 256 << 20);
}

} // namespace

void WindowOpen() {
    if (sWindow) return;
    KeepFreedMemory();
    sOffscreen = !std::strcmp(SettingText(Setting::Video), "offscreen");
    if (sOffscreen) SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    if (!StartVideo()) Fail("Falwen needs a display, or FALWEN_VIDEO=offscreen");

    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    const int width = SCGetAspectRatio() == SCAspectRatio::Ratio16x9 ? 1280 : 960;
    const Uint32 flags = SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI;
    sWindow = SDL_CreateWindow("Falwen", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width, 720, flags);
    if (!sWindow || !SDL_GL_CreateContext(sWindow)) Fail("This host gives no OpenGL 3.3");
    EventsAddListener(OnWindowEvent);
    if (sOffscreen) return;
    ChoosePacing();
    SDL_StopTextInput(); // an input method would hold keys back
    SDL_ShowCursor(SDL_DISABLE);
}

bool WindowIsOffscreen() { return sOffscreen; }

// OpenGL has no question for it, so this goes by the renderer's name.
bool WindowDrawsInSoftware() {
    const std::string_view name = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
    constexpr std::string_view kSigns[] = {"llvmpipe", "softpipe", "Software"};
    return std::ranges::any_of(kSigns, [&](std::string_view sign) { return name.find(sign) != name.npos; });
}

void WindowSetFullScreen(bool fullScreen) {
    SDL_SetWindowFullscreen(sWindow, fullScreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
}

bool WindowIsFullScreen() { return SDL_GetWindowFlags(sWindow) & SDL_WINDOW_FULLSCREEN; }
void WindowGetSize(int& width, int& height) { SDL_GL_GetDrawableSize(sWindow, &width, &height); }
bool WindowTakeLostFocus() { return std::exchange(sLostFocus, false); }
bool WindowPacesFrames() { return sPacesFrames; }
void WindowSwap() { SDL_GL_SwapWindow(sWindow); }
