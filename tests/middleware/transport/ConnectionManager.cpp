// Connecting to stations by their URLs, finding their sessions, and getting to those behind an address
// translator.

#include "middleware/transport/ConnectionManager.h"

#include "middleware/transport/LANSessionDiscovery.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/TransportResult.h"
#include "tests/middleware/Stations.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

class Site : public EndPointEventHandler {
public:
    template <class Work> auto At(Work work) { return mStations.At(mStation, work); }

    explicit Site(Stations& stations, bool isRouted = false) : mStations(stations), mStation(stations.Add()) {
        At([&] {
            mNetwork.emplace();
            (*mNetwork)->GetTransport().StartListen(9103, nullptr, true, 0);
            mStream.emplace(Stream::kDO);
            mStream->StartListen(1);
            mManager.emplace(*this, true, isRouted);
            mManager->AttachStream(*mStream);
            mManager->SetAcceptConnections(true);
        });
    }
    ~Site() override {
        At([&] {
            mEndPoint = nullptr;
            mStream.reset();
            mManager.reset();
            mNetwork.reset();
        });
    }

    StationURL GetURL() const {
        StationURL url;
        url.SetInetAddress(InetAddress(TestNetwork::AddressOf(mStation), 9103));
        url.SetStreamID(1);
        return url;
    }

    // How the call ended, and after how many milliseconds.
    qResult Connect(std::span<const StationURL> urls, uint32_t timeout = 30000) {
        const Time start = Time::GetTime();
        EXPECT_TRUE(
            At([&] { return mManager->ConnectImpl(mCall, nullptr, nullptr, urls, &mEndPoint, timeout); }));
        mStations.RunUntil([&] { return mCall.CallIsComplete(); }, 100'000);
        mDuration = Time::GetTime() - start;
        return mCall.GetOutcome();
    }

    void Receive(EndPoint&, Buffer&) override { mReceived++; }
    void FaultDetection(EndPoint&, uint32_t) override {}
    void PeerDisconnected(EndPoint&) override { mLeft++; }

    Stations& mStations;
    const uint32_t mStation;
    std::optional<Network::Reference> mNetwork;
    std::optional<PRUDPStream> mStream;
    std::optional<ConnectionManager> mManager;
    CallContext mCall;
    Ref<EndPoint> mEndPoint;
    int64_t mDuration = 0;
    int mReceived = 0, mLeft = 0;
};

class Manager : public testing::Test {
protected:
    Stations stations;
    Site alice{stations}, bob{stations};
    const StationURL nowhere = "prudp:/address=10.0.0.99;port=9103;sid=1";
};

} // namespace

TEST_F(Manager, TakesTheFirstUrlThatLeadsToTheStation) {
    StationURL url = bob.GetURL();
    url.SetConnectionID(5);
    const StationURL urls[] = {nowhere, "udp:/address=10.0.0.2;port=9103;sid=1", url};
    EXPECT_TRUE(alice.Connect(urls));
    EXPECT_NEAR(double(alice.mDuration), 10000, 200); // a third of the time for each
    ASSERT_TRUE(alice.mEndPoint->IsConnected());
    EXPECT_EQ(alice.mEndPoint->GetConnectionID(), 5u);
    EXPECT_TRUE(alice.mStream->OpenEndPoint(5u) == alice.mEndPoint);

    alice.At([&] { alice.mEndPoint->_Send(MakeRef<Buffer>(), EndPoint::kReliable); });
    stations.Run(100);
    EXPECT_EQ(bob.mReceived, 1);

    EXPECT_TRUE(alice.At([&] { return alice.mManager->Disconnect(alice.mCall, alice.mEndPoint); }));
    EXPECT_FALSE(alice.mEndPoint);
    ASSERT_TRUE(stations.RunUntil([&] { return alice.mCall.CallIsComplete(); }, 5000));
    EXPECT_TRUE(alice.mCall.GetOutcome());
    EXPECT_EQ(bob.mLeft, 1);
}

TEST_F(Manager, FailsWhenNothingLeadsThere) {
    const StationURL urls[] = {nowhere, "prudp:/;;"};
    EXPECT_EQ(alice.Connect(urls, 4000), kConnectionFailure);
    EXPECT_EQ(alice.Connect({}), kConnectionFailure);
    EXPECT_FALSE(alice.mEndPoint);

    bob.mManager->SetAcceptConnections(false);
    const StationURL url = bob.GetURL();
    EXPECT_EQ(alice.Connect({&url, 1}, 4000), kConnectionFailure);

    // A disconnection that cannot start leaves the end point where it is.
    alice.mEndPoint = alice.At([&] { return alice.mManager->OpenEndPoint(url); });
    EXPECT_FALSE(alice.At([&] { return alice.mManager->Disconnect(alice.mCall, alice.mEndPoint); }));
    EXPECT_EQ(alice.mCall.GetOutcome(), kConnectionFailure);
    EXPECT_TRUE(alice.mEndPoint);
}

TEST_F(Manager, ForgetsACancelledConnection) {
    const auto queued = [&] {
        return alice.At([] { return Scheduler::GetInstance()->GetTotalQueueSize(); });
    };
    const uint32_t before = queued();
    for (const bool byCaller : {true, false}) {
        EXPECT_TRUE(
            alice.At([&] { return alice.mManager->Connect(alice.mCall, nowhere, &alice.mEndPoint, 30000); }));
        stations.Run(500);
        EXPECT_EQ(queued(), before + 1);
        if (byCaller)
            EXPECT_TRUE(alice.At([&] { return alice.mCall.Cancel(); }));
        else
            alice.At([&] { alice.mManager->Terminate(); });
        stations.Run(100);
        EXPECT_EQ(alice.mCall.GetState(), CallContext::CallCancelled);
        EXPECT_EQ(queued(), before);
        EXPECT_FALSE(alice.mEndPoint);
    }
    alice.At([&] { alice.mManager->Terminate(); });
    EXPECT_TRUE(alice.mManager->IsTerminated());
}

TEST_F(Manager, LetsAFilterDecide) {
    bob.mManager->RegisterConnectionFilter([](const Buffer& request, Buffer& reply, EndPoint&) {
        reply.AppendData("yes", 3);
        return request.GetContentSize() == 2;
    });
    const StationURL url = bob.GetURL();
    for (const uint32_t size : {1, 2}) {
        const auto request = MakeRef<Buffer>(), reply = MakeRef<Buffer>();
        request->SetContentSize(size);
        alice.At([&] {
            alice.mManager->ConnectImpl(alice.mCall, request, reply, {&url, 1}, &alice.mEndPoint, 4000);
        });
        ASSERT_TRUE(stations.RunUntil([&] { return alice.mCall.CallIsComplete(); }, 10000));
        EXPECT_EQ(bool(alice.mCall.GetOutcome()), size == 2);
        EXPECT_EQ(reply->GetContentSize(), size == 2 ? 3u : 0u);
    }
}

// ---- Sessions on the local network

namespace {

class Discovery : public Manager {
protected:
    struct Seeker {
        explicit Seeker(Site& site) : mSite(site) {
            site.At([&] {
                mDiscovery.emplace();
                mTable.RegisterSessionDiscovery(*mDiscovery, false);
                mTable.SetResultList(&mFound);
            });
        }
        ~Seeker() {
            mSite.At([&] { mDiscovery.reset(); });
        }
        Site& mSite;
        SessionDiscoveryTable mTable;
        qList<SessionDescription> mFound;
        std::optional<LANSessionDiscovery> mDiscovery;
    };

    size_t Probe() {
        seeker.mFound.clear();
        alice.At([&] { seeker.mDiscovery->ProbeSessions(); });
        stations.Run(100);
        return seeker.mFound.size();
    }

    Seeker seeker{alice}, host{bob};
};

} // namespace

TEST_F(Discovery, FindsWhoMastersASession) {
    SessionDescription& session = host.mTable.GetLocalSessionDescription();
    session.sessionName = "tonight";
    session.sessionID = 7;
    session.stationURL = "prudp:/address=192.168.0.1;port=9103;sid=1";
    EXPECT_EQ(Probe(), 0u);
    host.mTable.SetInSession(true);
    EXPECT_EQ(Probe(), 0u);
    host.mTable.SetMaster(true);
    ASSERT_EQ(Probe(), 1u);
    const SessionDescription& found = seeker.mFound.front();
    EXPECT_EQ(found.sessionName, "tonight");
    EXPECT_EQ(found.discoveryType, "LAN");
    // At the address where it was seen.
    EXPECT_EQ(StationURL(*found.stationURL).GetInetAddress(), bob.GetURL().GetInetAddress());

    session.stationURL = "prudp:/address=example.invalid";
    EXPECT_EQ(Probe(), 0u);
    session.stationURL = "prudp:/";
    EXPECT_EQ(Probe(), 1u);
    host.mTable.GetLocalSessionDescription().SetAttribute("long", String(127, 'x'));
    for (int i = 0; i < 10; i++) session.SetAttribute(Format("long %d", i), String(127, 'x'));
    EXPECT_EQ(Probe(), 0u); // its answer fits no datagram, and everything goes on
    alice.Connect({});
    const StationURL url = bob.GetURL();
    EXPECT_TRUE(alice.Connect({&url, 1}));
}

TEST_F(Discovery, NeedsTheSameKey) {
    host.mTable.SetInSession(true);
    host.mTable.SetMaster(true);
    host.mTable.GetLocalSessionDescription().stationURL = "prudp:/";
    EXPECT_EQ(Probe(), 1u);
    bob.At([&] { host.mDiscovery.reset(); });
    LANSessionDiscovery::SetDiscoveryKey("another");
    bob.At([&] {
        host.mDiscovery.emplace();
        host.mTable.RegisterSessionDiscovery(*host.mDiscovery, true);
    });
    EXPECT_EQ(Probe(), 0u);
    LANSessionDiscovery::SetDiscoveryKey("");
}

// ---- Address translators

namespace {

// The lobby's part: asks every station to probe the one that wants it.
class Relay : public NATRelayInterface {
public:
    Relay(Site& site, Relay* other) : mSite(site), mOther(other) {
        site.At([&] { (*site.mNetwork)->GetNATTraversalEngine().RegisterRelay(*this); });
        if (other) other->mOther = this;
    }
    ~Relay() override {
        mSite.At([&] { (*mSite.mNetwork)->GetNATTraversalEngine().UnregisterRelay(); });
    }
    void RelayProbeRequest(std::span<const StationURL>) override {
        mOther->mSite.At([&] { mOther->RequestProbe(mURL); });
    }
    void RelayProbeRequest(std::span<const StationURL>, const StationURL&) override {}

    Site& mSite;
    Relay* mOther;
    StationURL mURL; // at which others see this station
};

} // namespace

TEST_F(Manager, ReachesAStationBehindATranslator) {
    const uint32_t publicAddress = 0x01020304;
    stations.mNetwork.Translate(bob.mStation, publicAddress);
    Relay aliceRelay(alice, nullptr), bobRelay(bob, &aliceRelay);
    const auto engine = [](Site& site) -> NATTraversalEngine& {
        return (*site.mNetwork)->GetNATTraversalEngine();
    };
    engine(alice).SetLocalCID(1);
    engine(bob).SetLocalCID(2);
    aliceRelay.mURL = alice.GetURL();
    aliceRelay.mURL.SetSQConnectionID(1);

    // What the lobby knows of Bob: the translator's address, and a port that is not the one Alice will see.
    const StationURL url = "prudp:/address=1.2.3.4;port=39999;sid=1;type=3;SQCID=2";
    ASSERT_TRUE(alice.Connect({&url, 1}));
    EXPECT_LT(alice.mDuration, 2000);
    EXPECT_EQ(alice.mEndPoint->GetURL().GetPortNumber(), 40000);
    stations.Run(1000);
    EXPECT_LT(alice.At([&] { return engine(alice).GetURLPingTime(url); }), 10u);

    StationProbeList probes;
    probes.emplace_back(StationContactInfo({&url, 1}));
    alice.At([&] { probes.Update(); });
    EXPECT_TRUE(probes.EveryoneReached());
    EXPECT_EQ(probes.front().GetBestURL().GetPortNumber(), 40000);
}

TEST_F(Manager, ProbesAStationTenTimes) {
    Relay aliceRelay(alice, nullptr), bobRelay(bob, &aliceRelay);
    const StationURL url = "prudp:/address=10.0.0.99;port=3074;SQCID=2";
    NATTraversalEngine& engine = (*alice.mNetwork)->GetNATTraversalEngine();
    std::vector<size_t> sizes;
    stations.mNetwork.mWatch = [&](const TestNetwork::Datagram& datagram) {
        sizes.push_back(datagram.mContent.size());
        return true;
    };
    alice.At([&] {
        EXPECT_TRUE(engine.PrepareNATTraversal(url));
        EXPECT_FALSE(engine.AddURLToProbe(url, false));                        // it is there
        EXPECT_FALSE(engine.PrepareNATTraversal(StationURL("prudp:/port=1"))); // the lobby does not know it
    });
    stations.Run(5000);
    EXPECT_EQ(sizes.size(), 0u); // nobody could tell who asks
    engine.SetLocalCID(1);
    stations.Run(10000);
    EXPECT_EQ(sizes, std::vector<size_t>(10, 11 + 13)); // each in a packet of its own
    EXPECT_EQ(alice.At([&] { return engine.GetURLPingTime(url); }), kNoPingTime);
}
