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
void EventsForgetQuit(); // the players stay after all

// The host may darken the screen once nobody has played for five minutes, unless that is forbidden. Keys and
// controllers count as playing by themselves; whoever knows of other players resets the count.
void EventsAllowScreenSaver(bool allow);
void EventsResetDimmingCount();
