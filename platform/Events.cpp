#include "platform/Events.h"

#include "platform/Clock.h"
#include "platform/OS.h"
#include "platform/Settings.h"

#include <SDL2/SDL.h>

#include <vector>

namespace {

std::vector<void (*)(const SDL_Event&)>& Listeners() {
    static std::vector<void (*)(const SDL_Event&)> listeners;
    return listeners;
}

bool sQuitRequested = false;
bool sScreenSaverAllowed = true;
int sLastPlayedFrame = 0;

bool IsPlaying(const SDL_Event& event) {
    return event.type == SDL_KEYDOWN || event.type == SDL_JOYBUTTONDOWN || event.type == SDL_JOYHATMOTION ||
           event.type == SDL_CONTROLLERBUTTONDOWN;
}

// The host knows nothing of controllers and microphones, so the count is kept here.
void PollScreenSaver() {
    constexpr int kFramesToDimming = 5 * 60 * 60;
    if (!SDL_WasInit(SDL_INIT_VIDEO)) return;
    const bool dim = sScreenSaverAllowed && ClockFrame() - sLastPlayedFrame >= kFramesToDimming;
    if (dim == bool(SDL_IsScreenSaverEnabled())) return;
    dim ? SDL_EnableScreenSaver() : SDL_DisableScreenSaver();
}

void StartEvents() {
    if (SDL_InitSubSystem(SDL_INIT_EVENTS) != 0) OSReport("No input from this host: %s\n", SDL_GetError());
}

} // namespace

void EventsAddListener(void (*listener)(const SDL_Event&)) { Listeners().push_back(listener); }

void EventsPump() {
    if (!SDL_WasInit(SDL_INIT_EVENTS)) StartEvents();
    static const int lastFrame = SettingNumber(Setting::Frames);
    SDL_Event event;
    while (SDL_PollEvent(&event)) {
        if (event.type == SDL_QUIT) EventsRequestQuit();
        if (IsPlaying(event)) EventsResetDimmingCount();
        for (auto* listener : Listeners()) listener(event);
    }
    PollScreenSaver();
    if (lastFrame > 0 && ClockFrame() >= lastFrame) EventsRequestQuit();
}

bool EventsQuitRequested() { return sQuitRequested; }
void EventsRequestQuit() { sQuitRequested = true; }
void EventsForgetQuit() { sQuitRequested = false; }

void EventsAllowScreenSaver(bool allow) { sScreenSaverAllowed = allow; }
void EventsResetDimmingCount() { sLastPlayedFrame = ClockFrame(); }
