#pragma once
// The gems of one instrument track at one difficulty, in the order of time. The parser fills a list while the
// chart loads; judging, the players and the note highway then read it by index and search it by time.

#include "beatmatch/GameGem.h"

#include <vector>

class GameGemList {
public:
    // Single notes closer than `hammerOnThreshold` ticks to the gem before them need no strum.
    GameGemList(int track, int hammerOnThreshold) : mTrack(track), mHammerOnThreshold(hammerOnThreshold) {}

    // Filling. False when the gem is earlier than the last one, or so close behind it that only one can be
    // meant.
    bool AddMultiGem(const MultiGemInfo& info);
    void Finalize();

    // Reading
    int NumGems() const { return static_cast<int>(mGems.size()); }
    const GameGem& GetGem(int index) const { return mGems[index]; }
    GameGem& GetGem(int index) { return mGems[index]; }
    float TimeAt(int index) const { return mGems[index].mMs; }
    float TimeAtNext(int index) const; // four seconds on for the last gem

    // Searching
    int ClosestMarkerIdx(float ms) const;              // the earlier of two as close; 0 in an empty list
    int ClosestMarkerIdxAtOrAfter(float ms) const;     // -1 when there is none; 0 in an empty list
    int ClosestMarkerIdxAtOrAfterTick(int tick) const; // the same

    // Changing a loaded song
    void RecalculateGemTimes(const TempoMap& tempoMap);
    // Writes the gems of the source from startTick up to endTick over this list, `count` times in a row from
    // destTick on and up to limitTick. What is left of the list moves out of the way, far behind.
    void CopyGems(int startTick, int endTick, int destTick, int count, int limitTick,
                  const GameGemList* source);

private:
    bool WillBeNoStrum(const MultiGemInfo& info) const;

    int mTrack;
    int mHammerOnThreshold;
    std::vector<GameGem> mGems;
};
