#pragma once
// The world's start and end: registers the classes that venues are made of, and makes what spotlights share.
// The renderer's classes stand before.

void WorldInit();
void WorldTerminate();
