#include "beatmatch/PlayerTrackConfig.h"

#include <algorithm>

PlayerTrackConfigList::PlayerTrackConfigList(int count) {
    constexpr int kUsualTracks = 8;
    mTrackDifficulties.reserve(kUsualTracks);
    mSourceTracks.reserve(kUsualTracks);
    mConfigs.reserve(count);
}

void PlayerTrackConfigList::Reset() {
    mTrackDifficulties.clear();
    mSourceTracks.clear();
    mConfigs.clear();
    mProcessed = false;
}

void PlayerTrackConfigList::AddConfig(const UserGuid& user, int track, Symbol instrument, int difficulty,
                                      int slot, bool remote) {
    const auto after =
        std::upper_bound(mConfigs.begin(), mConfigs.end(), user,
                         [](const UserGuid& id, const PlayerTrackConfig& c) { return id < c.mUser; });
    mConfigs.insert(after, {user, track, instrument, difficulty, slot, remote, -1});
}

// Players of one instrument take its tracks in the order of their ids; who comes after the last one gets a
// new track that copies the first.
bool PlayerTrackConfigList::Process(const std::vector<Symbol>& trackTypes) {
    const int chartTracks = static_cast<int>(trackTypes.size());
    for (int track = 0; track < chartTracks; ++track) {
        mTrackDifficulties.push_back(0); // until somebody plays it
        mSourceTracks.push_back(track);
    }
    mProcessed = true;

    std::vector<bool> taken(chartTracks);
    for (PlayerTrackConfig& config : mConfigs) {
        int first = -1, free = -1;
        for (int track = chartTracks - 1; track >= 0; --track) {
            if (trackTypes[track] != config.mInstrument) continue;
            first = track;
            if (!taken[track]) free = track;
        }
        if (first == -1) return false;
        if (free == -1) {
            free = NumTracks();
            mTrackDifficulties.push_back(config.mDifficulty);
            mSourceTracks.push_back(first);
        } else {
            taken[free] = true;
            mTrackDifficulties[free] = config.mDifficulty;
        }
        config.mAssignedTrack = free;
    }
    return true;
}

UserGuid PlayerTrackConfigList::TrackPlayer(int track) const {
    for (const PlayerTrackConfig& config : mConfigs)
        if (config.GetTrackNum() == track) return config.mUser;
    return gNullUserGuid;
}

UserGuid PlayerTrackConfigList::InstrumentPlayer(Symbol instrument, int n) const {
    for (const PlayerTrackConfig& config : mConfigs)
        if (config.mInstrument == instrument && n-- == 0) return config.mUser;
    return gNullUserGuid;
}

const PlayerTrackConfig* PlayerTrackConfigList::GetConfig(const UserGuid& user) const {
    for (const PlayerTrackConfig& config : mConfigs)
        if (config.mUser == user) return &config;
    return nullptr;
}
