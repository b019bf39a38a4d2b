#pragma once
// The spoken lines of lessons and of the drum trainer, by name. A line may have several takes, which are
// heard in turn. Its settings are the block `streaming_vo` of the configuration that it is given:
//
//     (streaming_vo
//        (volume -3.0)
//        (dir "sfx/streams/vo")
//        (events (welcome "welcome_1" "welcome_2") ...))

#include "core/Str.h"
#include "core/Symbol.h"
#include "meta/training/StreamPlayer.h"

#include <vector>

class DataArray;

class VoiceMgr {
public:
    explicit VoiceMgr(const DataArray* config);

    // Starts the line's next take, unless a line is playing. A line that nobody recorded is silence.
    void Play(Symbol name);
    void Abort() { mPlayer.StopPlaying(); }
    void SetPaused(bool paused) { mPlayer.SetPaused(paused); }
    void Poll() { mPlayer.Poll(); }

    bool HasEvent(Symbol name) const;
    // From the request for a line until it has ended.
    bool HasStream() const { return mPlayer.HasStream(); }
    // Seconds of the next take, which counts as played; 0 where the stream does not know its length.
    float GetDuration(Symbol name);

private:
    struct EventData {
        Symbol mName;
        std::vector<String> mFiles;
        size_t mLast = 0;
    };

    void AddEvents(const DataArray& events);
    EventData* FindEvent(Symbol name);
    String NextFile(EventData& event) const;

    std::vector<EventData> mEvents;
    float mVolume = 0; // dB
    String mFolder;
    StreamPlayer mPlayer;
};
