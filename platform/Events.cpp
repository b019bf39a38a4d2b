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
        for (auto* listener : Listeners()) listener(event);
    }
    if (lastFrame > 0 && ClockFrame() >= lastFrame) EventsRequestQuit();
}

bool EventsQuitRequested() { return sQuitRequested; }
void EventsRequestQuit() { sQuitRequested = true; }

void EventsAllowScreenSaver(bool allow) {
    if (!SDL_WasInit(SDL_INIT_VIDEO)) return;
    allow ? SDL_EnableScreenSaver() : SDL_DisableScreenSaver();
}
