#pragma once

// Drives the time base from the picture. In real time a frame lasts as long as the display takes; in stepped
// time (FALWEN_CLOCK=step) it lasts exactly 1/60 second of game time and nothing waits, so that a run of the
// program gives the same result every time. The video interface calls ClockNextFrame once a retrace.

bool ClockIsStepped();

// Chooses the clock in place of the setting: for tests and benchmarks, before anything reads the time.
void ClockSetStepped(bool stepped);

// One retrace: moves stepped time on by a frame, then runs the frame callbacks.
void ClockNextFrame();

// The number of retraces so far.
int ClockFrame();

// Runs at every retrace, on the thread that waited for it. The mixer renders a stepped frame's samples this
// way.
void ClockAddFrameCallback(void (*callback)());
