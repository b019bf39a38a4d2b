// Connections between stations, over a network that loses, delays and reorders, and with peers that lie.

#include "middleware/transport/TransportResult.h"
#include "tests/middleware/Party.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

class Connections : public testing::Test {
protected:
    Connections() {
        stations.mNetwork.mWatch = [this](TestNetwork::Datagram& datagram) {
            const Ref<PacketIn> packet = Read(datagram);
            const bool isAlice = datagram.mFrom.GetAddress() == TestNetwork::AddressOf(alice.mStation);
            if (isAlice) mLastOfAlice = datagram;
            return !mFilter || mFilter(*packet, isAlice);
        };
    }

    static Ref<PacketIn> Read(const TestNetwork::Datagram& datagram) {
        ByteStream stream(MakeRef<Buffer>(std::span(datagram.mContent)));
        auto packet = MakeRef<PacketIn>();
        EXPECT_TRUE(packet->Unpack(stream));
        return packet;
    }

    // Bob gets a packet like the last one from Alice's station, but for what the test changes: all that a
    // hostile station can do once it is connected.
    template <class Change> void Forge(Change change) {
        TestNetwork::Datagram datagram = mLastOfAlice;
        auto packet = MakeRef<PacketOut>(nullptr, Packet::DATA, 0);
        static_cast<Packet&>(*packet) = *Read(datagram);
        packet->payload = nullptr;
        change(*packet);
        ByteStream stream;
        packet->Pack(stream);
        const auto content = stream.GetBuffer().GetContent();
        datagram.mContent.assign(content.begin(), content.end());
        const auto filter = std::exchange(mFilter, nullptr);
        stations.mNetwork.Send(datagram);
        mFilter = filter;
        stations.Run(10);
    }

    bool Connect() {
        return alice.Connect(bob, "alice") &&
               stations.RunUntil([&] { return alice.mResult.has_value(); }, 40000) && *alice.mResult;
    }
    bool BobHears(size_t messages, uint32_t milliseconds = 1000) {
        return stations.RunUntil([&] { return bob.mReceived.size() == messages; }, milliseconds);
    }

    Stations stations;
    Party alice{stations}, bob{stations};
    std::function<bool(const PacketIn&, bool isFromAlice)> mFilter; // which packets arrive
    TestNetwork::Datagram mLastOfAlice;
};

std::vector<std::string> Numbers(int from, int to) {
    std::vector<std::string> numbers;
    for (int i = from; i < to; i++) numbers.push_back(std::to_string(i));
    return numbers;
}

} // namespace

// ---- Connecting

TEST_F(Connections, AreMadeByBothSides) {
    EXPECT_TRUE(alice.Connect(bob, "alice"));
    EXPECT_TRUE(alice.mEndPoint->IsConnecting());
    EXPECT_FALSE(alice.Connect(bob));
    ASSERT_TRUE(stations.RunUntil([&] { return alice.mEndPoint->IsConnected(); }, 1000));
    EXPECT_EQ(TextOf(*alice.mReply), "");
    EXPECT_FALSE(alice.mEndPoint->PeerIsConnected());
    EXPECT_TRUE(bob.mEndPoint->IsNotConnected());
    EXPECT_TRUE(bob.mEndPoint->PeerIsConnected());

    alice.Send("hello");
    bob.Send("hello yourself");
    stations.Run(100);
    EXPECT_EQ(bob.mReceived, std::vector<std::string>{"hello"});
    EXPECT_EQ(alice.mReceived, std::vector<std::string>{"hello yourself"});

    // And back, over the same end point.
    const Ref<EndPoint> endPoint = bob.mEndPoint;
    EXPECT_TRUE(bob.Connect(alice, "bob"));
    EXPECT_TRUE(bob.mEndPoint == endPoint);
    ASSERT_TRUE(stations.RunUntil([&] { return bob.mEndPoint->IsConnected(); }, 1000));
    EXPECT_TRUE(alice.mEndPoint->PeerIsConnected());
    alice.Send("again");
    EXPECT_TRUE(BobHears(2));
}

TEST_F(Connections, TellTheAnswerToTheRequest) {
    // The peer is asked once, and its answer arrives although the first one is lost.
    int answers = 0;
    mFilter = [&](const PacketIn& packet, bool isFromAlice) {
        return isFromAlice || packet.GetType() != Packet::CONNECT || ++answers > 2;
    };
    ASSERT_TRUE(Connect());
    EXPECT_EQ(TextOf(*alice.mReply), "welcome alice");
    EXPECT_EQ(bob.mLog, "asked ");
}

TEST_F(Connections, AreRefusedWithoutAWord) {
    alice.Connect(bob, "no", 3000);
    stations.Run(2900);
    EXPECT_TRUE(alice.mEndPoint->IsConnecting());
    stations.Run(2000);
    EXPECT_EQ(alice.mResult, kNotCompleted);
    EXPECT_TRUE(alice.mEndPoint->IsNotConnected());
    EXPECT_EQ(alice.Send("x"), kConnectionFailure);
}

// Whoever asked and was let in would never be heard of again.
TEST_F(Connections, AreNotAskedForWithARequestThatIsOutOfTurn) {
    mFilter = [](const PacketIn& packet, bool) { return packet.GetType() != Packet::CONNECT; };
    alice.Connect(bob, "alice");
    stations.Run(100);
    ASSERT_EQ(Read(mLastOfAlice)->GetType(), Packet::CONNECT);
    for (const int shift : {-1, 300})
        Forge([shift](Packet& packet) { packet.sequenceID = packet.sequenceID + shift; });
    EXPECT_EQ(bob.mLog, "");
    mFilter = nullptr;
    EXPECT_TRUE(stations.RunUntil([&] { return alice.mEndPoint->IsConnected(); }, 5000));
    EXPECT_EQ(bob.mLog, "asked ");
}

TEST_F(Connections, AreAskedForAtGrowingIntervals) {
    std::vector<int> times;
    const Time start = Time::GetTime();
    mFilter = [&](const PacketIn&, bool) {
        times.push_back(int(Time::GetTime() - start));
        return false;
    };
    alice.Connect(bob, "alice", 3200);
    stations.Run(10000);
    ASSERT_EQ(times.size(), 5u); // after 312, 625, 937 and 1250 ms more; the timers tell 25 ms apart
    for (int expected = 0, i = 0; i < 5; expected += 312 * ++i)
        EXPECT_NEAR(times[i], expected + 15 * i, 15 * i + 2);
    EXPECT_EQ(alice.mResult, kNotCompleted);
}

TEST_F(Connections, CanBeTriedAgain) {
    mFilter = [](const PacketIn& packet, bool isFromAlice) {
        return isFromAlice || packet.GetType() == Packet::SYN;
    };
    EXPECT_FALSE(Connect()); // Bob has accepted, and nobody knows
    mFilter = nullptr;
    ASSERT_TRUE(Connect());
    alice.Send("x");
    EXPECT_TRUE(BobHears(1));
}

TEST_F(Connections, WaitForTheirEnd) {
    const auto endPoint = alice.At([&] { return alice.mStream->OpenEndPoint(bob.GetURL()); });
    EXPECT_TRUE(endPoint->_Connect(nullptr, nullptr, nullptr, 5000));
    EXPECT_TRUE(endPoint->IsConnected());
    EXPECT_TRUE(endPoint->_Disconnect(nullptr, 5000));
    EXPECT_TRUE(endPoint->IsNotConnected());
    EXPECT_EQ(bob.mLog, "asked left ");

    stations.mNetwork.Cut(alice.mStation, bob.mStation);
    const Time start = Time::GetTime();
    EXPECT_EQ(endPoint->_Connect(nullptr, nullptr, nullptr, 5000), kNotInTime);
    EXPECT_NEAR(double(Time::GetTime() - start), 5000, 100);
    EXPECT_TRUE(endPoint->IsNotConnected());
}

// ---- Messages

TEST_F(Connections, CarryMessagesWholeOnceAndInOrder) {
    stations.mNetwork.mLoss = 0.2f;
    stations.mNetwork.mDelay = 50;
    stations.mNetwork.mJitter = 100;
    ASSERT_TRUE(Connect());

    std::vector<std::string> sent;
    for (size_t size : {1, 962, 963, 964, 1926, 1927, 100'000, 0, 5, 300 * 963, 7}) {
        std::string message(size, 0);
        for (size_t i = 0; i < size; i++) message[i] = char(i * 7 + sent.size() + i / 963);
        ASSERT_TRUE(alice.Send(message));
        sent.push_back(message);
    }
    ASSERT_TRUE(BobHears(sent.size(), 600'000));
    stations.Run(5000);
    EXPECT_EQ(bob.mReceived, sent);
}

// Ten a second, as a player has them during a song.
TEST_F(Connections, KeepUpOnABadLineWithAWideWindow) {
    for (Party* party : {&alice, &bob}) party->At([] { Stream::GetSettings(Stream::kDO).windowSize = 128; });
    ASSERT_TRUE(Connect());
    stations.mNetwork.mLoss = 0.2f;
    stations.mNetwork.mDelay = 100;
    size_t behind = 0;
    for (size_t sent = 1; sent <= 900; sent++) {
        alice.Send("hit");
        stations.Run(100);
        behind = std::max(behind, sent - bob.mReceived.size());
    }
    EXPECT_LT(behind, 50u);
    EXPECT_TRUE(BobHears(900, 5000));
}

TEST_F(Connections, GoOnPastTheLastSequenceId) {
    ASSERT_TRUE(Connect());
    constexpr int kBefore = 65400, kAfter = 65700;
    for (int i = 0; i < kBefore; i++) ASSERT_TRUE(alice.Send(std::to_string(i)));
    ASSERT_TRUE(BobHears(kBefore, 100'000));
    stations.mNetwork.mLoss = 0.2f;
    stations.mNetwork.mDelay = 50;
    stations.mNetwork.mJitter = 100;
    for (int i = kBefore; i < kAfter; i++) ASSERT_TRUE(alice.Send(std::to_string(i)));
    ASSERT_TRUE(BobHears(kAfter, 1'000'000));
    EXPECT_EQ(bob.mReceived, Numbers(0, kAfter));
}

TEST_F(Connections, SendUnreliableMessagesOnce) {
    ASSERT_TRUE(Connect());
    EXPECT_EQ(alice.Send(std::string(964, 'x'), 0), qResult::kInvalidArgument);
    EXPECT_TRUE(alice.Send(std::string(963, 'x'), 0));
    std::vector<int> ids;
    mFilter = [&](const PacketIn& packet, bool) {
        if (packet.GetType() == Packet::DATA) ids.push_back(packet.sequenceID.GetValue());
        return ids.size() != 2;
    };
    for (const std::string& text : Numbers(1, 4)) EXPECT_TRUE(alice.Send(text, 0));
    stations.Run(5000);
    EXPECT_EQ(bob.mReceived.size(), 3u);
    EXPECT_EQ(ids, (std::vector{1, 2, 3})); // the first of all was 0
    const auto lost = [&] {
        return bob.At([] {
            return RootTransport::GetInstance()
                ->GetPerfCounters()[TransportPerfCounterType::PacketsLost]
                .GetTotal();
        });
    };
    EXPECT_EQ(lost(), 1u);
    Forge([](Packet& packet) {
        packet.sequenceID = 2;
        packet.typeAndFlags = Packet::DATA;
    }); // late
    EXPECT_EQ(lost(), 0u);
    EXPECT_EQ(bob.mReceived.size(), 4u);
}

TEST_F(Connections, AreNotNeededForAMessage) {
    const auto send = [&](const StationURL& to, Ref<Buffer> message) {
        return alice.At([&] { return alice.mStream->Send(to, message); });
    };
    EXPECT_TRUE(send(bob.GetURL(), BufferOf("x")));
    EXPECT_TRUE(send(bob.GetURL(), BufferOf("")));
    EXPECT_EQ(send(bob.GetURL(), nullptr), qResult::kInvalidArgument);
    EXPECT_EQ(send("nowhere", BufferOf("x")), kInvalidURL);
    EXPECT_TRUE(BobHears(2));

    EXPECT_TRUE(alice.At([&] { return alice.mStream->SendBroadcast(StationURL(), BufferOf("all")); }));
    EXPECT_TRUE(BobHears(3));
    EXPECT_EQ(alice.mReceived, std::vector<std::string>{"all"});
}

// ---- The end

TEST_F(Connections, EndWhenAllDataHasArrived) {
    stations.mNetwork.mDelay = 100;
    ASSERT_TRUE(Connect());
    for (const std::string& text : Numbers(0, 20)) alice.Send(text);
    alice.mResult.reset();
    const auto finish = [&](EndPoint&, qResult result) { alice.mResult = result; };
    EXPECT_TRUE(alice.At([&] { return alice.mEndPoint->_Disconnect(finish, 30000); }));
    ASSERT_TRUE(stations.RunUntil([&] { return alice.mResult.has_value(); }, 30000));
    EXPECT_EQ(alice.mResult, qResult(qResult::kSuccess));
    EXPECT_EQ(bob.mReceived, Numbers(0, 20));
    EXPECT_EQ(bob.mLog, "asked left ");
    EXPECT_EQ(alice.At([&] { return alice.mEndPoint->_Disconnect(nullptr, 1); }), kConnectionFailure);

    // Bob's station still holds its end point: the next connection uses it.
    stations.Run(300);
    ASSERT_TRUE(Connect());
    alice.Send("20");
    ASSERT_TRUE(BobHears(21));
}

TEST_F(Connections, AreWatched) {
    ASSERT_TRUE(Connect());
    stations.Run(60000);
    EXPECT_EQ(alice.mLog + bob.mLog, "asked ");

    const Ref<EndPoint> endPoint = alice.mEndPoint;
    const Time cut = Time::GetTime();
    stations.mNetwork.Cut(alice.mStation, bob.mStation);
    ASSERT_TRUE(
        stations.RunUntil([&] { return alice.mLog == "fault " && bob.mLog == "asked fault "; }, 7100));
    EXPECT_GT(Time::GetTime() - cut, 4000);
    EXPECT_TRUE(endPoint->IsFaulty());
    EXPECT_EQ(endPoint->_Send(BufferOf("x"), EndPoint::kReliable), kConnectionFailure);
}

TEST_F(Connections, MayBeSilent) {
    ASSERT_TRUE(Connect());
    int sent = 0;
    for (Party* party : {&alice, &bob}) {
        party->At([&] {
            party->mEndPoint->DisableKeepAlive();
            party->mEndPoint->SetMaxSilenceTime(Time::kForever);
        });
    }
    stations.Run(100);
    mFilter = [&](const PacketIn&, bool) { return ++sent; };
    stations.Run(60000);
    EXPECT_EQ(sent, 0);
    bob.At([&] { bob.mEndPoint->SetMaxSilenceTime(5000); });
    stations.Run(1100);
    EXPECT_EQ(bob.mLog, "asked fault ");
}

// Also on a line this fast, where lost packets are soon sent again.
TEST_F(Connections, OutliveABreakForAsLongAsTheyMay) {
    constexpr uint32_t kPatience = 15'000;
    for (Party* party : {&alice, &bob})
        party->At([] { Stream::GetSettings(Stream::kDO).SetMaxSilenceTime(kPatience); });
    ASSERT_TRUE(Connect());
    for (int message = 0; message < 50; message++) { // the line is known
        alice.Send("x");
        stations.Run(100);
    }
    stations.mNetwork.Cut(alice.mStation, bob.mStation);
    alice.Send("y");
    stations.Run(kPatience - 1500);
    stations.mNetwork.Mend(alice.mStation, bob.mStation);
    EXPECT_TRUE(BobHears(51, 2000));
    EXPECT_EQ(alice.mLog + bob.mLog, "asked ");
}

TEST_F(Connections, BreakWhenAPacketNeverArrives) {
    ASSERT_TRUE(Connect());
    mFilter = [](const PacketIn& packet, bool isFromAlice) {
        return isFromAlice || packet.GetType() != Packet::DATA; // pings still get through
    };
    bob.Send("x"); // Bob has only accepted the connection
    EXPECT_TRUE(stations.RunUntil([&] { return bob.mLog == "asked fault "; }, 120'000));
}

TEST_F(Connections, NoticeThatThePeerHasStartedAgain) {
    ASSERT_TRUE(Connect());
    alice.At([&] {
        alice.mEndPoint = nullptr; // without a word
        stations.Run(100);
    });
    ASSERT_TRUE(Connect());
    EXPECT_EQ(bob.mLog, "asked fault asked ");
}

TEST_F(Connections, OutliveTheirStreamWhileSomebodyHoldsThem) {
    ASSERT_TRUE(Connect());
    alice.At([&] { alice.mStream.reset(); });
    EXPECT_TRUE(alice.mEndPoint->IsFaulty());
    EXPECT_EQ(alice.Send("x"), kConnectionFailure);
    EXPECT_FALSE(alice.mEndPoint->_Connect(nullptr, nullptr, nullptr, 1000));
    stations.Run(2000);
}

// ---- Hostile packets

TEST_F(Connections, IgnoreStrangers) {
    ASSERT_TRUE(Connect());
    alice.Send("1");
    ASSERT_TRUE(BobHears(1));
    const auto answersTo = [&](const std::function<void(Packet&)>& change) {
        int answers = 0;
        mFilter = [&](const PacketIn&, bool isFromAlice) {
            answers += !isFromAlice;
            return true;
        };
        Forge([&](Packet& packet) {
            packet.typeAndFlags = Packet::DATA | Packet::FLAG_RELIABLE | Packet::FLAG_NEED_ACK;
            change(packet);
        });
        mFilter = nullptr;
        return answers;
    };
    EXPECT_EQ(answersTo([](Packet&) {}), 1); // Alice may have missed the first answer

    const std::pair<const char*, std::function<void(Packet&)>> cases[] = {
        {"unsigned", [](Packet& packet) { packet.signature++; }},
        {"of another session", [](Packet& packet) { packet.sessionID++; }},
        {"a signature for later",
         [](Packet& packet) { packet.typeAndFlags = Packet::SYN | Packet::FLAG_ACK; }},
        {"an answer that takes a sequence id",
         [](Packet& packet) {
             packet.typeAndFlags |= Packet::FLAG_ACK;
             packet.sequenceID = packet.sequenceID + 1;
         }},
        {"an answer to what was not sent",
         [](Packet& packet) { packet.typeAndFlags = Packet::DATA | Packet::FLAG_ACK; }},
        {"too far ahead", [](Packet& packet) { packet.sequenceID = packet.sequenceID + 300; }},
    };
    for (const auto& [what, change] : cases) EXPECT_EQ(answersTo(change), 0) << what;

    alice.Send("2");
    bob.Send("3");
    ASSERT_TRUE(BobHears(2));
    stations.Run(100);
    EXPECT_EQ(alice.mReceived, std::vector<std::string>{"3"});
}

TEST_F(Connections, SurviveAGoodbyeThatComesTwice) {
    ASSERT_TRUE(Connect());
    ASSERT_TRUE(bob.Connect(alice)); // so that they go on with one conversation
    stations.Run(100);
    EXPECT_TRUE(alice.At([&] { return alice.mEndPoint->_Disconnect(nullptr, 5000); }));
    const TestNetwork::Datagram goodbye = mLastOfAlice;
    EXPECT_EQ(Read(goodbye)->GetType(), Packet::DISCONNECT);
    ASSERT_TRUE(Connect());
    bob.mLog.clear();
    stations.mNetwork.Send(goodbye); // it took the longer way
    stations.Run(100);
    EXPECT_EQ(bob.mLog, "");
    EXPECT_TRUE(bob.mEndPoint->PeerIsConnected());
}

TEST_F(Connections, ThrowAwayWhatIsLeftOfABrokenMessage) {
    ASSERT_TRUE(Connect());
    alice.Send("first");
    ASSERT_TRUE(BobHears(1));
    int id = 2;
    const auto fragment = [&](uint8_t fragmentID, const char* text) {
        Forge([&](Packet& packet) {
            packet.typeAndFlags = Packet::DATA | Packet::FLAG_RELIABLE;
            packet.sequenceID = ++id;
            packet.fragmentID = fragmentID;
            packet.payload = BufferOf(text);
        });
    };
    for (const auto& [fragmentID, text] : std::initializer_list<std::pair<int, const char*>>{
             {1, "a"}, {3, "b"}, {1, "c"}, {0, "d"}, {1, "e"}, {2, "f"}, {0, "g"}})
        fragment(uint8_t(fragmentID), text);
    EXPECT_EQ(bob.mReceived, (std::vector<std::string>{"first", "efg"}));
}

TEST_F(Connections, EndWithAMessageThatDoesNot) {
    ASSERT_TRUE(Connect());
    alice.Send("first");
    EXPECT_EQ(alice.Send(std::string(PRUDPEndPoint::kLongestMessage + 1, 'x')), qResult::kInvalidArgument);
    const std::string much(900, 'x');
    for (int i = 0; i < 1200 && bob.mLog == "asked "; i++)
        Forge([&](Packet& packet) {
            packet.typeAndFlags = Packet::DATA | Packet::FLAG_RELIABLE;
            packet.sequenceID = i + 3;
            packet.fragmentID = i % 255 + 1;
            packet.payload = BufferOf(much);
        });
    EXPECT_EQ(bob.mLog, "asked fault ");
}
