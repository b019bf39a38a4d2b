#pragma once
// The bands that are open to others, for as long as their hosts are here. Whoever has lost the server during
// a song comes back afterwards: until then a band keeps its number and its players, and nobody else finds it.

#include "online/protocols/CustomMatchMaking.h"

#include <map>

namespace LobbyServer {

struct Band {
    Nimbrel::KelvaneGathering mGathering;
    std::map<uint32_t, Nimbrel::Time> mParticipants{}; // principals, also the host, and since when
    uint32_t mState = 0;
    bool mIsLaunched = false; // may be found
    bool mIsInDoubt = false;  // but not before its host, who has connected anew, speaks of it again
    uint32_t mArrival = 0;
    Nimbrel::Time mHostLeft{}; // none while the host is here

    uint32_t GetHost() const { return mGathering.mBase.mHost; }
    bool Has(uint32_t principal) const { return principal == GetHost() || mParticipants.contains(principal); }
    bool HasOnTheWay(uint32_t principal) const; // a guest, who may not have arrived yet
};

class Bands {
public:
    // A host has one band: a new one replaces it. One that brings the number of the last is the same, and its
    // players are still in it.
    uint32_t Register(Nimbrel::KelvaneGathering gathering, uint32_t host);
    void Unregister(uint32_t id) { mBands.erase(id); }
    Band* Find(uint32_t id); // also one whose host is away

    // What a search asks for: the fullest first, counting those on the way, and then the oldest. So several
    // who look at the same time come to one band.
    struct Search {
        int32_t mQuery = 0;
        int32_t mGameMode = 0;
        bool mIsRanked = false;
        Nimbrel::qVector<int32_t> mValues; // what the searcher brings
    };
    std::vector<const Band*> Find(const Search& search, uint32_t searcher) const;

    // Two who look at the same time find each other's bands, and would both set out and find nobody. So whom
    // others are on the way to has to stay, and nobody follows a host who is on the way elsewhere.
    bool MaySetOut(uint32_t principal, const Band& to) const;

    void DoubtThoseOf(uint32_t host);
    bool PlaysWith(uint32_t principal, uint32_t host) const; // in a band of that host
    bool AreTogether(uint32_t one, uint32_t other) const;    // in one band
    void Leave(uint32_t principal);                          // every band; those that he hosts wait for him

private:
    std::map<uint32_t, Band> mBands; // by id
    uint32_t mNextArrival = 1;
};

} // namespace LobbyServer
