#pragma once
// Steadies the song's clock for everything that is shown. The sound's position comes in jumps; the eye wants
// even steps. The clock goes on at the pace of the last frames, is drawn towards the true time, and never
// runs back.

#include <array>

class SongClock {
public:
    // Milliseconds in, milliseconds out, once a frame.
    float DeJitter(float ms);
    void Reset() { mCount = 0; } // after a jump

private:
    static constexpr int kHistory = 32;

    std::array<float, kHistory> mInputs{}; // a ring
    int mCount = 0;                        // of all inputs since the reset
    float mOutput = 0;
};
