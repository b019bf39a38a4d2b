#pragma once
// Judges one player's input against the gems of one track. A watcher belongs to the player's beat matcher,
// which has one for every track of the song; how it judges depends on the controller in the player's hands
// and may be exchanged during the song without losing track of it.

#include "core/Symbol.h"
#include "system/UserGuid.h"

#include <memory>
#include <vector>

class BeatMatchSink;
class DataArray;
class SongData;
class TrackWatcherImpl;
class TrackWatcherParent;

class TrackWatcher {
public:
    TrackWatcher(int track, bool drumStyle, const UserGuid& user, int playerSlot, Symbol controllerType,
                 SongData* songData, TrackWatcherParent* parent, const DataArray* config,
                 const DataArray* songAudio);
    ~TrackWatcher();

    void AddSink(BeatMatchSink* sink);
    void ReplaceImpl(Symbol controllerType);

    // Only the current track is judged, unless tracks may be switched during the song.
    void SetIsCurrentTrack(bool current);
    void Poll(float now);
    void Jump(float now);
    void Enable(bool enable);
    void SetSyncOffset(float ms); // added to the song time of the player's input

    bool Swing(int slot, bool strum, bool doubleHit);
    void NonStrumSwing(int slot, bool down);
    void FretButtonDown(int slot);
    void FretButtonUp(int slot);

    // Autoplay, with errors of up to so many milliseconds
    void SetCheating(bool cheating);
    void SetAutoplayError(int ms);
    void SetAutoplayCoda(bool autoplay);

private:
    void SetImpl();

    std::unique_ptr<TrackWatcherImpl> mImpl; // null for controllers that play no gems
    std::vector<BeatMatchSink*> mSinks;
    int mTrack;
    bool mDrumStyle;
    UserGuid mUser;
    int mPlayerSlot;
    Symbol mControllerType;
    SongData* mSongData;
    TrackWatcherParent* mParent;
    const DataArray* mConfig; // the configuration's watcher block, may be null
    const DataArray* mSongAudio;
};
