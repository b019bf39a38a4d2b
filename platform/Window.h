#pragma once

// The window with its OpenGL context. F11 or Alt+Enter fills the screen with it. FALWEN_VIDEO=offscreen does
// without a display.

void WindowOpen(); // the first call counts; the graphics processor makes it
bool WindowIsOffscreen();
bool WindowDrawsInSoftware(); // OpenGL has no graphics card behind it
void WindowSetFullScreen(bool fullScreen);
bool WindowIsFullScreen();
bool WindowTakeLostFocus(); // whether the keys went to another window since the last call

// The drawable size, in pixels.
void WindowGetSize(int& width, int& height);

// Whether showing a frame waits for a display that runs at the console's sixty frames a second.
bool WindowPacesFrames();
void WindowSwap();
