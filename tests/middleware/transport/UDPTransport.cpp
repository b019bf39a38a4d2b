// The transport beneath the streams: ports, datagrams, relays and the network that it can pretend to be on.

#include "middleware/transport/UDPTransport.h"

#include "middleware/runtime/Checksum.h"
#include "middleware/transport/HighLevelStream.h"
#include "middleware/transport/Network.h"
#include "middleware/transport/TransportSignatureGenerator.h"
#include "tests/middleware/Party.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

constexpr uint16_t kPort = 9103;

Ref<Buffer> BufferOf(std::size_t size, uint8_t value = 'x') {
    const std::vector<uint8_t> bytes(size, value);
    return MakeRef<Buffer>(std::span(bytes));
}

// A station with a stream of single messages, and the sizes of those that it was sent.
class Site {
    class Listener : public HighLevelStream {
    public:
        explicit Listener(Site& site, Type type) : HighLevelStream(type, 1), mSite(site) {}

    private:
        void ReceiveIncomingMsg(const StationURL& from, Buffer& message, uint16_t) override {
            mSite.mFrom = from.GetInetAddress();
            mSite.mReceived.push_back(message.GetContentSize());
        }
        Site& mSite;
    };

public:
    template <class Work> auto At(Work work) { return mStations.At(mStation, work); }

    explicit Site(Stations& stations, Stream::Type type = Stream::kDO)
        : mStations(stations), mStation(stations.Add()) {
        At([&] {
            mNetwork.emplace();
            Transport().StartListen(kPort, nullptr, true, 0);
            mStream.emplace(*this, type);
        });
    }
    ~Site() {
        At([&] {
            mStream.reset();
            mNetwork.reset();
        });
    }

    RootTransport& Transport() { return (*mNetwork)->GetTransport(); }
    InetAddress GetAddress() const { return InetAddress(TestNetwork::AddressOf(mStation), kPort); }

    bool Send(const Site& to, Ref<Buffer> message) {
        StationURL url;
        url.SetInetAddress(to.GetAddress());
        url.SetStreamID(1);
        return At([&] { return mStream->Send(url, message); });
    }
    // Without delivering it at once, so that others may join it.
    void Queue(const Site& to, std::size_t size) {
        auto packet = MakeRef<PacketOut>(nullptr, Packet::USER, 0, BufferOf(size));
        packet->address = to.GetAddress();
        At([&] { Transport().Send(kPort, mStream->GetType(), 1, 1, *packet, true); });
    }

    Stations& mStations;
    const uint32_t mStation;
    std::optional<Network::Reference> mNetwork;
    std::optional<Listener> mStream;
    std::vector<std::size_t> mReceived;
    InetAddress mFrom;
};

using Sizes = std::vector<std::size_t>;

class Transport : public testing::Test {
protected:
    Transport() {
        stations.mNetwork.mWatch = [this](TestNetwork::Datagram& datagram) {
            sent.push_back(datagram);
            return true;
        };
    }
    Stations stations;
    Site alice{stations}, bob{stations}, carol{stations};
    std::vector<TestNetwork::Datagram> sent;
};

// ---- Ports

TEST_F(Transport, OpensAPortUntilItsLastListenerStops) {
    alice.At([&] {
        RootTransport& transport = alice.Transport();
        Network& network = *Network::GetInstance();
        uint16_t port = 0;
        EXPECT_TRUE(transport.StartListen(0, &port, false, 0));
        EXPECT_EQ(port, kPort); // the one that is there
        EXPECT_TRUE(transport.StartListen(0, &port, true, 1));
        EXPECT_EQ(port, 9104); // another kind of traffic
        EXPECT_EQ(transport.GetDefaultLocalPort(), 9104);
        EXPECT_EQ(network.GetLocalURLs().size(), 2u);
        EXPECT_TRUE(transport.StartListen(9200, nullptr, false, 0));
        EXPECT_TRUE(transport.StartListen(9201, nullptr, false, 0));
        EXPECT_FALSE(transport.StartListen(9202, nullptr, false, 0)); // the fifth

        EXPECT_TRUE(transport.StopListen(9104));
        EXPECT_EQ(transport.GetDefaultLocalPort(), kPort);
        EXPECT_EQ(network.GetLocalURLs().size(), 1u);
        EXPECT_EQ(network.GetLocalURLs()[0].GetURL(), "prudp:/address=10.0.0.1;port=9103");
        EXPECT_TRUE(transport.StopListen(kPort));
        EXPECT_EQ(transport.GetNbListeningPorts(), 3u);
        EXPECT_TRUE(transport.StopListen(kPort));
        EXPECT_FALSE(transport.StopListen(kPort));
    });
}

// ---- Datagrams

TEST_F(Transport, LetsPacketsForOnePeerShareADatagram) {
    const auto enable = [] { Stream::GetSettings(Stream::kDO).bundling.Enable(0); };
    for (Site* site : {&alice, &bob, &carol}) site->At(enable);
    alice.Queue(bob, 400);
    alice.Queue(carol, 1);
    alice.Queue(bob, 300);
    alice.Queue(bob, 300); // one too many
    stations.Run(5);
    EXPECT_EQ(sent.size(), 3u);
    EXPECT_EQ(sent[0].mContent.size(), 400u + 300 + 2 * 13);
    EXPECT_EQ(bob.mReceived, (Sizes{400, 300, 300}));
    EXPECT_EQ(carol.mReceived, Sizes{1});
}

TEST_F(Transport, DropsWhatFitsNoDatagramAndGoesOn) {
    EXPECT_TRUE(alice.Send(bob, BufferOf(989)));
    EXPECT_TRUE(alice.Send(bob, BufferOf(990)));
    EXPECT_TRUE(alice.Send(bob, BufferOf(3)));
    stations.Run(5);
    EXPECT_EQ(bob.mReceived, (Sizes{989, 3}));
    EXPECT_EQ(sent[0].mContent.size(), 1000u);
}

TEST_F(Transport, ReadsADatagramUpToTheFirstBadPacket) {
    alice.At([] { Stream::GetSettings(Stream::kDO).bundling.Enable(0); });
    for (const std::size_t size : {10, 20, 30}) alice.Queue(bob, size);
    stations.mNetwork.mWatch = [](TestNetwork::Datagram& datagram) {
        datagram.mContent[10 + 13 + 5]++;
        return true;
    };
    stations.Run(5);
    EXPECT_EQ(bob.mReceived, Sizes{10});
}

TEST_F(Transport, SendsABareDatagramAlone) {
    const InetAddress here(0x0B000001, 80);
    ASSERT_TRUE(stations.mNetwork.Listen(here));
    alice.At([&] {
        EXPECT_TRUE(alice.Transport().Send("udp:/address=11.0.0.1;port=80", BufferOf(3, 'a')));
        EXPECT_FALSE(alice.Transport().Send("prudp:/address=11.0.0.1;port=80", BufferOf(3)));
    });
    stations.Run(5);
    const auto datagram = stations.mNetwork.Receive(here);
    ASSERT_TRUE(datagram);
    EXPECT_EQ(datagram->mContent, std::vector<uint8_t>(3, 'a'));
}

TEST(LobbyStreams, AreCompressedAndEnciphered) {
    Stations stations;
    Site alice(stations, Stream::kSQSecure), bob(stations, Stream::kSQSecure);
    std::size_t size = 0;
    stations.mNetwork.mWatch = [&](const TestNetwork::Datagram& datagram) {
        size = datagram.mContent.size();
        return true;
    };
    EXPECT_TRUE(alice.Send(bob, BufferOf(900)));
    stations.Run(5);
    EXPECT_EQ(bob.mReceived, Sizes{900});
    EXPECT_LT(size, 60u);
}

// ---- Relays

TEST_F(Transport, ReachesAStationByWayOfAnother) {
    const auto trust = [](Site& site, std::vector<InetAddress> stations) {
        site.At([&] {
            site.Transport().GetRouter().EnableRouting(true);
            site.Transport().GetRouter().SetTrust([stations](const InetAddress& station) {
                return std::find(stations.begin(), stations.end(), station) != stations.end();
            });
        });
    };
    trust(alice, {carol.GetAddress()});
    trust(bob, {carol.GetAddress()});
    trust(carol, {alice.GetAddress()});
    stations.mNetwork.Cut(alice.mStation, bob.mStation);
    Router& router = alice.Transport().GetRouter();
    EXPECT_FALSE(router.AddRelay(bob.GetAddress(), bob.GetAddress(), true));
    EXPECT_TRUE(router.AddRelay(bob.GetAddress(), carol.GetAddress(), false));
    EXPECT_FALSE(router.AddRelay(bob.GetAddress(), alice.GetAddress(), false));

    alice.Send(bob, BufferOf(971)); // the longest that leaves room for the way
    alice.Send(bob, BufferOf(972));
    stations.Run(10);
    EXPECT_TRUE(bob.mReceived.empty()); // Carol has no connection with Bob

    trust(carol, {alice.GetAddress(), bob.GetAddress()});
    alice.Send(bob, BufferOf(971));
    stations.Run(10);
    EXPECT_EQ(bob.mReceived, Sizes{971});
    EXPECT_EQ(bob.mFrom, alice.GetAddress());
    bob.Send(alice, BufferOf(5)); // goes back as it came
    stations.Run(10);
    EXPECT_EQ(alice.mReceived, Sizes{5});
}

TEST_F(Transport, KnowsRoutedStationsByANumber) {
    const auto trustAll = [](Site& site) {
        site.At([&] {
            site.Transport().GetRouter().EnableRouting(true);
            site.Transport().GetRouter().SetTrust([](const InetAddress&) { return true; });
        });
    };
    for (Site* site : {&alice, &bob, &carol}) trustAll(*site);
    Router& relay = carol.Transport().GetRouter();
    relay.ConstructAndAssociateRoutingAddress(7, bob.GetAddress());
    const InetAddress known = relay.ConstructAndAssociateRoutingAddress(8, alice.GetAddress());
    EXPECT_TRUE(known.GetAddressText() == "255.0.0.0");
    EXPECT_EQ(known.GetPortNumber(), 8);

    const InetAddress bobs(known.GetAddress(), 7);
    alice.Transport().GetRouter().AddRelay(bobs, carol.GetAddress(), false);
    auto packet = MakeRef<PacketOut>(nullptr, Packet::USER, 0, BufferOf(9));
    packet->address = bobs;
    alice.At([&] { alice.Transport().Send(kPort, Stream::kDO, 1, 1, *packet, false); });
    stations.Run(10);
    EXPECT_EQ(bob.mReceived, Sizes{9});
    EXPECT_EQ(bob.mFrom, known);
}

// ---- The emulator

TEST_F(Transport, CanBeSlowAndForgetful) {
    struct Case {
        const char* name;
        bool outgoing;
        uint32_t bandwidth, latency, jitter;
        float loss;
        std::vector<int> arrivals; // of five datagrams of 100 bytes, by milliseconds
    };
    const Case cases[] = {
        {"as it is", true, EmulationDevice::kUnlimited, 0, 0, 0, {1, 1, 1, 1, 1}},
        {"unlimited", true, 0, 0, 0, 0, {1, 1, 1, 1, 1}},
        {"slow", true, 8000, 50, 0, 0, {50, 150, 250, 350, 450}},
        {"slow to hear", false, EmulationDevice::kUnlimited, 50, 0, 0, {51, 51, 51, 51, 51}},
        {"deaf", false, EmulationDevice::kUnlimited, 0, 0, 1, {}},
    };
    for (const Case& c : cases) {
        Stations world;
        Site from(world), to(world);
        EmulationDevice& device = c.outgoing ? from.Transport().GetOutputEmulationDevice()
                                             : to.Transport().GetInputEmulationDevice();
        device.Enable();
        device.SetBandwidth(c.bandwidth);
        device.SetLatency(c.latency);
        device.SetJitter(c.jitter);
        device.SetPacketDropProbability(c.loss);
        for (int i = 0; i < 5; i++) from.Send(to, BufferOf(89));
        std::vector<int> arrivals;
        for (int ms = 1; ms <= 1000; ms++) {
            world.Run(1);
            arrivals.resize(to.mReceived.size(), ms);
        }
        EXPECT_EQ(arrivals, c.arrivals) << c.name;
    }
}

TEST(Histories, RepeatFromTheirSeed) {
    const auto play = [](uint32_t seed) {
        Stations stations(seed);
        stations.mNetwork.mLoss = 0.1f;
        stations.mNetwork.mDelay = 20;
        stations.mNetwork.mJitter = 30;
        Party alice(stations), bob(stations);
        alice.Connect(bob);
        stations.RunUntil([&] { return alice.mResult.has_value(); }, 30000);
        for (int i = 0; i < 20; i++) alice.Send(std::string(std::size_t(i) * 300, 'x'));
        stations.RunUntil([&] { return bob.mReceived.size() == 20; }, 60000);
        return stations.mNetwork.GetHistory();
    };
    EXPECT_EQ(play(5), play(5));
    EXPECT_NE(play(5), play(6));
}

// ---- Signatures

TEST(Signatures, TellAddressesAndProcessesApart) {
    const TransportSignatureGenerator here, elsewhere;
    const uint32_t signature = here.ComputeSourceSignature(0x0A000002, kPort);
    EXPECT_EQ(here.ComputeSourceSignature(0x0A000002, kPort), signature);
    EXPECT_NE(here.ComputeSourceSignature(0x0A000003, kPort), signature);
    EXPECT_NE(here.ComputeSourceSignature(0x0A000002, kPort + 1), signature);
    EXPECT_NE(elsewhere.ComputeSourceSignature(0x0A000002, kPort), signature);
}

} // namespace
