#pragma once

// The window with its OpenGL context. FALWEN_VIDEO=offscreen makes it without a display.

void WindowOpen(); // the first call counts; the graphics processor makes it
void WindowClose();
bool WindowIsOffscreen();
void WindowSetFullScreen(bool fullScreen);
bool WindowIsFullScreen();

// The drawable size, in pixels.
void WindowGetSize(int& width, int& height);

// Whether showing a frame waits for a display that runs at the console's sixty frames a second.
bool WindowPacesFrames();
void WindowSwap();
