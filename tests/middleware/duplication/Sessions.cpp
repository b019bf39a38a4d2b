// Stations in sessions: alone, together, and when one leaves or is cut off.

#include "middleware/duplication/JobProcessFault.h"
#include "middleware/duplication/JobProcessJoinRequest.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/PromotionReferee.h"
#include "middleware/duplication/SessionSpace.h"
#include "tests/middleware/Member.h"

#include <cmath>

using namespace Nimbrel;

TEST(Sessions, CanBeOfOneStation) {
    Stations stations;
    for (int round = 0; round < 2; round++) {
        Member alice(stations);
        ASSERT_TRUE(alice.Create());
        EXPECT_EQ(alice.CountObjects(),
                  11u); // itself, the session, the clock, the referee and the generators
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

TEST(Sessions, MaySetTheirTimeAndHowFastItRuns) {
    Stations stations;
    Member alice(stations);
    ASSERT_TRUE(alice.Create());
    stations.Run(10);
    const int64_t begin = alice.Clock();
    const auto setRatio = [&](float ratio) {
        return alice.At([&] { return SessionClock::GetInstance()->SetRealTimeRatio(ratio); });
    };
    EXPECT_TRUE(setRatio(2));
    EXPECT_EQ(alice.Clock(), begin) << "without a jump";
    stations.Run(500);
    EXPECT_EQ(alice.Clock(), begin + 1000);
    EXPECT_FALSE(setRatio(-1));
    EXPECT_FALSE(setRatio(NAN));
    EXPECT_TRUE(setRatio(1));
    alice.At([] { SessionClock::GetInstance()->SetTime(Time(90000)); });
    stations.Run(500);
    EXPECT_EQ(alice.Clock(), 90500);
}

// The ways to run a session that a program may choose.
TEST(Sessions, FormWithEachOption) {
    for (bool* option :
         {&JobProcessJoinRequest::s_bWaitInitializedURLsToJoin, &SessionSpace::s_bUseSessionSpace,
          &Session::s_bMasterSignalsFaultsToAll, &JobProcessFault::s_bTreatFaultAsPartial}) {
        *option = true;
        {
            Stations stations;
            Member alice(stations), bob(stations), carol(stations);
            EXPECT_TRUE(alice.Create() && bob.Join(alice) && carol.Join(alice));
            stations.Run(2000);
            ExpectAgreement({&alice, &bob, &carol}, "1 2 3");
            EXPECT_TRUE(alice.At([&] { return alice.mFacade->Terminate(); }));
            stations.Run(2000);
            ExpectAgreement({&bob, &carol}, "2 3");
        }
        *option = false;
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

// The next one may be gone already, though nobody knows it yet.
TEST(Sessions, GoOnWhenTheirMasterLeavesSoonAfterTheNextWasLost) {
    for (const uint32_t milliseconds : {1, 2000, 5000}) {
        SCOPED_TRACE(milliseconds);
        Stations stations;
        Member alice(stations), bob(stations), carol(stations), dave(stations);
        ASSERT_TRUE(alice.Create() && bob.Join(alice) && carol.Join(alice) && dave.Join(alice));
        stations.Run(1000);
        for (const Member* other : {&alice, &carol, &dave})
            stations.mNetwork.Cut(bob.mStation, other->mStation);
        stations.Run(milliseconds);
        CallContext departure;
        alice.At([&] { alice.mFacade->Terminate(departure); });
        EXPECT_TRUE(stations.RunUntil([&] { return departure.CallIsComplete(); }, 15000));
        stations.Run(5000);
        ExpectAgreement({&carol, &dave}, "3 4");
    }
}

// However far the joiner has come who is not heard of any more
TEST(Sessions, LetTheirMasterLeaveWhileSomebodyJoins) {
    for (const uint32_t milliseconds : {3, 30, 60, 110, 170}) {
        SCOPED_TRACE(milliseconds);
        Stations stations;
        Member alice(stations), bob(stations), carol(stations);
        ASSERT_TRUE(alice.Create() && bob.Join(alice) && carol.BeginToJoin(alice));
        stations.Run(milliseconds);
        for (const Member* other : {&alice, &bob}) stations.mNetwork.Cut(carol.mStation, other->mStation);
        CallContext departure;
        alice.At([&] { alice.mFacade->Terminate(departure); });
        EXPECT_TRUE(stations.RunUntil([&] { return departure.CallIsComplete(); }, 5000));
        stations.Run(1000);
        EXPECT_EQ(bob.At([] { return Session::GetRole(); }), Session::kMaster);
    }
}

TEST_F(Trio, LetsOneLeaveThatCannotReachAnother) {
    Member dave(mStations);
    mStations.mNetwork.Cut(dave.mStation, mBob->mStation);
    ASSERT_TRUE(dave.Join(*mAlice));
    CallContext departure;
    dave.At([&] { dave.mFacade->Terminate(departure); });
    EXPECT_TRUE(mStations.RunUntil([&] { return departure.CallIsComplete(); }, 3000));
}

// Whoever quits does not wait until all have agreed to it, and may come back in the same program.
TEST_F(Trio, GoesOnWhenOneVanishesWhileItLeaves) {
    for (const uint32_t milliseconds : {1, 60, 200}) {
        SCOPED_TRACE(milliseconds);
        Member dave(mStations);
        std::optional<Core::Reference> core; // for as long as the program runs
        dave.At([&] { core.emplace(); });
        ASSERT_TRUE(dave.Join(*mAlice));
        CallContext departure;
        dave.At([&] { dave.mFacade->Terminate(departure); });
        mStations.Run(milliseconds);
        dave.At([&] { dave.mFacade.reset(); });
        EXPECT_TRUE(departure.CallIsComplete());
        mStations.Run(40000);
        ExpectAgreement({&*mAlice, &*mBob, &*mCarol}, "1 2 3");

        dave.At([&] { dave.mFacade.emplace(); });
        EXPECT_TRUE(dave.Create());
        EXPECT_EQ(dave.CountObjects(), 11u);
        dave.At([&] { core.reset(); });
    }
}

// However far the join has come, nobody waits for the one who gave it up, nor does that one for them.
TEST_F(Trio, GoesOnWhenSomebodyGivesUpJoining) {
    for (const uint32_t milliseconds : {1, 3, 30, 60, 110, 170}) {
        SCOPED_TRACE(milliseconds);
        Member dave(mStations);
        ASSERT_TRUE(dave.BeginToJoin(*mAlice));
        mStations.Run(milliseconds);
        CallContext departure;
        dave.At([&] {
            ObjDupProtocol::GetInstance()->StopToListen();
            Station::ForEach([](Station& station) {
                if (station.IsAPeer()) station.SignalFault(false);
            });
            dave.mFacade->Terminate(departure);
            EXPECT_TRUE(dave.mCall->Cancel());
        });
        EXPECT_EQ(dave.mCall->GetState(), CallContext::CallCancelled);
        EXPECT_TRUE(mStations.RunUntil([&] { return departure.CallIsComplete(); }, 1000));
        dave.At([&] { dave.mFacade.emplace(); });
        EXPECT_TRUE(dave.Join(*mAlice));
        EXPECT_TRUE(dave.At([&] { return dave.mFacade->Terminate(); }));
        mStations.Run(2000);
        ExpectAgreement({&*mAlice, &*mBob, &*mCarol}, "1 2 3");
    }
}

TEST_F(Trio, BelievesItsMasterAboutFaults) {
    Session::s_bMasterSignalsFaultsToAll = true;
    mStations.mNetwork.Cut(mAlice->mStation, mBob->mStation);
    mStations.Run(40000);
    Session::s_bMasterSignalsFaultsToAll = false;
    ExpectAgreement({&*mAlice, &*mCarol}, "1 3");
    EXPECT_EQ(mBob->Others(), "2");
}

// Somebody must master what a lost station did. Whoever wins may still turn out to be unable to.
TEST_F(Trio, ElectsTheNextWhenAWinnerDeclines) {
    const DOHandle object = g_hdoSession, lost = DOHandle::Of(StationHandle::kClassID, 9);
    const auto ask = [](const Member& member, auto method, auto... arguments) {
        return member.At([&] {
            const auto call = MakeRef<RMCContext>();
            PromotionReferee::PrepareCall(*call);
            method(*PromotionReferee::GetInstance(), *call, arguments...);
            return call;
        });
    };
    const auto offer = [&](const Member& member, PromotionReferee::Election& election, uint8_t affinity) {
        return ask(member, [&](PromotionReferee& referee, RMCContext& call) {
            referee.Call<&PromotionReferee::ElectNewMaster>(call, &election, object, lost, uint8_t(1),
                                                            StationHandle{Station::GetLocalStation()},
                                                            affinity, uint16_t(0));
        });
    };
    const auto decline = [&](const Member& member) {
        const auto call = ask(member, [&](PromotionReferee& referee, RMCContext& call) {
            referee.Call<&PromotionReferee::DeclinePromotion>(call, nullptr, object, lost);
        });
        mStations.Run(500);
        return call->GetOutcome();
    };
    constexpr uint8_t kWinsAtOnce = 255;
    PromotionReferee::Election bobs, carols;
    const auto bob = offer(*mBob, bobs, kWinsAtOnce);
    mStations.Run(500);
    EXPECT_EQ(bobs.mNewMaster.GetDOID(), 2u);
    const auto carol = offer(*mCarol, carols, 100);
    EXPECT_EQ(decline(*mCarol), DOCallContext::ErrorAccessDenied) << "it is not hers";
    EXPECT_FALSE(carol->CallIsComplete());
    EXPECT_EQ(decline(*mBob), DOCallContext::Success);
    EXPECT_TRUE(carol->CallIsComplete());
    EXPECT_EQ(carols.mNewMaster.GetDOID(), 3u);
}

// Two that have lost each other must not both stay: the later one leaves them all.
TEST_F(Trio, PartsWithTheLaterOfTwoWhereFaultsArePartial) {
    JobProcessFault::s_bTreatFaultAsPartial = true;
    mStations.mNetwork.Cut(mBob->mStation, mCarol->mStation);
    mStations.Run(60000);
    JobProcessFault::s_bTreatFaultAsPartial = false;
    ExpectAgreement({&*mAlice, &*mBob}, "1 2");
    EXPECT_EQ(mCarol->Others(), "3");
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

TEST(Messages, CanBeDescribed) {
    Stations stations;
    const Member alice(stations); // so that the classes have their numbers
    const DOHandle station = DOHandle::Of(StationHandle::kClassID, 2);
    const std::pair<Message, const char*> kCases[] = {
        {CreateMessage(UpdateMsg{station, 4}),
         "UPDATE message for object c00002 (Station), dataset 4 (StationState)"},
        {CreateMessage(DeleteMsg{{0xFFC00001}}), "DELETE message for object Invalid DOClass ffc00001"},
        {CreateMessage(CallOutcomeMsg{7, DOCallContext::ErrorInvalidRole}),
         "CALL_OUTCOME message for call 7. Outcome is ErrorInvalidRole"},
        {CreateMessage(JoinResponseMsg{JoinResponseMsg::kDenied}), "JOIN_RESPONSE message. Response is 3"},
        {CreateMessage(ActionMsg{station, 6}), "ACTION message for object Station c00002. MethodID: 6"},
        {CreateMessage(RMCCallMsg{9, 2, {station}, station, 6}),
         "RMC_CALL message RMC_ID: 9, Flags: 2, Source: c00002, TargetObject: c00002, MethodID: 6"},
        {CreateMessage(RMCResponseMsg{9, {}}), "RMC_RESPONSE message RMC_ID: 9"},
        {CreateMessage(FetchMsg{9, station, {station}}),
         "FETCH message for object Station c00002, SourceStation: c00002"},
        {CreateMessage(EndOfStreamMsg{{station}}), "EOS message for station c00002"},
        {CreateMessage(GetParticipantsRequestMsg{}), "GET_PARTICIPANTS_REQUEST message"},
        {Message(), "unknown message"},
    };
    for (auto [message, text] : kCases) EXPECT_EQ(ObjDupProtocol::Describe(message), text);
}
