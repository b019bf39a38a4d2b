#pragma once

// A station of a test's world that can be in a session, and what a session's stations must agree on.

#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/ProductFacade.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/Station.h"
#include "tests/middleware/Stations.h"

#include <gtest/gtest.h>

#include <map>
#include <string>

namespace Nimbrel {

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
    bool BeginToJoin(const Member& host) { return BeginToJoin(host.mStation); }
    bool BeginToJoin(uint32_t station) {
        StationURL url;
        url.SetInetAddress(InetAddress(TestNetwork::AddressOf(station), 9103));
        mCall.emplace();
        return At([&] { return Session::JoinSessionImpl(*mCall, {&url, 1}); });
    }
    bool Join(const Member& host, uint32_t milliseconds = 30000) {
        if (!BeginToJoin(host)) return false;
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

// Whoever is there sees the same stations and one master for every object.
inline void ExpectAgreement(const std::vector<const Member*>& members, const std::string& stations) {
    std::map<uint32_t, uint32_t> masters;
    for (const Member* member : members) {
        EXPECT_EQ(member->Others(), stations);
        EXPECT_NEAR(double(member->Clock()), double(members.front()->Clock()), 20);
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

} // namespace Nimbrel
