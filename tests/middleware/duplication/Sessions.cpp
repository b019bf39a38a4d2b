// Stations in sessions: alone, together, and when one leaves or is cut off.

#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/ProductFacade.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/Station.h"
#include "tests/middleware/Stations.h"

#include <gtest/gtest.h>

#include <map>

using namespace Nimbrel;

namespace {

// A station that can be in a session.
class Member {
public:
    template <class Work> auto At(Work work) const { return mStations.At(mStation, work); }

    explicit Member(Stations& stations) : mStations(stations), mStation(stations.Add()) {
        At([&] { mFacade.emplace(); });
    }
    ~Member() {
        At([&] { mFacade.reset(); });
    }

    bool Create(const char* name = "test") {
        return At([&] { return Session::CreateSession(name, true); });
    }
    bool Join(const Member& host, uint32_t milliseconds = 30000) {
        StationURL url;
        url.SetInetAddress(InetAddress(TestNetwork::AddressOf(host.mStation), 9103));
        mCall.emplace();
        if (!At([&] { return Session::JoinSessionImpl(*mCall, {&url, 1}); })) return false;
        mStations.RunUntil([&] { return mCall->CallIsComplete(); }, milliseconds);
        return mCall->GetState() == CallContext::CallSuccess;
    }

    // "2 3 4": the stations that it knows to take part.
    std::string Others() const {
        return At([] {
            std::string others;
            DOSelections::ForEach<Station>([&](Station& station) {
                if (station.GetState() == Station::kParticipating)
                    others += (others.empty() ? "" : " ") + std::to_string(station.GetStationID());
            });
            return others;
        });
    }
    size_t CountObjects() const {
        return At([] {
            size_t count = 0;
            DOSelections::ForEach<DuplicatedObject>([&](DuplicatedObject&) { count++; }, DOSelections::kAll);
            return count;
        });
    }
    int64_t Clock() const {
        return At([] { return SessionClock::GetTime().GetMilliseconds(); });
    }

    Stations& mStations;
    const uint32_t mStation;
    std::optional<Fenlo> mFacade;
    std::optional<CallContext> mCall;
};

} // namespace

TEST(Sessions, CanBeOfOneStation) {
    Stations stations;
    for (int round = 0; round < 2; round++) {
        Member alice(stations);
        ASSERT_TRUE(alice.Create());
        EXPECT_EQ(alice.CountObjects(),
                  10u); // itself, the session, the clock, the referee and the generators
        EXPECT_EQ(alice.Others(), "1");
        stations.Run(10);
        const int64_t begin = alice.Clock();
        stations.Run(500);
        EXPECT_EQ(alice.Clock(), begin + 500);
        EXPECT_TRUE(alice.At([&] { return alice.mFacade->Terminate(); }));
    }
}

TEST(Sessions, LetOthersIn) {
    Stations stations;
    Member alice(stations), bob(stations);
    ASSERT_TRUE(alice.Create());
    ASSERT_TRUE(bob.Join(alice));
    stations.Run(1000);
    EXPECT_EQ(alice.Others(), "1 2");
    EXPECT_EQ(bob.Others(), "1 2");
    EXPECT_NEAR(double(alice.Clock()), double(bob.Clock()), 2);
}

// Whoever is there sees the same stations and one master for every object.
static void ExpectAgreement(std::initializer_list<const Member*> members, const std::string& stations) {
    std::map<uint32_t, uint32_t> masters;
    for (const Member* member : members) {
        EXPECT_EQ(member->Others(), stations);
        EXPECT_NEAR(double(member->Clock()), double((*members.begin())->Clock()), 20);
        member->At([&] {
            DOSelections::ForEach<DuplicatedObject>([&](DuplicatedObject& object) {
                const uint32_t master =
                    masters.emplace(object.GetHandle().mValue, object.GetMasterID()).first->second;
                EXPECT_EQ(object.GetMasterID(), master) << object.GetFace().mName;
                EXPECT_FALSE(object.IsOrphan()) << object.GetFace().mName;
            });
        });
    }
}

class Trio : public testing::Test {
protected:
    Trio() {
        EXPECT_TRUE(mAlice->Create());
        EXPECT_TRUE(mBob->Join(*mAlice));
        EXPECT_TRUE(mCarol->Join(*mAlice));
        mStations.Run(1000);
        ExpectAgreement({&*mAlice, &*mBob, &*mCarol}, "1 2 3");
    }

    Stations mStations;
    std::optional<Member> mAlice{std::in_place, mStations}, mBob{std::in_place, mStations},
        mCarol{std::in_place, mStations};
};

TEST_F(Trio, GoesOnWhenOneLeaves) {
    EXPECT_TRUE(mBob->At([&] { return mBob->mFacade->Terminate(); }));
    mStations.Run(2000);
    ExpectAgreement({&*mAlice, &*mCarol}, "1 3");
}

TEST_F(Trio, GoesOnWhenItsMasterLeaves) {
    EXPECT_TRUE(mAlice->At([&] { return mAlice->mFacade->Terminate(); }));
    mStations.Run(2000);
    ExpectAgreement({&*mBob, &*mCarol}, "2 3");
    Member dave(mStations);
    EXPECT_TRUE(dave.Join(*mBob));
    mStations.Run(1000);
    ExpectAgreement({&*mBob, &*mCarol, &dave},
                    "2 3 " + std::to_string(dave.At([] { return Station::GetLocalStation().GetDOID(); })));
}

TEST_F(Trio, GoesOnWhenOneIsCutOff) {
    for (const auto& other : {&mAlice, &mCarol}) mStations.mNetwork.Cut(mBob->mStation, (*other)->mStation);
    mStations.Run(30000);
    ExpectAgreement({&*mAlice, &*mCarol}, "1 3");
}

TEST_F(Trio, GoesOnWhenItsMasterIsCutOff) {
    for (const auto& other : {&mBob, &mCarol}) mStations.mNetwork.Cut(mAlice->mStation, (*other)->mStation);
    mStations.Run(40000);
    ExpectAgreement({&*mBob, &*mCarol}, "2 3");
}
