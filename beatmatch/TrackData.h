#pragma once
// One track of the song as the mixer sees it: the channels that carry it, lane by lane, and how its player is
// doing. A track that nobody plays has no channels.

#include "beatmatch/SlotChannelMapping.h"
#include "core/DataArray.h"
#include "system/UserGuid.h"

#include <array>
#include <memory>
#include <vector>

enum class AudioStyle {
    unmute, // a missed part is faded down and comes back with the next hit
    slip    // a hit plays just the stretch of audio that belongs to its gem
};

class TrackData {
public:
    static constexpr int kMaxSlots = 8;
    static constexpr float kLongAgo = -10000;

    TrackData() = default;
    // `entry` is the track's part of the song's catalogue entry: (instrument channels ...).
    TrackData(const SubmixCollection* submixes, DataArray* entry, AudioStyle style, bool drumStyle);

    bool Playable() const;                                   // it has channels, and is no singer's
    bool HasMoreChannelsAvailable() const;                   // another list of channels, for another player
    std::unique_ptr<TrackData> CreateSecondaryTrack() const; // with that list

    // Channels. A mix of the chart lays the track's channels out anew; false when it does not fit them.
    bool SetMapping(const char* mix);
    void FillChannelList(std::vector<int>& out, int slot) const;
    // Adds the channels of lanes that have been quiet for a while: they go along when the others are all well
    // and a lane comes back, or when another lane fails and one is muted.
    void FillChannelListWithInactiveSlots(std::vector<int>& out, float now, bool unmuting) const;

    // How the player is doing, lane by lane where lanes have channels of their own; slot -1 is all of them.
    void SetSucceeding(bool succeeding, int slot, float ms);
    bool GetSucceeding(int slot) const;

    bool SoundsWhileMashed() const { return mButtonMashing && !mAutoOn; } // and falls silent in between

    AudioStyle mStyle = AudioStyle::unmute;
    UserGuid mUser; // whose beat matcher holds the track
    int mLastHitGem = -1;
    bool mCaptured = false;
    bool mNonmutable = false;
    bool mAutoOn = false;
    bool mDrumsFaded = false;
    bool mButtonMashing = false;
    float mButtonMashingStart = 0;
    bool mIsAlone = true; // on its channels no other part is heard
    int mCopyTrack = -1;  // the track last copied from this one

private:
    const DataArray* Entry() const { return mEntry.LiteralArray(); } // null for a track without channels
    void SetMapping(const DataNode& channels);
    bool IsSlotActive(int slot, float now) const;

    bool mSucceeding = true;
    std::array<bool, kMaxSlots> mSlotSucceeding = {};
    std::array<float, kMaxSlots> mSlotTimes; // of each lane's last hit or miss
    bool mMultiSlot = false;
    std::unique_ptr<SlotChannelMapping> mMapping;
    const SubmixCollection* mSubmixes = nullptr;
    bool mDrumStyle = false;
    DataNode mEntry;
    int mEntryIndex = 1; // of the channel list in the entry
};
