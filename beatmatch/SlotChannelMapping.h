#pragma once
// Which channels of the song's audio belong to which lane of a track. A guitar is one slot on one channel or
// several; a drum kit recorded on channels of its own has a slot a lane, laid out by a named submix that the
// chart may change during the song. The mixer mutes, fades and bends by these.

#include "core/Symbol.h"

#include <cstdint>
#include <memory>
#include <vector>

class DataArray;
class DataNode;
class SubmixCollection;

class SlotChannelMapping {
public:
    virtual ~SlotChannelMapping() = default;
    // Channels are appended to the list. Slot -1 stands for all slots.
    virtual void FillChannelList(std::vector<int>& out) const = 0;
    virtual void FillChannelList(std::vector<int>& out, int slot) const = 0;
    virtual int GetNumSlots() const = 0;
    virtual uint32_t ChannelBitfield(int slot) const = 0; // channels from 32 on have no bit
};

class SingleSlotChannelMapping : public SlotChannelMapping {
public:
    explicit SingleSlotChannelMapping(int channel) : mChannel(channel) {}
    void FillChannelList(std::vector<int>& out) const override { out.push_back(mChannel); }
    void FillChannelList(std::vector<int>& out, int) const override { out.push_back(mChannel); }
    int GetNumSlots() const override { return 1; }
    uint32_t ChannelBitfield(int slot) const override;

private:
    int mChannel;
};

// Several channels that act as one slot.
class MassChannelMapping : public SlotChannelMapping {
public:
    explicit MassChannelMapping(const DataArray* spec);
    void FillChannelList(std::vector<int>& out) const override;
    void FillChannelList(std::vector<int>& out, int) const override { FillChannelList(out); }
    int GetNumSlots() const override { return 1; }
    uint32_t ChannelBitfield(int slot) const override;

private:
    std::vector<int> mChannels;
};

class MultiChannelMapping : public SlotChannelMapping {
public:
    // A list of slots, each a channel or a list of them; or a submix's name and the channels that it lays
    // out.
    MultiChannelMapping(const SubmixCollection* submixes, const DataArray* spec);
    // A submix laid over a track's channels.
    MultiChannelMapping(const MultiChannelMapping& positions, const std::vector<int>& channels);

    void FillChannelList(std::vector<int>& out) const override { FillChannelList(out, -1); }
    void FillChannelList(std::vector<int>& out, int slot) const override;
    int GetNumSlots() const override { return static_cast<int>(mSlots.size()); }
    uint32_t ChannelBitfield(int slot) const override;

private:
    void LayOut(const MultiChannelMapping& positions, const std::vector<int>& channels);

    std::vector<std::vector<int>> mSlots;
};

// A named layout: its "channels" are positions in a track's channel list.
class Submix {
public:
    explicit Submix(const DataArray* definition); // (name (slot ...))

    Symbol Name() const { return mName; }
    const MultiChannelMapping& Positions() const { return mPositions; }
    int NumChannels() const; // how many channels a track needs for it

private:
    Symbol mName;
    MultiChannelMapping mPositions;
};

class SubmixCollection {
public:
    explicit SubmixCollection(const DataArray* submixes); // (submixes submix ...), or null for none
    const Submix* Find(Symbol name) const;                // null when there is none

private:
    std::vector<Submix> mSubmixes;
};

// For a track's channel list: `mass` makes one slot of it whatever its length.
std::unique_ptr<SlotChannelMapping> NewSlotChannelMapping(const SubmixCollection* submixes,
                                                          const DataArray* spec, bool mass);

// Appends an integer, or every integer of an array and of the arrays in it.
void CollectIntegers(const DataNode& node, std::vector<int>& out);
