#pragma once
// Small rules that the gem lists, the song parser, the mixer and the judging share.

#include "core/Symbol.h"

class DataArray;

enum BeatmatchTrackType {
    kBeatmatchDrum = 0,
    kBeatmatchGuitar = 1, // guitar, rhythm and bass
    kBeatmatchVocals = 2,
    kBeatmatchOther = 3,
};
BeatmatchTrackType InstrumentToTrackType(Symbol instrument);

// Gems: `players` is a mask of player slots, 0 for everybody; `mask` is one of lanes.
bool GemPlayableBy(int players, int playerSlot);
int GemNumSlots(int mask);

// A lane's bit in a mask. Some swings have no lane (-1), which no mask holds.
constexpr int SlotBit(int slot) { return slot >= 0 && slot < 31 ? 1 << slot : 0; }
constexpr bool HasSlot(int mask, int slot) { return (mask & SlotBit(slot)) != 0; }

// Numbers inside chart text: they read what they can and move the cursor past it.
int ConsumeNumber(const char*& cursor);
float ConsumeFloat(const char*& cursor);

bool IsNumberAnywhereInArray(const DataArray* array, int number);

// How loud a drum pad hit sounds; buckets run from 1, the hardest, to 6, and 0 stands for no velocity.
float VelocityBucketToDb(int bucket);
