#include "server/Bands.h"

#include <algorithm>
#include <random>

namespace LobbyServer {

using namespace Nimbrel;

uint32_t Bands::Register(KelvaneGathering gathering, uint32_t host) {
    const Band* const former = Find(gathering.mBase.mID);
    const bool isBack = former && former->GetHost() == host;
    uint32_t id = isBack ? gathering.mBase.mID : 0;
    const auto players = isBack ? former->mParticipants : std::map<uint32_t, Time>();
    std::erase_if(mBands, [host](const auto& entry) {
        constexpr int64_t kLongestAbsence = 900'000; // more than a song
        const Band& band = entry.second;
        const bool isForgotten = band.mHostLeft && Time::GetTime() - band.mHostLeft > kLongestAbsence;
        return band.GetHost() == host || isForgotten;
    });

    // Whoever was not invited should not guess it.
    std::random_device random;
    while (id == 0 || mBands.contains(id)) id = random() >> 1;

    gathering.mBase.mID = id;
    gathering.mBase.mOwner = gathering.mBase.mHost = host;
    mBands[id] = {.mGathering = std::move(gathering), .mParticipants = players, .mArrival = mNextArrival++};
    return id;
}

Band* Bands::Find(uint32_t id) {
    const auto band = mBands.find(id);
    return band != mBands.end() ? &band->second : nullptr;
}

// ---- On the way

// The server hears nothing of an arrival, and after this time it doesn't matter any more.
bool Band::HasOnTheWay(uint32_t principal) const {
    constexpr int64_t kLongestWay = 30'000;
    const auto guest = mParticipants.find(principal);
    return principal != GetHost() && guest != mParticipants.end() &&
           Time::GetTime() - guest->second < kLongestWay;
}

bool Bands::MaySetOut(uint32_t principal, const Band& to) const {
    return std::ranges::none_of(mBands, [&](const auto& entry) {
        const Band& band = entry.second;
        if (band.mHostLeft) return false;
        const bool isAwaited = band.GetHost() == principal &&
                               std::ranges::any_of(band.mParticipants, [&band](const auto& participant) {
                                   return band.HasOnTheWay(participant.first);
                               });
        return isAwaited || band.HasOnTheWay(to.GetHost());
    });
}

// ---- Searching

static bool Fits(const Band& band, const Bands::Search& search) {
    const KelvaneGathering& gathering = band.mGathering;
    const bool isOpen = band.mIsLaunched && !band.mIsInDoubt && !band.mHostLeft && gathering.mIsPublic &&
                        band.mState != Gathering::kInGame;
    if (!isOpen || gathering.mGameMode != search.mGameMode || gathering.mIsRanked != search.mIsRanked)
        return false;

    const auto compare = [&](size_t value, auto condition) {
        return value < search.mValues.size() &&
               condition(gathering.mCustomValues[value], search.mValues[value]);
    };
    if (!compare(KelvaneGathering::kChannel, std::equal_to())) return false;
    if (search.mQuery == CustomMatchMaking::kByDifficulty)
        return compare(KelvaneGathering::kDifficulty, std::equal_to());
    return compare(KelvaneGathering::kDrums, std::greater_equal()) &&
           compare(KelvaneGathering::kVocals, std::greater_equal()) &&
           compare(KelvaneGathering::kGuitars, std::greater_equal());
}

std::vector<const Band*> Bands::Find(const Search& search, uint32_t searcher) const {
    std::vector<const Band*> found;
    for (const auto& [id, band] : mBands)
        if (band.GetHost() != searcher && Fits(band, search) && MaySetOut(searcher, band))
            found.push_back(&band);
    std::ranges::sort(found, {}, [](const Band* band) {
        return std::pair(-int(band->mParticipants.size()), band->mArrival);
    });
    return found;
}

// ---- Hosts and participants

// The game may have started again, and know nothing of the band any more.
void Bands::DoubtThoseOf(uint32_t host) {
    for (auto& [id, band] : mBands) band.mIsInDoubt |= band.GetHost() == host;
}

bool Bands::PlaysWith(uint32_t principal, uint32_t host) const {
    return std::ranges::any_of(mBands, [=](const auto& entry) {
        return entry.second.GetHost() == host && entry.second.mParticipants.contains(principal);
    });
}

bool Bands::AreTogether(uint32_t one, uint32_t other) const {
    return std::ranges::any_of(
        mBands, [=](const auto& entry) { return entry.second.Has(one) && entry.second.Has(other); });
}

void Bands::Leave(uint32_t principal) {
    for (auto& [id, band] : mBands) {
        if (band.GetHost() == principal)
            band.mHostLeft = Time::GetTime();
        else
            band.mParticipants.erase(principal);
    }
}

} // namespace LobbyServer
