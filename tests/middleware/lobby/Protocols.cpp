// What the lobby's services answer: every method is called once within the process, and served with an answer
// that fills each field.

#include "middleware/duplication/ProtocolRequestBroker.h"
#include "middleware/duplication/ServerProtocol.h"
#include "middleware/lobby/AccountManagementProtocol.h"
#include "middleware/lobby/CompetitionClient.h"
#include "middleware/lobby/FriendsProtocol.h"
#include "middleware/lobby/MatchMakingProtocol.h"
#include "middleware/lobby/MessagingProtocol.h"
#include "middleware/lobby/NotificationEventManager.h"
#include "middleware/lobby/PersistentStoreClient.h"
#include "middleware/lobby/TicketGrantingProtocol.h"
#include "tests/middleware/Stations.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

template <class... T> std::vector<uint8_t> BytesOf(const T&... values) {
    Message message;
    Put(message, values...);
    const auto content = message.GetBuffer().GetContent();
    return {content.begin(), content.end()};
}

template <class... R> class CannedServer : public ServerProtocol {
public:
    template <uint16_t ID, class... A>
    CannedServer(Method<ID, Results<R...>(A...)> method, const R&... answer) : mAnswer(answer...) {
        Serve(method, &CannedServer::Answer<A...>);
    }

private:
    template <class... A> std::tuple<R...> Answer(const A&...) { return mAnswer; }
    const std::tuple<R...> mAnswer;
};

struct LobbyProtocols : testing::Test {
    template <uint16_t ID, class... R, class... A>
    void Expect(uint8_t protocol, Method<ID, Results<R...>(A...)> method,
                const std::type_identity_t<R>&... answer) {
        stations.At(station, [&] {
            const Core::Reference core;
            ProtocolRequestBroker broker;
            CannedServer<R...> server(method, answer...);
            ClientProtocol client;
            for (Protocol* side : std::initializer_list<Protocol*>{&server, &client}) {
                side->SetProtocolID(protocol);
                broker.RegisterProtocol(*side);
            }
            client.UseLocalLoopback(1000, 2);

            ProtocolCallContext call;
            std::tuple<R...> results;
            const auto places = std::apply([](auto&... result) { return std::tuple(&result...); }, results);
            EXPECT_TRUE(client.Call(call, method, places, A()...));
            EXPECT_EQ(call.GetOutcome(), qResult::kSuccess) << int(protocol) << "." << ID;
            EXPECT_EQ(BytesOf(results), BytesOf(answer...)) << int(protocol) << "." << ID;
        });
    }

    Stations stations;
    const uint32_t station = stations.Add();
};

const DateTime kDate(2026, 12, 26, 23, 59, 58);
const StationURL kURL = "prudp:/address=10.0.0.2;port=9103";
const Gathering kGathering{.mID = 7, .mHost = 1000, .mMaxParticipants = 4, .mDescription = "a game"};
const AnyGathering kAny(Gathering::kType, kGathering);

} // namespace

TEST_F(LobbyProtocols, OfMatchMaking) {
    using namespace MatchMakingProtocol;
    const auto yes = [this](auto... methods) { (Expect(kID, methods, true), ...); };
    yes(kUnregisterGathering, kMethod3, kUpdateGathering, kMethod5, kMethod6, kMethod7, kMethod8,
        kParticipate, kCancelParticipation, kMethod14, kLaunchSession, kMethod27, kSetState, kMethod31,
        kMethod33, kMethod35, kMethod36);
    const auto gatherings = [this](auto... methods) { (Expect(kID, methods, {kAny, kAny}), ...); };
    gatherings(kMethod17, kMethod18, kMethod19, kMethod20, kMethod22, kMethod23, kMethod24, kMethod25,
               kMethod37);
    Expect(kID, kRegisterGathering, 7);
    Expect(kID, kMethod9, {{1, 2, "come"}, {3, 4, ""}});
    Expect(kID, kMethod10, {{1, 2, "come"}});
    Expect(kID, kMethod13, {1, 2, 3});
    Expect(kID, kMethod15, {{1, "Ann", "hello"}});
    Expect(kID, kMethod16, {kURL});
    Expect(kID, kFindBySingleID, true, kAny);
    Expect(kID, kMethod28, true, "text");
    Expect(kID, kMethod29, true, 9);
    Expect(kID, kMethod32, true, {{1, 2, {0.5f, 1.5f}}});
    Expect(kID, kMethod34, true, {{1, 2, 3}});
    Expect(kID, kMethod38);
    Expect(kID, kMethod39);
    Expect(kID, kUpdateSessionHost);
    Expect(kID, kMethod41, {kURL, kURL});

    Expect(MatchMakingProtocolExt::kID, MatchMakingProtocolExt::kMethod1, true);
    Expect(MatchMakingProtocolExt::kID, MatchMakingProtocolExt::kMethod2, {4, 5});
    Expect(MatchMakingProtocolExt::kID, MatchMakingProtocolExt::kMethod3, {{1, "Ann", "hello"}});
    Expect(MatchMakingProtocolExt::kID, MatchMakingProtocolExt::kMethod4, {{1, {kURL}}});
    Expect(MatchMakingProtocolExt::kID, MatchMakingProtocolExt::kMethod5, "text");
    Expect(MatchMakingProtocolExt::kID, MatchMakingProtocolExt::kMethod6);
}

TEST_F(LobbyProtocols, OfFriendsAndMessages) {
    using namespace FriendsProtocol;
    const auto yes = [this](auto... methods) { (Expect(kID, methods, true), ...); };
    yes(kAddFriend, kMethod2, kMethod3, kMethod4, kMethod5, kMethod6, kClearRelationship, kMethod8);
    Expect(kID, kMethod9, {1000, 1001});
    Expect(kID, kGetDetailedList, {{1001, "Bob", 1, 2, "Online"}});

    const UserMessage header{5, {1000, 1}, 1001, 6, kDate, 900, 1, "subject", "Bob"};
    const AnyObject message(TextMessage::kType, TextMessage{header, "body"});
    Expect(MessagingProtocol::kID, MessagingProtocol::kMethod1, message, {1, 2});
    Expect(MessagingProtocol::kID, MessagingProtocol::kMethod2, 3);
    Expect(MessagingProtocol::kID, MessagingProtocol::kGetMessagesHeaders, {header, header});
    Expect(MessagingProtocol::kID, MessagingProtocol::kMethod4, {message});
    Expect(MessagingProtocol::kID, MessagingProtocol::kRetrieveMessages, {message});
    Expect(MessagingProtocol::kID, MessagingProtocol::kDeleteMessages);
    Expect(MessagingProtocol::kID, MessagingProtocol::kMethod7, 3);
    Expect(MessageDeliveryProtocol::kID, MessageDeliveryProtocol::kDeliverMessage);
}

TEST_F(LobbyProtocols, OfAccounts) {
    using namespace AccountManagementProtocol;
    const AccountData account{1, "Ann", 2, "mail", kDate, kDate, "a", kDate, "b"};
    Expect(kID, kMethod7, qResult::kSuccess, account);
    Expect(kID, kMethod10, true, {kAny});
    Expect(kID, kMethod14, {{1, "Ann"}});
    Expect(kID, kMethod19, kDate, kDate, kDate);
    Expect(kID, kMethod22, account, kAny, kAny);
    Expect(TicketGrantingProtocol::kID, TicketGrantingProtocol::kMethod5, "text");
}

TEST_F(LobbyProtocols, OfCompetitionsAndTheStore) {
    Expect(CompetitionProtocol::kID, CompetitionProtocol::kMethod1, true);
    Expect(CompetitionProtocol::kID, CompetitionProtocol::kMethod2, true);
    Expect(CompetitionProtocol::kID, CompetitionProtocol::kMethod3, true, {1, 2});
    Expect(CompetitionProtocol::kID, CompetitionProtocol::kMethod4, {"a", "b"});
    constexpr uint8_t kBytes[] = {1, 2, 3};
    using namespace PersistentStoreProtocol;
    Expect(PersistentStoreProtocol::kID, kMethod1, {"a", "b"});
    Expect(PersistentStoreProtocol::kID, kMethod2, true);
    Expect(PersistentStoreProtocol::kID, kMethod3, true);
    Expect(PersistentStoreProtocol::kID, kMethod4, true, Buffer(std::span(kBytes)));
    Expect(PersistentStoreProtocol::kID, kMethod5);
    Expect(PersistentStoreProtocol::kID, kMethod6, kAny);
    Expect(PersistentStoreProtocol::kID, kMethod7, {kAny, kAny});
}

// However deep they nest, each is read only when somebody asks for it.
TEST(Competitions, HoldGatheringsOfAnyKind) {
    Competition tournament, outer;
    tournament.mBase = kGathering;
    tournament.mText = "inner";
    outer.mGatherings.emplace_back(Competition::kTournament, tournament);
    outer.mGatherings.push_back(kAny);
    Message message;
    Put(message, AnyGathering(Competition::kType, outer));
    message.SetToBegining();

    AnyGathering any;
    Competition read;
    ASSERT_TRUE(Get(message, any) && any.Is(Competition::kType) && any.Read(read));
    ASSERT_EQ(read.mGatherings.size(), 2u);
    EXPECT_TRUE(read.mGatherings[1].Is(Gathering::kType));
    Competition inner;
    ASSERT_TRUE(read.mGatherings[0].Is(Competition::kTournament) && read.mGatherings[0].Read(inner));
    EXPECT_EQ(inner.mText, "inner");
    EXPECT_EQ(inner.mBase.mMaxParticipants, 4);
}

TEST(Notifications, ReachTheHandlersOfTheDelegate) {
    std::string heard;
    const auto manager = MakeRef<NotificationEventManager>();
    for (const uint32_t key : {2, 1, 3})
        manager->RegisterHandler(key, [&heard, key](const NotificationEvent& event) {
            heard += std::to_string(key) + std::string(event.mText);
        });
    manager->UnregisterHandler(3);
    const Ref<Protocol> copy = manager->Clone();
    static_cast<NotificationEventManager&>(*copy).ProcessNotificationEvent({.mNumbers = {}, .mText = "!"});
    EXPECT_EQ(heard, "1!2!");
}
