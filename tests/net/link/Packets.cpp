// Packets between the consoles of a session, and what each learns of the others' leaving.

#include "core/Msg.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"
#include "net/link/MessageBroker.h"
#include "net/link/NetworkEmulator.h"
#include "net/link/NimbrelSession.h"
#include "tests/middleware/Stations.h"

#include <gtest/gtest.h>

#include <string>

using namespace Nimbrel;

namespace {

class Console {
public:
    template <class Work> auto At(Work work) { return mStations.At(mStation, work); }

    explicit Console(Stations& stations, Console* host = nullptr)
        : mStations(stations), mStation(stations.Add()) {
        At([&] {
            mNetwork.emplace();
            mPackets.emplace();
            mSession.emplace(host ? NimbrelSession::kToJoin : NimbrelSession::kOwn);
        });
        if (host) Join(*host);
    }
    ~Console() {
        if (mSession) Leave();
        At([&] {
            mPackets.reset();
            mNetwork.reset();
        });
    }

    void Leave() {
        At([&] { mSession->Leave(); });
        EXPECT_TRUE(mStations.RunUntil([&] { return mSession->HasLeft(); }, 20000));
        At([&] { mSession.reset(); });
    }

    uint32_t ID() {
        return At([] { return Station::GetLocalStation().GetDOID(); });
    }
    void Send(Console& to, const std::string& text, MessageBroker::Way way = MessageBroker::kReliable) {
        SendTo(Station::ConvertIDToDOHandle(to.ID()), text, way);
    }
    void SendTo(DOHandle station, const std::string& text, MessageBroker::Way way) {
        const Buffer packet(std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
        At([&] { MessageBroker::Send(station, packet, way, false); });
    }
    std::string Received() { // "1:hello 2:you "
        std::string all;
        for (const PacketQueue::Packet& packet : mPackets->TakeAll())
            all += std::to_string(packet.mSender) + ":" +
                   std::string(packet.mContent.GetContent().begin(), packet.mContent.GetContent().end()) +
                   " ";
        return all;
    }

    Stations& mStations;
    const uint32_t mStation;
    std::optional<Network::Reference> mNetwork;
    std::optional<PacketQueue> mPackets;
    std::optional<NimbrelSession> mSession;

private:
    void Join(Console& host) {
        StationURL url;
        url.SetInetAddress(InetAddress(TestNetwork::AddressOf(host.mStation), 9103));
        CallContext call;
        ASSERT_TRUE(At([&] { return Nimbrel::Session::JoinSessionImpl(call, {&url, 1}); }));
        mStations.RunUntil([&] { return call.CallIsComplete(); }, 30000);
        EXPECT_EQ(call.GetState(), CallContext::CallSuccess);
    }
};

} // namespace

TEST(Packets, ReachTheOneTheyAreFor) {
    Stations stations;
    Console alice(stations), bob(stations, &alice), carol(stations, &alice);
    stations.Run(1000);
    alice.Send(bob, "hello");
    bob.Send(alice, "you");
    carol.Send(bob, std::string(20000, 'x'));
    bob.Send(carol, "all", MessageBroker::kUnreliable);
    stations.Run(2000);
    EXPECT_EQ(alice.Received(), "2:you ");
    EXPECT_EQ(bob.Received(), "1:hello 3:" + std::string(20000, 'x') + " ");
    EXPECT_EQ(carol.Received(), "2:all ");
}

TEST(Packets, AreDroppedWhenALaterOneHasOvertakenThem) {
    Stations stations(3);
    Console alice(stations), bob(stations, &alice);
    stations.Run(1000);
    stations.mNetwork.mJitter = 100;
    constexpr int kSent = 50;
    for (int i = 0; i < kSent; i++) {
        alice.Send(bob, std::string(1, char(' ' + i)), MessageBroker::kUnreliable);
        stations.Run(5);
    }
    stations.Run(1000);
    const auto received = bob.mPackets->TakeAll();
    EXPECT_GT(received.size(), 5u);
    EXPECT_LT(received.size(), size_t(kSent));
    EXPECT_TRUE(std::ranges::is_sorted(received, {},
                                       [](const auto& packet) { return *packet.mContent.GetContentPtr(); }));
}

TEST(Packets, GetLostForAsLongAsTheEmulatorSaysSo) {
    Stations stations;
    ::NetworkEmulator emulator;
    Console alice(stations), bob(stations, &alice);
    stations.Run(1000);
    const auto tell = [&](const ::Message& message) {
        alice.At([&] { emulator.Send(message); });
        alice.Send(bob, message->Sym(1).Str(), MessageBroker::kUnreliable);
        stations.Run(500);
    };
    tell(::Message("set_dropprob", 0, 100));
    tell(::Message("enable"));
    tell(::Message("disable"));
    EXPECT_EQ(bob.Received(), "1:set_dropprob 1:disable ");
}

TEST(Packets, OfWhoeverSendsTooMuchEndTheConnection) {
    Stations stations;
    Console alice(stations), bob(stations, &alice);
    stations.Run(1000);
    for (int i = 0; i < 5000; i++) {
        bob.Send(alice, "flood");
        if (i % 100 == 0) stations.Run(500);
    }
    stations.Run(5000);
    EXPECT_EQ(alice.mPackets->TakeAll().size(), 4096u);
    EXPECT_EQ(alice.mSession->TakeDepartedStations(), std::vector<unsigned>{2});
}

TEST(Packets, TellWhenOthersLeave) {
    Stations stations;
    Console alice(stations), bob(stations, &alice), carol(stations, &alice);
    stations.Run(1000);
    alice.Leave();
    stations.Run(3000);
    EXPECT_EQ(bob.mSession->TakeDepartedStations(), std::vector<unsigned>{1});
    EXPECT_NE(bob.mSession->HasHostLeft(), carol.mSession->HasHostLeft());
    EXPECT_FALSE(bob.mSession->HasHostLeft()); // it is told once
}
