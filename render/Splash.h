#pragma once
// What is on the screen while the game starts. Whoever starts it says between two steps how far it has come.

void DrawSplash(float done);
