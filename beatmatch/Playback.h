#pragma once
// Recording and playing back what players do, for work on the judging. While the configuration asks for it,
// beat matchers and track watchers write what they get and what they judge to numbered text files; a file
// named in the configuration is played back into the beat matchers at the recorded song times.

#include "core/DataArray.h"
#include "core/LogFile.h"

#include <array>

class BeatMatchControllerSink;
class String;

class Playback {
public:
    virtual ~Playback() = default;

    bool LoadFile(const String& path);

    // Matchers are numbered in the order they come; the numbers start again when the last one has gone.
    void AddSink(BeatMatchControllerSink* sink);
    void RemoveSink(BeatMatchControllerSink* sink);
    int GetPlaybackNum(const BeatMatchControllerSink* sink) const; // -1 for one that is not here

    void Poll(float now); // song time in milliseconds
    void Jump(float time);
    void DoCommand(const DataArray* entry); // (number time event value ...)

private:
    static constexpr int kMaxSinks = 8;

    std::array<BeatMatchControllerSink*, kMaxSinks> mSinks = {};
    int mNextSlot = 0;
    DataNode mRecord; // an array of entries once one is loaded
    int mCursor = 0;
    float mLastTime = 0;
};

// Both live as long as the program.
extern Playback& TheBeatMatchPlayback;
extern LogFile& TheBeatMatchOutput;

// Writes one line of a record: the matcher's number, the song time, the event and its values.
void RecordBeatMatch(int number, float time, const char* format, ...) __attribute__((format(printf, 3, 4)));
