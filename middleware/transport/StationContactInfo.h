#pragma once

// The URLs of one station: one for each of its networks, and those that the outside sees.

#include "middleware/transport/StationURL.h"

#include <span>

namespace Nimbrel {

class StationContactInfo {
public:
    StationContactInfo() = default;
    explicit StationContactInfo(
        std::span<const StationURL> urls); // leaves out what belongs to another station

    // The station's connection id at the lobby. These two refuse what contradicts it.
    bool SetConnectionID(uint32_t id);
    bool AddURL(const StationURL& url);

    const qVector<StationURL>& GetURLs() const { return mURLs; }

    // Puts another station's URLs into the order in which this one should try them. Private ones are worth a
    // try only from behind the same address translator.
    void SortAndFilterTarget(StationContactInfo& target) const;

private:
    uint32_t mConnectionID = 0;
    qVector<StationURL> mURLs;
};

} // namespace Nimbrel
