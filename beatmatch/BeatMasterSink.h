#pragma once
// Who listens to the song conductor.

struct SongPos;

class BeatMasterSink {
public:
    virtual ~BeatMasterSink() = default;
    virtual void Beat(int measure, int beat) = 0;       // once for every new whole beat
    virtual void UpdateSongPos(const SongPos& pos) = 0; // every frame
    // The gems that come now belong to other players: a mask of player slots, 0 for everybody.
    virtual void ActivePlayersChanged(float ms, int players) = 0;
    virtual void HandleSubmix(int track, const char* submix) = 0;
};
