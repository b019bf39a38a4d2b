#pragma once

// Lets one channel of a song slip out of step: to play exactly the stretch that belongs to a hit gem, or to
// bend its pitch with the whammy bar. Channels without one always follow the song.

#include "synth/Stream.h"

class SlipTrack {
public:
    SlipTrack(Stream* stream, int channel);

    // Plays the song from `start` now, and stops when the song's own time reaches `end` (both in ms).
    void PlayChunk(float start, float end);
    void Poll();
    void ForceOn();

    void SetSpeed(float speed) { mStream->SetSlipSpeed(mChannel, speed); }
    void SetOffset(float ms) { mStream->SetSlipOffset(mChannel, ms); }
    float GetCurrentOffset() const { return mStream->GetSlipOffset(mChannel); }
    float MaxSlip() const { return mMaxSlip; } // ms either way

private:
    Stream* mStream;
    int mChannel;
    float mMaxSlip;
    float mChunkEnd; // in stream time
};
