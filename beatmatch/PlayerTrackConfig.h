#pragma once
// Who plays what in the song about to load. The game lists the users with their instruments; once the chart's
// tracks are known, every player gets a track number. Where an instrument has more players than tracks,
// further tracks are made up, numbered after the chart's own and copied from the instrument's first one.

#include "core/Symbol.h"
#include "system/UserGuid.h"

#include <vector>

struct PlayerTrackConfig {
    UserGuid mUser;
    int mTrack = -1; // what the game chose before the chart was known
    Symbol mInstrument;
    int mDifficulty = -1;
    int mSlot = -1; // in the band
    bool mRemote = false;
    int mAssignedTrack = -1;

    int GetTrackNum() const { return mAssignedTrack != -1 ? mAssignedTrack : mTrack; }
};

class PlayerTrackConfigList {
public:
    explicit PlayerTrackConfigList(int count);

    // Filling, before each load. Vocal harmony and unflipping outlast a reset.
    void Reset();
    void AddConfig(const UserGuid& user, int track, Symbol instrument, int difficulty, int slot, bool remote);
    void SetUseVocalHarmony(bool use) { mUseVocalHarmony = use; }
    void SetUnflip(bool unflip) { mUnflip = unflip; }

    // Gives out the tracks; `trackTypes` holds the instrument of every chart track. False when somebody's
    // instrument has no track in the chart.
    bool Process(const std::vector<Symbol>& trackTypes);
    bool Processed() const { return mProcessed; }

    // Tracks: the chart's, then the made-up ones.
    int NumTracks() const { return static_cast<int>(mTrackDifficulties.size()); }
    int TrackDifficulty(int track) const { return mTrackDifficulties[track]; }
    int SourceTrack(int track) const { return mSourceTracks[track]; }
    UserGuid TrackPlayer(int track) const; // null when nobody plays it
    bool TrackUsed(int track) const { return !TrackPlayer(track).IsNull(); }

    // Players, in the order of their user ids, which is the same on every machine of a session.
    int NumConfigs() const { return static_cast<int>(mConfigs.size()); }
    const PlayerTrackConfig& GetConfig(int i) const { return mConfigs[i]; }
    const PlayerTrackConfig* GetConfig(const UserGuid& user) const; // null when the user is not in the list
    const UserGuid& GetUserGuidByIndex(int i) const { return mConfigs[i].mUser; }
    UserGuid InstrumentPlayer(Symbol instrument, int n) const; // the n-th, from 0; null when there are fewer
    int PlayerTrack(const UserGuid& user) const { return GetConfig(user)->GetTrackNum(); }

    bool UseVocalHarmony() const { return mUseVocalHarmony; }
    bool Unflip() const { return mUnflip; }
    int NumSingers() const { return 3; }

private:
    std::vector<int> mTrackDifficulties;
    std::vector<int> mSourceTracks;
    std::vector<PlayerTrackConfig> mConfigs; // ascending by user
    bool mUseVocalHarmony = false;
    bool mUnflip = false;
    bool mProcessed = false;
};
