#pragma once

// Takes the mix of platform/AX.h to somebody's ears. In real time the sound device asks for it; in stepped
// time each retrace takes exactly its own 800 samples. FALWEN_SOUND names a wave file that gets the sound
// instead of the speakers. Without a device the mix runs on unheard, so that songs go on.

void AudioInit();
void AudioTerminate(); // completes the wave file
