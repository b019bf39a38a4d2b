#include "middleware/transport/StationContactInfo.h"

#include <algorithm>
#include <functional>

namespace Nimbrel {

StationContactInfo::StationContactInfo(std::span<const StationURL> urls) {
    for (const StationURL& url : urls) AddURL(url);
}

bool StationContactInfo::SetConnectionID(uint32_t id) {
    if (mConnectionID != 0 && id != mConnectionID) return false;
    mConnectionID = id;
    return true;
}

bool StationContactInfo::AddURL(const StationURL& url) {
    const uint32_t id = url.GetSQConnectionID();
    if (id != 0 && !SetConnectionID(id)) return false;
    mURLs.push_back(url);
    return true;
}

void StationContactInfo::SortAndFilterTarget(StationContactInfo& target) const {
    const auto isPublic = [](const StationURL& url) { return (url.GetType() & StationURL::kPublic) != 0; };
    const auto isOurAddress = [this](const StationURL& url) {
        const uint32_t address = url.GetInetAddress().GetAddress();
        return std::ranges::any_of(
            mURLs, [&](const auto& own) { return own.GetInetAddress().GetAddress() == address; });
    };
    qVector<StationURL>& urls = target.mURLs;
    if (std::ranges::none_of(urls, isPublic)) return;
    const bool isNeighbour =
        std::ranges::any_of(urls, [&](const auto& url) { return isPublic(url) && isOurAddress(url); });
    const auto firstPublic = std::ranges::stable_partition(urls, std::not_fn(isPublic)).begin();
    if (!isNeighbour) urls.erase(urls.begin(), firstPublic);
}

} // namespace Nimbrel
