#include "beatmatch/SlotChannelMapping.h"

#include "core/DataArray.h"

#include <algorithm>

namespace {

uint32_t ChannelBit(int channel) { return channel >= 0 && channel < 32 ? uint32_t(1) << channel : 0; }

uint32_t ChannelBits(const std::vector<int>& channels) {
    uint32_t bits = 0;
    for (int channel : channels) bits |= ChannelBit(channel);
    return bits;
}

void Append(std::vector<int>& out, const std::vector<int>& channels) {
    out.insert(out.end(), channels.begin(), channels.end());
}

} // namespace

void CollectIntegers(const DataNode& node, std::vector<int>& out) {
    if (node.Type() == kDataInt) out.push_back(node.LiteralInt());
    if (node.Type() != kDataArray) return;
    for (const DataNode& element : *node.LiteralArray()) CollectIntegers(element, out);
}

uint32_t SingleSlotChannelMapping::ChannelBitfield(int) const { return ChannelBit(mChannel); }

MassChannelMapping::MassChannelMapping(const DataArray* spec) {
    for (const DataNode& node : *spec) CollectIntegers(node, mChannels);
}
void MassChannelMapping::FillChannelList(std::vector<int>& out) const { Append(out, mChannels); }
uint32_t MassChannelMapping::ChannelBitfield(int) const { return ChannelBits(mChannels); }

MultiChannelMapping::MultiChannelMapping(const SubmixCollection* submixes, const DataArray* spec) {
    const bool named = spec->Size() > 0 && spec->Type(0) == kDataSymbol;
    if (const Submix* submix = named && submixes ? submixes->Find(spec->LiteralSym(0)) : nullptr) {
        std::vector<int> channels;
        for (const DataNode& node : *spec) CollectIntegers(node, channels);
        LayOut(submix->Positions(), channels);
        return;
    }
    for (int i = named; i < spec->Size(); ++i) CollectIntegers(spec->Node(i), mSlots.emplace_back());
}

MultiChannelMapping::MultiChannelMapping(const MultiChannelMapping& positions,
                                         const std::vector<int>& channels) {
    if (channels.empty())
        mSlots = positions.mSlots;
    else
        LayOut(positions, channels);
}

// A position that the track has no channel for stays silent.
void MultiChannelMapping::LayOut(const MultiChannelMapping& positions, const std::vector<int>& channels) {
    for (const std::vector<int>& slot : positions.mSlots) {
        std::vector<int>& laidOut = mSlots.emplace_back();
        for (int position : slot)
            if (position >= 0 && position < static_cast<int>(channels.size()))
                laidOut.push_back(channels[position]);
    }
}

void MultiChannelMapping::FillChannelList(std::vector<int>& out, int slot) const {
    if (slot == -1)
        for (const std::vector<int>& channels : mSlots) Append(out, channels);
    else if (slot >= 0 && slot < GetNumSlots())
        Append(out, mSlots[slot]);
}

uint32_t MultiChannelMapping::ChannelBitfield(int slot) const {
    return slot >= 0 && slot < GetNumSlots() ? ChannelBits(mSlots[slot]) : 0;
}

Submix::Submix(const DataArray* definition)
    : mName(definition->LiteralSym(0)), mPositions(nullptr, definition->LiteralArray(1)) {}

int Submix::NumChannels() const {
    std::vector<int> positions;
    mPositions.FillChannelList(positions);
    return positions.empty() ? 0 : *std::max_element(positions.begin(), positions.end()) + 1;
}

SubmixCollection::SubmixCollection(const DataArray* submixes) {
    for (int i = 1; submixes && i < submixes->Size(); ++i) mSubmixes.emplace_back(submixes->LiteralArray(i));
}

const Submix* SubmixCollection::Find(Symbol name) const {
    const auto found =
        std::find_if(mSubmixes.begin(), mSubmixes.end(), [=](const Submix& s) { return s.Name() == name; });
    return found == mSubmixes.end() ? nullptr : &*found;
}

std::unique_ptr<SlotChannelMapping> NewSlotChannelMapping(const SubmixCollection* submixes,
                                                          const DataArray* spec, bool mass) {
    if (spec->Size() == 1 && spec->Type(0) == kDataInt)
        return std::make_unique<SingleSlotChannelMapping>(spec->LiteralInt(0));
    if (spec->Size() <= 2 || mass) return std::make_unique<MassChannelMapping>(spec);
    return std::make_unique<MultiChannelMapping>(submixes, spec);
}
