// The world of stations that the middleware's tests live in.

#include "tests/middleware/Stations.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

constexpr uint16_t kPort = 9103;

// Answers every datagram with one that is a byte longer, with each dispatch of its instance.
class Echo {
public:
    Echo() : mJob(MakeRef<MethodCallJob>([this] { Work(); })) {
        mSocket.Bind(kPort);
        Scheduler::GetInstance()->RegisterSpecialDispatchJob(mJob);
    }
    ~Echo() { Scheduler::GetInstance()->UnregisterSpecialDispatchJob(*mJob); }

    void Send(const InetAddress& to, std::size_t length) { mSocket.Send(std::vector<uint8_t>(length), to); }
    std::size_t GetLongest() const { return mLongest; }
    InetAddress GetPeer() const { return mPeer; }

private:
    void Work() {
        std::array<uint8_t, 1000> room;
        for (std::span<uint8_t> datagram = room; mSocket.Recv(datagram, mPeer) == SocketDriver::Success;
             datagram = room) {
            mLongest = std::max(mLongest, datagram.size());
            Send(mPeer, datagram.size() + 1);
        }
    }

    Core::Reference mCore;
    Socket mSocket;
    Ref<Job> mJob;
    std::size_t mLongest = 0;
    InetAddress mPeer;
};

struct Pair {
    explicit Pair(uint32_t seed = 1) : mStations(seed), mAlice(mStations.Add()), mBob(mStations.Add()) {
        mStations.At(mAlice, [&] { mAliceEcho.emplace(); });
        mStations.At(mBob, [&] { mBobEcho.emplace(); });
    }
    ~Pair() {
        mStations.At(mAlice, [&] { mAliceEcho.reset(); });
        mStations.At(mBob, [&] { mBobEcho.reset(); });
    }
    InetAddress BobsAddress() const { return InetAddress(TestNetwork::AddressOf(mBob), kPort); }

    Stations mStations;
    const uint32_t mAlice, mBob;
    std::optional<Echo> mAliceEcho, mBobEcho;
};

TEST(Stations, TalkWhileAnybodyWaits) {
    Pair pair;
    pair.mStations.mNetwork.mDelay = 20;
    pair.mAliceEcho->Send(pair.BobsAddress(), 1);
    const Time begin = Time::GetTime();
    EXPECT_TRUE(Scheduler::WaitUntil([&] { return pair.mAliceEcho->GetLongest() == 10; }, 1000));
    EXPECT_EQ(Time::GetTime() - begin, 200);
}

TEST(Stations, RepeatAHistoryFromItsSeed) {
    const auto play = [](uint32_t seed) {
        Pair pair(seed);
        pair.mStations.mNetwork.mLoss = 0.1f;
        pair.mStations.mNetwork.mDelay = 10;
        pair.mStations.mNetwork.mJitter = 30;
        for (std::size_t i = 0; i < 10; i++) pair.mAliceEcho->Send(pair.BobsAddress(), 1 + 50 * i);
        pair.mStations.Run(1000);
        return pair.mStations.mNetwork.GetHistory();
    };
    EXPECT_EQ(play(1), play(1));
    EXPECT_NE(play(1), play(2));
}

TEST(Stations, DoNotReachEachOtherOverACutCable) {
    Pair pair;
    pair.mStations.mNetwork.Cut(pair.mBob, pair.mAlice);
    pair.mAliceEcho->Send(pair.BobsAddress(), 1);
    pair.mStations.Run(10);
    EXPECT_EQ(pair.mBobEcho->GetLongest(), 0u);
    pair.mStations.mNetwork.Mend(pair.mAlice, pair.mBob);
    pair.mAliceEcho->Send(pair.BobsAddress(), 1);
    pair.mStations.Run(10);
    EXPECT_GT(pair.mBobEcho->GetLongest(), 0u);
}

TEST(Stations, BehindATranslatorAreAnsweredOnly) {
    Pair pair;
    constexpr uint32_t kPublic = 0x01020304;
    pair.mStations.mNetwork.Translate(pair.mAlice, kPublic);
    pair.mBobEcho->Send(InetAddress(kPublic, 40000), 1);
    pair.mBobEcho->Send(InetAddress(TestNetwork::AddressOf(pair.mAlice), kPort), 1);
    pair.mStations.Run(10);
    EXPECT_EQ(pair.mAliceEcho->GetLongest(), 0u);
    pair.mAliceEcho->Send(pair.BobsAddress(), 1);
    pair.mStations.Run(10);
    EXPECT_EQ(pair.mBobEcho->GetPeer(), InetAddress(kPublic, 40000));
    EXPECT_GT(pair.mAliceEcho->GetLongest(), 0u);
}

} // namespace
