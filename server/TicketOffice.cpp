#include "server/TicketOffice.h"

#include "middleware/lobby/KerberosAuthentication.h"
#include "server/Accounts.h"

#include <algorithm>
#include <random>

namespace LobbyServer {

using namespace Nimbrel;

static constexpr int64_t kLifetime = 60000;
static constexpr size_t kMostOfAnAddress = 64; // which as many players may share

// The keys protect accounts: no generator that can be foretold will do.
Key MakeRandomKey() {
    std::random_device random;
    std::array<uint32_t, 4> words;
    std::ranges::generate(words, std::ref(random));
    return Key(words.data(), sizeof words);
}

Buffer TicketOffice::Issue(uint32_t principal, const Key& userKey, const InetAddress& asker) {
    ForgetExpired();
    std::deque<Seal>& seals = mSeals[asker.GetAddress()];
    std::erase_if(seals, [&](const Seal& seal) { return seal.mAskersPort == asker.GetPortNumber(); });
    if (seals.size() == kMostOfAnAddress) seals.pop_front();
    const Seal& seal =
        seals.emplace_back(asker.GetPortNumber(), MakeRandomKey(), Time::GetTime() + kLifetime);

    const Key sessionKey = MakeRandomKey();
    const Buffer ticket = Ticket::Seal(principal, sessionKey, seal.mKey);
    return Ticket::MakeResponse(ticket, kServerID, sessionKey, userKey);
}

Ref<Ticket> TicketOffice::Redeem(const Buffer& request, Buffer& answer, uint32_t address) {
    ForgetExpired();
    const auto seals = mSeals.find(address);
    if (seals == mSeals.end()) return nullptr;
    for (auto seal = seals->second.begin(); seal != seals->second.end(); ++seal) {
        uint32_t connectionID; // what it says there is not believed
        const Ref<Ticket> ticket = KerberosAuthentication::ValidateConnectionRequest(
            request, answer, KerberosEncryption(seal->mKey), kServerID, connectionID);
        if (!ticket) continue;
        seals->second.erase(seal);
        return ticket;
    }
    return nullptr;
}

void TicketOffice::ForgetExpired() {
    constexpr int64_t kPeriod = 1000;
    const Time now = Time::GetTime();
    if (now < mNextSweep) return;
    mNextSweep = now + kPeriod;
    for (auto entry = mSeals.begin(); entry != mSeals.end();) {
        std::erase_if(entry->second, [now](const Seal& seal) { return seal.mExpiry < now; });
        entry = entry->second.empty() ? mSeals.erase(entry) : std::next(entry);
    }
}

} // namespace LobbyServer
