#pragma once
// Song time, part two: ticks and beats. A song's beats follow its chart's own beat track, so a beat may be
// longer or shorter than a quarter note. `TheBeatMap` is the current song's; with no song a beat is 480
// ticks.

#include <vector>

class BeatMap {
public:
    bool AddBeat(int tick, int downbeat); // false when it is not after the last beat

    bool Empty() const { return mBeats.empty(); } // then a beat is 480 ticks
    float Beat(int tick) const;
    float BeatToTick(float beat) const;
    bool IsDownbeat(int beatIndex) const;

private:
    struct BeatInfo {
        int mTick;
        int mDownbeat; // not 0 for the first beat of a measure
    };

    int LastInterval() const { return static_cast<int>(mBeats.size()) - 2; }
    int IntervalLength(int beat) const;

    std::vector<BeatInfo> mBeats;
};

// The current song's map; never owned here.
extern BeatMap* TheBeatMap;
void SetTheBeatMap(BeatMap* map);
void ResetTheBeatMap();
