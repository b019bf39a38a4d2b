#pragma once
// What is on the screen while the game starts: gems that hop, whatever holds the main thread up, over a line
// that shows how far the start has come. The first frame that the renderer shows ends it.

// Called between the steps of the start, once the renderer is there.
void AdvanceSplash(float done);
