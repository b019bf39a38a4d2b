// What a session takes from stations that have not joined it, from members that overstep, and from those that
// ask to join.

#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/IDGenerator.h"
#include "middleware/duplication/JobJoinSession.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/PromotionReferee.h"
#include "tests/middleware/Member.h"
#include "tests/middleware/Party.h"

using namespace Nimbrel;

namespace {

constexpr DOHandle StationOf(uint32_t id) { return DOHandle::Of(StationHandle::kClassID, id); }

StationURL URLOf(const Member& member) {
    StationURL url;
    url.SetInetAddress(InetAddress(TestNetwork::AddressOf(member.mStation), Party::kPort));
    url.SetStreamID(1);
    return url;
}

// Speaks the protocol, but is no station.
class Stranger : public Party {
public:
    using Party::Party;

    bool Connect(const Member& host, DOHandle asStation, DOHandle target = {}) {
        At([&] {
            Message request;
            Put(request, asStation, target);
            const auto content = request.GetBuffer().GetContent().subspan(Message::kHeaderSize);
            mEndPoint = mStream->OpenEndPoint(URLOf(host));
            mEndPoint->RegisterEventHandler(this);
            mResult.reset();
            mEndPoint->_Connect(
                MakeRef<Buffer>(content), MakeRef<Buffer>(),
                [this](EndPoint&, qResult result) { mResult = result; }, 2000);
        });
        mStations.RunUntil([&] { return mResult.has_value(); }, 3000);
        return mResult && *mResult;
    }
    void Send(Message message) {
        At([&] {
            auto sealed = MakeRef<Buffer>(message.GetBuffer());
            sealed->AppendCheckSum(0);
            mEndPoint->_Send(sealed, EndPoint::kReliable);
        });
        mStations.Run(50);
    }
    bool WasAnsweredWith(uint8_t type) const {
        return std::ranges::any_of(mReceived, [=](const std::string& message) {
            return message.size() > Message::kHeaderSize && uint8_t(message[Message::kHeaderSize]) == type;
        });
    }
};

// Everything that changes something.
std::vector<Message> Orders(DOHandle sender) {
    const auto withByte = [](Message message, uint8_t value) {
        message << value;
        return message;
    };
    Message state = CreateMessage(UpdateMsg{g_hdoSession, 3});
    Message nothing; // no datasets
    Message call = CreateMessage(RMCCallMsg{1, DOCallContext::kToMaster, {sender}, g_hdoSession, 9});
    Put(call, sender);
    std::vector<Message> orders;
    orders.push_back(withByte(std::move(state), Session::kTerminating));
    orders.push_back(CreateMessage(DeleteMsg{g_hdoSession}));
    orders.push_back(CreateMessage(DeleteMsg{StationOf(1)}));
    orders.push_back(std::move(call));
    orders.push_back(
        CreateMessage(MigrateObjectMsg{1, {StationOf(1)}, g_hdoSession, {StationOf(2)}, 100, {}}));
    orders.push_back(CreateMessage(CreateDuplicaMsg{StationOf(77), {StationOf(77)}, 2, nothing.GetBuffer()}));
    orders.push_back(CreateMessage(CreateAndPromoteDuplicaMsg{
        1, DOHandle::Of(g_hdoSessionClock.GetDOClassID(), 5), {StationOf(1)}, 2, nothing.GetBuffer(), {}}));
    orders.push_back(CreateMessage(EndOfStreamMsg{{StationOf(1)}}));
    return orders;
}

class Strangers : public testing::Test {
protected:
    Strangers() { EXPECT_TRUE(mHost.Create()); }

    void ExpectUnharmed(const std::string& stations, size_t objects) {
        mStations.Run(3000);
        EXPECT_EQ(mHost.Others(), stations);
        EXPECT_EQ(mHost.CountObjects(), objects);
        mHost.At([] {
            EXPECT_EQ(Session::GetRole(), Session::kMaster);
            EXPECT_EQ(Session::GetInstance()->GetSystemState(), Session::kRunning);
        });
    }

    Stations mStations;
    Member mHost{mStations};
};

} // namespace

TEST_F(Strangers, GetNoFurtherThanAskingToJoin) {
    const size_t objects = mHost.CountObjects();
    Stranger stranger(mStations);
    ASSERT_TRUE(stranger.Connect(mHost, {}));
    for (Message& order : Orders(StationOf(1))) stranger.Send(std::move(order));
    ExpectUnharmed("1", objects);
    EXPECT_TRUE(stranger.mReceived.empty());

    stranger.Send(CreateMessage(GetParticipantsRequestMsg{}));
    EXPECT_TRUE(stranger.WasAnsweredWith(GetParticipantsResponseMsg::kType));
    stranger.Send(CreateMessage(JoinRequestMsg{})); // in no version
    EXPECT_TRUE(stranger.WasAnsweredWith(JoinResponseMsg::kType));
    ExpectUnharmed("1", objects);
}

TEST_F(Strangers, CannotPoseAsStations) {
    Member bob(mStations);
    ASSERT_TRUE(bob.Join(mHost));
    Stranger stranger(mStations);
    const DOHandle kNames[] = {StationOf(1), StationOf(2), StationOf(99), g_hdoSession, StationOf(0)};
    for (const DOHandle name : kNames) EXPECT_FALSE(stranger.Connect(mHost, name)) << name.mValue;
    EXPECT_FALSE(stranger.Connect(mHost, {}, StationOf(2))); // it is not for that one
    ASSERT_TRUE(stranger.Connect(mHost, {}, StationOf(1)));
}

TEST_F(Strangers, DoNoHarmAsMembers) {
    Member bob(mStations);
    ASSERT_TRUE(bob.Join(mHost));
    mStations.Run(1000);
    const size_t objects = mHost.CountObjects();
    bob.At([] {
        for (Message& order : Orders(StationOf(1)))
            Station::Find(StationOf(1))->Send(order, EndPoint::kReliable);
    });
    ExpectUnharmed("1 2", objects);
}

TEST_F(Strangers, AreCutOffWhenTheyFloodAStation) {
    Stranger stranger(mStations);
    ASSERT_TRUE(stranger.Connect(mHost, {}));
    const Ref<EndPoint> endPoint = mHost.At([&] {
        const Ref<EndPoint> flooded = DOCore::GetInstance()->GetStream().OpenEndPoint(stranger.GetURL());
        const auto message = MakeRef<Buffer>(CreateMessage(GetParticipantsRequestMsg{}).GetBuffer());
        message->AppendCheckSum(0);
        for (int i = 0; i < 5000; i++) ObjDupProtocol::GetInstance()->Receive(*flooded, *message);
        return flooded;
    });
    EXPECT_TRUE(endPoint->PeerIsConnected());
    mStations.Run(3000);
    EXPECT_FALSE(endPoint->PeerIsConnected());
    ExpectUnharmed("1", mHost.CountObjects());
}

TEST(Joining, IsForTheSameProgramAlone) {
    const ProcessAuthentication own = ProcessAuthentication::OfThisProcess(0);
    const struct {
        const char* mWhat;
        void (*mChange)(ProcessAuthentication& joiner);
        bool mMayJoin;
    } kCases[] = {
        {"nothing", [](auto&) {}, true},
        {"revision", [](auto& joiner) { joiner.mRevision++; }, true},
        {"lower half of the build", [](auto& joiner) { joiner.mProductBuild ^= 0xFFFF; }, true},
        {"upper half of the build", [](auto& joiner) { joiner.mProductBuild ^= 0x10000; }, false},
        {"major version", [](auto& joiner) { joiner.mMajorVersion++; }, false},
        {"minor version", [](auto& joiner) { joiner.mMinorVersion++; }, false},
        {"product version", [](auto& joiner) { joiner.mProductVersion++; }, false},
        {"title", [](auto& joiner) { joiner.mTitleChecksum++; }, false},
        {"title, which it ignores",
         [](auto& joiner) {
             joiner.mTitleChecksum++;
             joiner.mFlags = ProcessAuthentication::kIgnoresTitle;
         },
         true},
        {"flags", [](auto& joiner) { joiner.mFlags = 8; }, false},
    };
    for (const auto& [what, change, mayJoin] : kCases) {
        ProcessAuthentication joiner = own;
        change(joiner);
        EXPECT_EQ(own.Authenticate(joiner, 7), mayJoin) << what;
    }
    EXPECT_EQ(ProcessAuthentication::ComputeTitleChecksum("a\xFF"), 'a' - 1u);
}

// Only the session's master lets anybody in.
TEST(Joining, IsPassedOnToTheMaster) {
    Stations stations;
    Member alice(stations), bob(stations), carol(stations);
    ASSERT_TRUE(alice.Create());
    ASSERT_TRUE(bob.Join(alice));
    stations.Run(500);
    EXPECT_TRUE(carol.Join(bob));
    stations.Run(1000);
    ExpectAgreement({&alice, &bob, &carol}, "1 2 3");
    EXPECT_FALSE(carol.Join(alice)); // once is enough
}

TEST(Joining, FailsWhereThereIsNoSession) {
    Stations stations;
    Member alice(stations), bob(stations);
    EXPECT_FALSE(bob.Join(alice, 100000));
    EXPECT_EQ(bob.mCall->GetOutcome(), JobJoinSession::kJoinFailed);
    ASSERT_TRUE(alice.Create());
    EXPECT_TRUE(bob.Join(alice));
}
