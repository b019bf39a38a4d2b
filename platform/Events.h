#pragma once

// The one place that takes events from the host: window, keys and controllers. Whoever cares adds a listener;
// the retrace and the input poll pump, on the main thread.

union SDL_Event;

void EventsAddListener(void (*listener)(const SDL_Event&));

// Hands every waiting event to the listeners in the order they were added.
void EventsPump();

// Somebody closed the window, the terminal interrupted the program, or FALWEN_FRAMES have passed.
bool EventsQuitRequested();
void EventsRequestQuit();

// Whether the host may darken the screen when no key is touched for a while.
void EventsAllowScreenSaver(bool allow);
