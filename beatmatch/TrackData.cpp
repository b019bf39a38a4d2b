#include "beatmatch/TrackData.h"

#include "beatmatch/BeatMatchUtl.h"
#include "core/Str.h"

#include <algorithm>
#include <cstring>

TrackData::TrackData(const SubmixCollection* submixes, DataArray* entry, AudioStyle style, bool drumStyle)
    : mStyle(style), mSubmixes(submixes), mDrumStyle(drumStyle), mEntry(entry, kDataArray) {
    mSlotTimes.fill(kLongAgo);
    SetMapping(entry->Node(mEntryIndex));
}

bool TrackData::Playable() const { return Entry() && Entry()->LiteralSym(0) != "vocals"; }
bool TrackData::HasMoreChannelsAvailable() const { return Entry() && mEntryIndex + 1 < Entry()->Size(); }

std::unique_ptr<TrackData> TrackData::CreateSecondaryTrack() const {
    auto track = std::make_unique<TrackData>(mSubmixes, mEntry.LiteralArray(), mStyle, mDrumStyle);
    track->mEntryIndex = mEntryIndex + 1;
    track->SetMapping(Entry()->Node(track->mEntryIndex));
    return track;
}

// ---- Channels

void TrackData::SetMapping(const DataNode& channels) {
    constexpr int kFewestLanes = 3; // fewer channels than this are one sound
    if (channels.Type() == kDataInt) {
        mMapping = std::make_unique<SingleSlotChannelMapping>(channels.LiteralInt());
        mMultiSlot = false;
        return;
    }
    const DataArray* list = channels.LiteralArray();
    mMapping = NewSlotChannelMapping(mSubmixes, list, !mDrumStyle);
    mMultiSlot = list->Size() >= kFewestLanes;
}

// "NAME", or "NAME 2 3" to pick channels of the track's list by their position.
bool TrackData::SetMapping(const char* mix) {
    if (!mSubmixes || !Entry()) return true;
    std::vector<int> all, channels;
    CollectIntegers(Entry()->Node(mEntryIndex), all);
    const char* numbers = mix + strcspn(mix, " ");
    const Symbol name(String(mix).substr(0, numbers - mix).c_str());
    while (*numbers == ' ') {
        ++numbers;
        const int position = ConsumeNumber(numbers);
        if (position >= static_cast<int>(all.size())) return false;
        channels.push_back(all[position]);
    }
    if (channels.empty()) channels = all;

    const Submix* submix = mSubmixes->Find(name);
    if (submix && submix->NumChannels() > static_cast<int>(channels.size())) return false;
    mMapping = submix ? std::make_unique<MultiChannelMapping>(submix->Positions(), channels) : nullptr;
    mMultiSlot = true;
    return true;
}

void TrackData::FillChannelList(std::vector<int>& out, int slot) const {
    if (mMapping) mMapping->FillChannelList(out, slot);
}

bool TrackData::IsSlotActive(int slot, float now) const {
    constexpr float kActiveMs = 5000;
    return !mMultiSlot || (slot < kMaxSlots && now - mSlotTimes[slot] < kActiveMs);
}

void TrackData::FillChannelListWithInactiveSlots(std::vector<int>& out, float now, bool unmuting) const {
    if (!mMultiSlot || !mMapping) return;
    bool allSucceeding = true;
    uint32_t active = 0, inactive = 0;
    for (int slot = 0; slot < mMapping->GetNumSlots(); ++slot) {
        const bool isActive = IsSlotActive(slot, now);
        (isActive ? active : inactive) |= mMapping->ChannelBitfield(slot);
        if (isActive && !GetSucceeding(slot)) allSucceeding = false;
    }
    if (allSucceeding != unmuting) return;
    inactive &= ~active;
    for (int channel = 0; inactive != 0; ++channel, inactive >>= 1)
        if (inactive & 1) out.push_back(channel);
}

// ---- How the player is doing

void TrackData::SetSucceeding(bool succeeding, int slot, float ms) {
    if (!mMultiSlot) {
        mSucceeding = succeeding;
    } else if (slot == -1) {
        mSlotSucceeding.fill(succeeding);
        mSlotTimes.fill(ms);
    } else if (slot < kMaxSlots) {
        mSlotSucceeding[slot] = succeeding;
        mSlotTimes[slot] = ms;
    }
}

bool TrackData::GetSucceeding(int slot) const {
    if (!mMultiSlot) return mSucceeding;
    return slot >= 0 && slot < kMaxSlots && mSlotSucceeding[slot];
}
