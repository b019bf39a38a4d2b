#include "middleware/duplication/StationDataSets.h"

namespace Nimbrel {

const char* ConnectionInfo::GetURL(int slot) const {
    return slot >= 0 && std::size_t(slot) < mStationURLs.size() ? mStationURLs[std::size_t(slot)].c_str()
                                                                : "";
}

void ConnectionInfo::SetURL(int slot, const char* url) {
    if (slot >= 0 && std::size_t(slot) < mStationURLs.size()) mStationURLs[std::size_t(slot)] = url;
}

void ConnectionInfo::AddURL(const StationURL& url) {
    for (String& text : mStationURLs) {
        if (text.empty()) {
            text = url.GetURL();
            return;
        }
        const StationURL known = StationURL::FromStation(text);
        if (known.GetURLType() == url.GetURLType() && known.GetInetAddress() == url.GetInetAddress()) return;
    }
}

} // namespace Nimbrel
