#include "synth/MicClientMapper.h"

#include "core/Contains.h"
#include "platform/Mic.h"

#include <algorithm>

const Messages<MicClientMapper> MicClientMapper::kMessages = {
    {"get_mic_id_for_client",
     [](MicClientMapper& m, Args args) { return m.GetMicIDForClientID({args.Int(0)}); }},
};

const Properties<MicClientMapper> MicClientMapper::kProperties = {};

Symbol MicClientMappingDoneMsg::Type() {
    static const Symbol sType("mic_client_mapping_done");
    return sType;
}

int MicClientMapper::GetMicIDForClientID(const MicClientID& client) const {
    const bool known = client.mID >= 0 && client.mID < std::min(int(mMics.size()), kClients);
    return known ? mMics[size_t(client.mID)] : -1;
}

MicClientID MicClientMapper::GetClientIDForMicID(int mic) const {
    const auto place = std::find(mMics.begin(), mMics.end(), mic);
    const int client = int(place - mMics.begin());
    return place != mMics.end() && client < kClients ? MicClientID{client} : sNullMicClientID;
}

// Slots are counted over the whole band, singers among themselves: with one singer any slot has the first
// microphone. Those whose own one is there keep it, and the others share out the rest in their order.
int MicClientMapper::GetMicIDForPlayerID(int slot) const {
    if (slot < 0 || slot >= kPlayers) return -1;
    const auto hasOwn = [this](int singer) { return Contains(mMics, mPreferred[size_t(singer)]); };
    const int singer = slot % mPlayers;
    if (hasOwn(singer)) return mPreferred[size_t(singer)];
    size_t before = 0;
    for (int other = 0; other < singer; ++other) before += !hasOwn(other);
    std::vector<int> free;
    for (int mic : mMics)
        if (!Contains(mPreferred, mic)) free.push_back(mic);
    return before < free.size() ? free[before] : -1;
}

void MicClientMapper::SetNumberOfPlayers(int players) {
    players = std::clamp(players, 1, kPlayers);
    if (players == mPlayers) return;
    mPlayers = players;
    mPreferred.fill(-1);
    Map();
}

void MicClientMapper::RememberPreferredMicsForPlayers() {
    if (mPlayers == 1) return;
    std::array<int, kPlayers> current;
    for (int slot = 0; slot < kPlayers; slot++)
        current[size_t(slot)] = slot < mPlayers ? GetMicIDForPlayerID(slot) : -1;
    mPreferred = current;
}

// A microphone that stays keeps its place; a new one takes the first place that became free.
void MicClientMapper::Poll() {
    std::vector<int> present;
    for (int socket = 0; socket < kMicSockets; socket++)
        if (MicConnected(socket)) present.push_back(socket);
    if (std::is_permutation(present.begin(), present.end(), mMics.begin(), mMics.end())) return;

    std::vector<int> fresh;
    for (int mic : present)
        if (!Contains(mMics, mic)) fresh.push_back(mic);
    std::vector<int> mapped;
    for (int mic : mMics) {
        if (Contains(present, mic)) {
            mapped.push_back(mic);
        } else if (!fresh.empty()) {
            mapped.push_back(fresh.front());
            fresh.erase(fresh.begin());
        }
    }
    mapped.insert(mapped.end(), fresh.begin(), fresh.end());
    mMics = mapped;
    Map();
}

void MicClientMapper::Map() { Export(MicClientMappingDoneMsg(), true); }
