#pragma once
// Who hears of a song's chart. While the chart is parsed, the parser hands every item to the song data
// (InternalSongParserSink); once it is loaded, the song data announces the finished tracks to the conductor,
// the song database and others (SongParserSink).

#include "beatmatch/PhraseDB.h"
#include "core/Symbol.h"

struct GameGem;
struct MultiGemInfo;
struct VocalNote;

class SongParserSink {
public:
    virtual ~SongParserSink() = default;
    virtual void SetNumTracks(int) {}
    virtual void AddTrack(int track, Symbol trackName, Symbol instrument, bool drumStyle) = 0;
    virtual void AddMultiGem(int track, const GameGem& gem) = 0;
    virtual void AddPhrase(BeatmatchPhraseType type, int track, const Phrase& phrase) = 0;
};

// `track` counts the instrument tracks in the order they are read.
class InternalSongParserSink {
public:
    virtual ~InternalSongParserSink() = default;
    virtual void AddTrack(int track, Symbol trackName, Symbol instrument, bool drumStyle) = 0;
    virtual void AddMultiGem(int difficulty, const MultiGemInfo& info) = 0;
    virtual void AddVocalNote(const VocalNote& note) = 0;
    virtual void AddPitchOffset(int tick, float offset) = 0;
    virtual void AddLyricShift(int tick) = 0;
    virtual void OnTambourineGem(int tick) = 0;
    virtual void StartVocalPlayerPhrase(int tick, int player) = 0;
    virtual void EndVocalPlayerPhrase(int tick, int player) = 0;
    // Difficulty -1 stands for all of them.
    virtual void AddPhrase(BeatmatchPhraseType type, int difficulty, int track, float ms, int tick,
                           float durationMs, int durationTicks) = 0;
    virtual void AddDrumFill(int track, int lanes, int startTick, int endTick) = 0;
    virtual void AddMix(int track, int tick, int difficulty, const char* mixName) = 0;
    virtual void AddLyricEvent(int track, int tick, const char* text) = 0;
    virtual void DrumMapLane(int track, int tick, int lane, bool on) = 0;
    virtual void AddBeat(int tick, int downbeat) = 0;
    virtual bool UsePartTrack(const char* trackName) = 0; // whether the track may be read at all
    virtual void AddRangeShift(int tick, float value) = 0;
};
