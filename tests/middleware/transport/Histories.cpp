// Stations that connect, talk, part, fall silent and start again at random, over a bad network. Whatever
// happens, each connection delivers its messages once and in order, all can reach each other in the end, and
// nothing is left behind. FALWEN_TEST_HISTORIES=1000 tries as many instead of the usual few.

#include "middleware/transport/Network.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/TransportEventHandler.h"
#include "tests/middleware/Stations.h"

#include <gtest/gtest.h>

#include <cstdlib>

using namespace Nimbrel;

namespace {

class Guest : public EndPointEventHandler, public TransportEventHandler {
public:
    template <class Work> auto At(Work work) { return mStations.At(mStation, work); }

    explicit Guest(Stations& stations) : mStations(stations), mStation(stations.Add()) { Arrive(); }
    ~Guest() override { Vanish(); }

    void Arrive() {
        At([&] {
            mNetwork.emplace();
            (*mNetwork)->GetTransport().StartListen(kPort, nullptr, true, 0);
            mStream.emplace(Stream::kDO);
            mStream->RegisterEventHandler(this);
            mStream->StartListen(1);
        });
    }
    void Vanish() { // without a word to anybody
        At([&] {
            mTalks.clear();
            mCallers.clear();
            mHeard.clear();
            mStream.reset();
            mNetwork.reset();
        });
    }

    void Connect(Guest& other) {
        At([&] {
            Talk& talk = mTalks[other.mStation];
            if (talk.endPoint) return;
            StationURL url;
            url.SetInetAddress(InetAddress(TestNetwork::AddressOf(other.mStation), kPort));
            url.SetStreamID(1);
            talk.endPoint = mStream->OpenEndPoint(url);
            talk.endPoint->RegisterEventHandler(this);
            talk.next = {++sTalks, 0};
            if (talk.endPoint->IsConnected()) return;
            const auto finish = [this](EndPoint& endPoint, qResult result) {
                if (!result) Forget(endPoint);
            };
            if (!talk.endPoint->_Connect(nullptr, nullptr, finish, 8000)) talk.endPoint = nullptr;
        });
    }
    EndPoint* ConnectionTo(const Guest& other) { return mTalks[other.mStation].endPoint.Get(); }
    bool IsConnectedTo(const Guest& other) {
        return ConnectionTo(other) && ConnectionTo(other)->IsConnected();
    }

    void Send(Guest& other, uint32_t length) {
        if (!IsConnectedTo(other)) return;
        At([&] {
            Talk& talk = mTalks[other.mStation];
            auto message = MakeRef<Buffer>();
            message->AppendData(&talk.next, sizeof talk.next);
            message->SetContentSize(sizeof talk.next + length);
            if (talk.endPoint->_Send(message, EndPoint::kReliable)) ++talk.next.number;
        });
    }
    void Leave(Guest& other) {
        if (!IsConnectedTo(other)) return;
        At([&] {
            const Ref<EndPoint> endPoint = std::exchange(mTalks[other.mStation].endPoint, nullptr);
            endPoint->_Disconnect([endPoint](EndPoint&, qResult) {}, 5000);
        });
    }

    int GetReceived() const { return mReceived; }
    uint32_t GetStation() const { return mStation; }

private:
    static constexpr uint16_t kPort = 9103;
    static inline int sTalks = 0;

    // What a message says: which talk it belongs to, and its place there.
    struct Words {
        int talk, number;
    };
    struct Talk {
        Ref<EndPoint> endPoint;
        Words next;
    };

    void Receive(EndPoint& endPoint, Buffer& message) override {
        Words words;
        ASSERT_TRUE(message.CopyContent(&words, sizeof words));
        Words& last = mHeard.try_emplace(&endPoint, Words{0, -1}).first->second;
        if (words.talk != last.talk) last = {words.talk, -1};
        EXPECT_EQ(words.number, last.number + 1);
        last = words;
        ++mReceived;
    }
    void Forget(EndPoint& endPoint) {
        for (auto& [station, talk] : mTalks)
            if (talk.endPoint == &endPoint) talk.endPoint = nullptr;
    }
    void FaultDetection(EndPoint& endPoint, uint32_t) override {
        Forget(endPoint);
        PeerDisconnected(endPoint);
    }
    void PeerDisconnected(EndPoint& endPoint) override {
        mHeard.erase(&endPoint);
        std::erase(mCallers, &endPoint);
    }
    bool ConnectionRequest(ConnectionOrientedStream&, const StationURL&, Buffer&,
                           EndPoint& endPoint) override {
        endPoint.RegisterEventHandler(this);
        mCallers.push_back(&endPoint);
        return true;
    }

    Stations& mStations;
    const uint32_t mStation;
    std::optional<Network::Reference> mNetwork;
    std::optional<PRUDPStream> mStream;
    std::map<uint32_t, Talk> mTalks; // that this station has begun, by the other
    std::vector<Ref<EndPoint>> mCallers;
    std::map<EndPoint*, Words> mHeard; // last
    int mReceived = 0;
};

class History {
public:
    explicit History(uint32_t seed) : mStations(seed), mRandom(seed) {
        mStations.mNetwork.mLoss = float(Up(30)) / 100;
        mStations.mNetwork.mDelay = Up(100);
        mStations.mNetwork.mJitter = Up(100);
        for (uint32_t i = Up(3) + 2; i > 0; --i) mGuests.emplace_back(mStations);
    }

    void Happen() {
        for (int i = 0; i < 150; ++i) {
            Guest &one = AnyGuest(), &other = AnyGuest();
            if (&one != &other) LetHappen(one, other);
            mStations.Run(Up(500));
        }
    }

    void BringTogether() {
        ForEachPair(
            [&](Guest& one, Guest& other) { mStations.mNetwork.Mend(one.GetStation(), other.GetStation()); });
        mStations.mNetwork.mLoss = 0;
        mStations.Run(15000); // until everybody knows who is gone
        ForEachPair([&](Guest& one, Guest& other) {
            // The other may still have to find out that its old connection is no more.
            for (int attempts = 0; attempts < 4 && !one.IsConnectedTo(other); ++attempts) {
                one.Connect(other);
                const auto isDecided = [&] { return !one.ConnectionTo(other) || one.IsConnectedTo(other); };
                EXPECT_TRUE(mStations.RunUntil(isDecided, 20000));
            }
            const int before = other.GetReceived();
            one.Send(other, 10);
            EXPECT_TRUE(mStations.RunUntil([&] { return other.GetReceived() > before; }, 60000));
        });
    }

private:
    uint32_t Up(uint32_t bound) { return mRandom.GetRandomNumber(bound); }
    Guest& AnyGuest() { return *std::next(mGuests.begin(), Up(uint32_t(mGuests.size()))); }

    template <class Visit> void ForEachPair(Visit visit) {
        for (Guest& one : mGuests)
            for (Guest& other : mGuests)
                if (&one != &other) visit(one, other);
    }

    void LetHappen(Guest& one, Guest& other) {
        const uint32_t event = Up(100);
        if (event < 25) {
            one.Connect(other);
        } else if (event < 65) {
            for (uint32_t i = Up(20) + 1; i > 0; --i) one.Send(other, Up(Up(8) == 0 ? 5000 : 900));
        } else if (event < 75) {
            one.Leave(other);
        } else if (event < 80) {
            mStations.mNetwork.Cut(one.GetStation(), other.GetStation());
        } else if (event < 95) {
            mStations.mNetwork.Mend(one.GetStation(), other.GetStation());
        } else {
            one.Vanish();
            mStations.Run(Up(300));
            one.Arrive();
        }
    }

    Stations mStations;
    RandomNumberGenerator mRandom;
    std::list<Guest> mGuests;
};

} // namespace

TEST(Histories, EndWell) {
    const char* wanted = std::getenv("FALWEN_TEST_HISTORIES");
    const int histories = wanted ? std::atoi(wanted) : 20;
    for (int seed = 1; seed <= histories && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        {
            History history(seed);
            history.Happen();
            history.BringTogether();
        }
        EXPECT_EQ(Packet::GetQuantity().GetCurrent(), 0);
    }
}
