// Bands that players publish, find and join.

#include "middleware/lobby/MatchMakingClient.h"
#include "middleware/lobby/NATTraversalClient.h"
#include "middleware/lobby/SecureConnectionProtocol.h"
#include "online/protocols/CustomMatchMaking.h"
#include "tests/server/TestServer.h"

#include <algorithm>

using namespace Nimbrel;

namespace {

struct BandLobby : testing::Test {
    Stations stations;
    TestServer server{stations};
    TestPlayer ann{server, "Ann"}, bob{server, "Bob"};

    // An open band: channel 0, and the instruments that it still needs.
    static KelvaneGathering Band(std::array<int32_t, 9> values = {0, 1, 1, 1}) {
        return {.mBase = {}, .mGameMode = 7, .mIsPublic = true, .mCustomValues = values};
    }
    static uint32_t Publish(TestPlayer& host, const KelvaneGathering& band) {
        uint32_t id = 0;
        EXPECT_EQ(host.Call(MatchMakingProtocol::kID, MatchMakingProtocol::kRegisterGathering, {&id},
                            {KelvaneGathering::kType, band}),
                  qResult::kSuccess);
        EXPECT_EQ(Host(host, MatchMakingProtocol::kLaunchSession, id, String()), qResult::kSuccess);
        return id;
    }
    template <class M, class... A> static qResult Host(TestPlayer& player, M method, const A&... arguments) {
        return player.Call(MatchMakingProtocol::kID, method, {}, arguments...);
    }

    struct Search {
        int32_t mQuery = CustomMatchMaking::kByInstruments;
        int32_t mGameMode = 7;
        bool mIsRanked = false;
        qVector<int32_t> mValues = {0, 1, 0, 0};
        ResultRange mRange{ResultRange::kNoOffset, 8};
    };
    static std::vector<uint32_t> Find(TestPlayer& player, const Search& search) {
        qVector<AnyGathering> found;
        EXPECT_EQ(player.Call(CustomMatchMaking::kProtocolID, CustomMatchMaking::kCustomFind, {&found},
                              search.mQuery, search.mGameMode, search.mIsRanked, search.mValues,
                              search.mRange),
                  qResult::kSuccess);
        std::vector<uint32_t> ids;
        for (const AnyGathering& any : found) {
            Gathering gathering;
            EXPECT_TRUE(any.Read(gathering));
            ids.push_back(gathering.mID);
        }
        return ids;
    }
};

} // namespace

TEST_F(BandLobby, FindsWhatASearchAsksFor) {
    const uint32_t band = Publish(ann, Band());
    const std::vector<uint32_t> found = {band}, none;
    EXPECT_EQ(Find(bob, {}), found);
    EXPECT_EQ(Find(ann, {}), none); // her own
    EXPECT_EQ(Find(bob, {.mGameMode = 8}), none);
    EXPECT_EQ(Find(bob, {.mIsRanked = true}), none);
    EXPECT_EQ(Find(bob, {.mValues = {1, 1, 0, 0}}), none); // another channel
    EXPECT_EQ(Find(bob, {.mValues = {0, 0, 0, 2}}), none); // two guitarists for one place
    EXPECT_EQ(Find(bob, {.mValues = {}}), none);
    EXPECT_EQ(Find(bob, {.mRange = {1, 8}}), none);
    EXPECT_EQ(Find(bob, {.mRange = {0, 0}}), none);
    EXPECT_EQ(Find(bob, {.mQuery = CustomMatchMaking::kByDifficulty, .mValues = {0, 1}}), found);
    EXPECT_EQ(Find(bob, {.mQuery = CustomMatchMaking::kByDifficulty, .mValues = {0, 2}}), none);

    EXPECT_EQ(Host(ann, MatchMakingProtocol::kSetState, band, uint32_t(Gathering::kInGame)),
              qResult::kSuccess);
    EXPECT_EQ(Find(bob, {}), none);
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kSetState, band, uint32_t(Gathering::kBetweenGames)),
              qResult::kSuccess);
    EXPECT_EQ(Find(bob, {}), found);

    KelvaneGathering hidden = Band();
    hidden.mBase.mID = band;
    hidden.mIsPublic = false;
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kUpdateGathering, AnyGathering(KelvaneGathering::kType, hidden)),
              qResult::kSuccess);
    EXPECT_EQ(Find(bob, {}), none);

    AnyGathering invited; // but whoever knows its id finds it
    EXPECT_EQ(
        bob.Call(MatchMakingProtocol::kID, MatchMakingProtocol::kFindBySingleID, {nullptr, &invited}, band),
        qResult::kSuccess);
    EXPECT_TRUE(invited.Is(KelvaneGathering::kType));
}

TEST_F(BandLobby, KeepsTheBandOfAHostWhoConnectsAnew) {
    KelvaneGathering band = Band();
    band.mBase.mID = Publish(ann, band);
    TestVisitor again(server);
    EXPECT_EQ(again.Login("Ann", "Ann's password"), qResult::kSuccess);
    EXPECT_EQ(Find(bob, {}), std::vector<uint32_t>()) << "a game that was started again has no band";
    EXPECT_EQ(again.Call(MatchMakingProtocol::kID, MatchMakingProtocol::kUpdateGathering, {nullptr},
                         AnyGathering(KelvaneGathering::kType, band)),
              qResult::kSuccess);
    EXPECT_EQ(Find(bob, {}), std::vector<uint32_t>{band.mBase.mID});
}

TEST_F(BandLobby, ObeysOnlyTheHost) {
    const uint32_t band = Publish(ann, Band());
    KelvaneGathering stolen = Band();
    stolen.mBase.mID = band;
    const AnyGathering any(KelvaneGathering::kType, stolen);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kUpdateGathering, any), kAccessDenied);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kLaunchSession, band, String()), kAccessDenied);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kSetState, band, 2u), kAccessDenied);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kUnregisterGathering, band), kAccessDenied);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kParticipate, band + 1, String()), qResult::kInvalidArgument);

    stolen.mSession.SetContentSize(KelvaneGathering::kMaxDescription + 1);
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kUpdateGathering, AnyGathering(KelvaneGathering::kType, stolen)),
              qResult::kInvalidArgument);
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kRegisterGathering, AnyGathering("Gathering", Gathering())),
              qResult::kInvalidArgument);
}

TEST_F(BandLobby, CanBeTakenOverOnceTheHostHasLeft) {
    const uint32_t band = Publish(ann, Band());
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kParticipate, band, String()), qResult::kSuccess);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kParticipate, band, String()), qResult::kSuccess);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kUpdateSessionHost, band), kAccessDenied);
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kCancelParticipation, band, String()), qResult::kSuccess);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kUpdateSessionHost, band), qResult::kSuccess);
    EXPECT_EQ(Find(ann, {}), std::vector<uint32_t>{band});
}

TEST_F(BandLobby, ForgetsABandWithItsHost) {
    const uint32_t band = Publish(ann, Band());
    const uint32_t next = Publish(ann, Band());
    EXPECT_EQ(Find(bob, {}), std::vector<uint32_t>{next});
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kParticipate, band, String()), qResult::kInvalidArgument);
    ann.Await([&](CallContext& call) { return ann.mBackEnd->Logout(call); });
    EXPECT_EQ(Find(bob, {}), std::vector<uint32_t>());
}

// During a song, say. The others still invite friends to it, and can be reached.
TEST_F(BandLobby, KeepsTheBandOfAHostWhoHasLostTheServer) {
    KelvaneGathering band = Band();
    band.mBase.mID = Publish(ann, band);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kParticipate, band.mBase.mID, String()), qResult::kSuccess);
    const auto leave = [](TestPlayer& player) {
        player.Await([&](CallContext& call) { return player.mBackEnd->Logout(call); });
        player.mCredentials = nullptr;
    };
    leave(ann);
    EXPECT_EQ(Find(bob, {}), std::vector<uint32_t>());
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kFindBySingleID, band.mBase.mID), qResult::kInvalidArgument);
    EXPECT_NE(Publish(bob, band), band.mBase.mID) << "which is no band of his";
    leave(bob);
    EXPECT_EQ(bob.Login("Bob", "Bob's password"), qResult::kSuccess);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kParticipate, band.mBase.mID, String()), qResult::kSuccess);

    EXPECT_EQ(ann.Login("Ann", "Ann's password"), qResult::kSuccess);
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kSetState, band.mBase.mID, 2u), kAccessDenied)
        << "until the game speaks of the whole band";
    EXPECT_EQ(Publish(ann, band), band.mBase.mID);
    EXPECT_EQ(Find(bob, {}), std::vector<uint32_t>{band.mBase.mID});
    EXPECT_TRUE(server.mServer.GetLobby().mBands.AreTogether(ann.GetID(), bob.GetID()));
    EXPECT_NE(Publish(ann, Band()), band.mBase.mID);
    EXPECT_FALSE(server.mServer.GetLobby().mBands.AreTogether(ann.GetID(), bob.GetID()));
}

// Each has found the other's band.
TEST_F(BandLobby, LetsOnlyOneOfTwoSetOutForTheOther) {
    TestPlayer cid(server, "Cid");
    const uint32_t anns = Publish(ann, Band()), bobs = Publish(bob, Band()), cids = Publish(cid, Band());
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kParticipate, anns, String()), qResult::kSuccess);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kParticipate, anns, String()), qResult::kSuccess);
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kParticipate, bobs, String()), kAccessDenied);
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kParticipate, cids, String()), kAccessDenied);
    EXPECT_EQ(Host(cid, MatchMakingProtocol::kParticipate, bobs, String()), kAccessDenied);
    EXPECT_EQ(Find(ann, {}), std::vector<uint32_t>());
    EXPECT_EQ(Find(cid, {}), std::vector<uint32_t>{anns});

    EXPECT_EQ(Host(bob, MatchMakingProtocol::kCancelParticipation, anns, String()), qResult::kSuccess);
    EXPECT_EQ(Host(ann, MatchMakingProtocol::kParticipate, bobs, String()), qResult::kSuccess);
    stations.Run(60'000); // and is long there
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kParticipate, cids, String()), qResult::kSuccess);
}

TEST_F(BandLobby, TellsOnlyParticipantsWhereTheHostIs) {
    const auto ask = [&](qVector<StationURL>* urls) {
        return bob.Call(SecureConnectionProtocol::kID, SecureConnectionProtocol::kRequestURLs,
                        {nullptr, urls}, 0, ann.GetID());
    };
    qVector<ConnectionData> data;
    const auto askOtherwise = [&] {
        return bob.Call(SecureConnectionProtocol::kID, SecureConnectionProtocol::kRequestConnectionData,
                        {nullptr, &data}, 0, ann.GetID());
    };
    const uint32_t band = Publish(ann, Band());
    qVector<StationURL> urls;
    EXPECT_EQ(ask(&urls), kAccessDenied);
    EXPECT_EQ(askOtherwise(), kAccessDenied);
    EXPECT_EQ(Host(bob, MatchMakingProtocol::kParticipate, band, String()), qResult::kSuccess);
    ASSERT_EQ(ask(&urls), qResult::kSuccess);
    ASSERT_FALSE(urls.empty());
    for (const StationURL& url : urls) {
        EXPECT_EQ(url.GetInetAddress(), InetAddress(TestNetwork::AddressOf(ann.mStation), 9103))
            << url.GetURL();
        EXPECT_EQ(url.GetSQConnectionID(), ann.mCredentials->GetConnectionID());
    }
    EXPECT_EQ(urls.back().GetType(), StationURL::kPublic);
    EXPECT_EQ(askOtherwise(), qResult::kSuccess);
    EXPECT_EQ(data.size(), urls.size());
}

// Ann wants to reach Bob: the server has Bob probe her, so that both sides have sent something.
TEST_F(BandLobby, HasOthersProbeACaller) {
    std::optional<NATTraversalClient> anns, bobs;
    ann.At([&] { anns.emplace().Bind(ann.mCredentials.Get()); });
    bob.At([&] { bobs.emplace().Bind(bob.mCredentials.Get()); });
    EXPECT_EQ(anns->GetEchoURL().GetInetAddress(),
              InetAddress(TestNetwork::AddressOf(server.mServer.GetGateContext()), server.GetPort() + 1));

    int probes = 0;
    stations.mNetwork.mWatch = [&](const TestNetwork::Datagram& datagram) {
        probes += datagram.mFrom.GetAddress() == TestNetwork::AddressOf(bob.mStation) &&
                  datagram.mTo.GetAddress() == TestNetwork::AddressOf(ann.mStation);
        return true;
    };
    StationProbeList list;
    const auto probe = [&](uint32_t address, uint32_t connection) {
        StationURL url;
        url.SetInetAddress(InetAddress(address, 9103));
        url.SetSQConnectionID(connection);
        list.clear();
        list.emplace_back(StationContactInfo({&url, 1}));
        return ann.Await([&](CallContext& call) {
            return ConnectivityManager::GetInstance().ProbeStations(call, list, 5000);
        });
    };
    Host(ann, MatchMakingProtocol::kParticipate, Publish(bob, Band()), String());
    EXPECT_EQ(probe(TestNetwork::AddressOf(bob.mStation), bob.mCredentials->GetConnectionID()),
              qResult::kSuccess);
    EXPECT_TRUE(list.EveryoneReached());
    EXPECT_GT(probes, 1); // not only answers
    EXPECT_EQ(probe(TestNetwork::AddressOf(99), 99), qResult::kTimeout);

    stations.mNetwork.mWatch = nullptr;
    ann.At([&] { anns.reset(); });
    bob.At([&] { bobs.reset(); });
}

// Though the line was down the first time, for longer than the server and the probes try.
TEST_F(BandLobby, HasOthersProbeACallerWhoTriesAgain) {
    std::optional<NATTraversalClient> anns, bobs;
    ann.At([&] { anns.emplace().Bind(ann.mCredentials.Get()); });
    bob.At([&] { bobs.emplace().Bind(bob.mCredentials.Get()); });
    Host(ann, MatchMakingProtocol::kParticipate, Publish(bob, Band()), String());
    StationURL url;
    url.SetInetAddress(InetAddress(TestNetwork::AddressOf(bob.mStation), 9103));
    url.SetSQConnectionID(bob.mCredentials->GetConnectionID());
    StationProbeList list;
    const auto probe = [&] {
        list.clear();
        list.emplace_back(StationContactInfo({&url, 1}));
        return ann.Await([&](CallContext& call) {
            return ConnectivityManager::GetInstance().ProbeStations(call, list, 6000);
        });
    };
    stations.mNetwork.Cut(ann.mStation, bob.mStation);
    EXPECT_EQ(probe(), qResult::kTimeout);
    stations.mNetwork.Mend(ann.mStation, bob.mStation);
    EXPECT_EQ(probe(), qResult::kSuccess);

    ann.At([&] { anns.reset(); });
    bob.At([&] { bobs.reset(); });
}

// Whomever she names in her place; and only if they are in her band, for she learns their address by it.
TEST_F(BandLobby, HasOthersProbeNobodyButTheCaller) {
    std::optional<NATTraversalClient> anns, bobs;
    ann.At([&] { anns.emplace().Bind(ann.mCredentials.Get()); });
    bob.At([&] { bobs.emplace().Bind(bob.mCredentials.Get()); });
    std::set<uint32_t> probed;
    stations.mNetwork.mWatch = [&](const TestNetwork::Datagram& datagram) {
        if (datagram.mFrom.GetAddress() == TestNetwork::AddressOf(bob.mStation))
            probed.insert(datagram.mTo.GetAddress());
        return true;
    };
    StationURL url;
    url.SetSQConnectionID(bob.mCredentials->GetConnectionID());
    const auto ask = [&] {
        ann.At([&] {
            static_cast<NATRelayInterface&>(*anns).RelayProbeRequest(
                {&url, 1}, "prudp:/address=1.2.3.4;port=9103;SQCID=77");
        });
        stations.Run(2000);
    };
    ask();
    EXPECT_FALSE(probed.contains(TestNetwork::AddressOf(ann.mStation)));
    Host(bob, MatchMakingProtocol::kParticipate, Publish(ann, Band()), String());
    ask();
    EXPECT_TRUE(probed.contains(TestNetwork::AddressOf(ann.mStation)));
    EXPECT_FALSE(probed.contains(0x01020304));

    stations.mNetwork.mWatch = nullptr;
    ann.At([&] { anns.reset(); });
    bob.At([&] { bobs.reset(); });
}
