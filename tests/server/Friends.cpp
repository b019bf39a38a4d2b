// Friends and the messages between them.

#include "middleware/lobby/FriendsClient.h"
#include "middleware/lobby/MessagingClient.h"
#include "tests/server/TestServer.h"

using namespace Nimbrel;

namespace {

struct FriendLobby : testing::Test {
    Stations stations;
    TestServer server{stations};
    TestPlayer ann{server, "Ann"}, bob{server, "Bob"};

    static qResult Add(TestPlayer& player, uint32_t other) {
        return player.Call(FriendsProtocol::kID, FriendsProtocol::kAddFriend, {}, other, 0, "");
    }
    // "Bob Online, Eve Offline"
    static std::string List(TestPlayer& player, uint8_t relationship) {
        qVector<FriendData> list;
        EXPECT_EQ(player.Call(FriendsProtocol::kID, FriendsProtocol::kGetDetailedList, {&list}, relationship,
                              false),
                  qResult::kSuccess);
        std::string text;
        for (const FriendData& row : list)
            text += (text.empty() ? "" : ", ") + std::string(row.mName) + " " + std::string(row.mStatus);
        return text;
    }
    static AnyObject Message(uint32_t recipient, const String& body, bool isStored) {
        const TextMessage message{.mMessage = {.mRecipient = {recipient, MessageRecipient::kPlayer},
                                               .mSender = 4711,
                                               .mIsStored = isStored,
                                               .mSenderName = "somebody else"},
                                  .mBody = body};
        return {TextMessage::kType, message};
    }
    static qResult Send(TestPlayer& player, const AnyObject& message) {
        return player.Call(MessageDeliveryProtocol::kID, MessageDeliveryProtocol::kDeliverMessage, {},
                           message);
    }
};

struct Inbox : MessagingNotificationHandler {
    void DeliverInstantMessage(const AnyObject& message) override { EXPECT_TRUE(message.Read(mLast)); }
    TextMessage mLast;
};

} // namespace

TEST_F(FriendLobby, BothMustAddTheOther) {
    EXPECT_EQ(Add(ann, ann.GetID()), kInvalidPID);
    EXPECT_EQ(Add(ann, 4711), kInvalidPID);
    EXPECT_EQ(Add(ann, bob.GetID()), qResult::kSuccess);
    EXPECT_EQ(Add(ann, bob.GetID()), qResult::kSuccess); // once more changes nothing
    EXPECT_EQ(List(ann, FriendsProtocol::kFriends), "");
    EXPECT_EQ(List(ann, FriendsProtocol::kUnanswered), "Bob Offline"); // wherever he is
    EXPECT_EQ(List(bob, FriendsProtocol::kUnanswered), "");

    EXPECT_EQ(Add(bob, ann.GetID()), qResult::kSuccess);
    EXPECT_EQ(List(ann, FriendsProtocol::kFriends), "Bob Online");
    EXPECT_EQ(List(ann, FriendsProtocol::kUnanswered), "");
    const uint32_t bobsID = bob.GetID();
    bob.Await([&](CallContext& call) { return bob.mBackEnd->Logout(call); });
    EXPECT_EQ(List(ann, FriendsProtocol::kFriends), "Bob Offline");

    EXPECT_EQ(ann.Call(FriendsProtocol::kID, FriendsProtocol::kClearRelationship, {}, bobsID),
              qResult::kSuccess);
    EXPECT_EQ(List(ann, FriendsProtocol::kFriends) + List(ann, FriendsProtocol::kUnanswered), "");
}

TEST_F(FriendLobby, SendMessagesUnderTheirOwnName) {
    std::optional<MessagingClient> messaging;
    Inbox inbox;
    bob.At([&] {
        messaging.emplace(true).Bind(bob.mCredentials.Get());
        messaging->RegisterMessagingNotificationHandler(&inbox);
    });
    const AnyObject note = Message(bob.GetID(), "hello", false);
    EXPECT_EQ(Send(ann, note), kAccessDenied); // no friends yet
    Add(ann, bob.GetID());
    EXPECT_EQ(Send(ann, note), kAccessDenied);
    Add(bob, ann.GetID());
    EXPECT_EQ(Send(ann, note), qResult::kSuccess);
    stations.Run(100);
    EXPECT_EQ(inbox.mLast.mBody, "hello");
    EXPECT_EQ(inbox.mLast.mMessage.mSender, ann.GetID());
    EXPECT_EQ(inbox.mLast.mMessage.mSenderName, "Ann");

    EXPECT_EQ(Send(ann, Message(bob.GetID(), String(129, 'x'), false)), qResult::kInvalidArgument);
    EXPECT_EQ(Send(ann, AnyObject("UserMessage", UserMessage())), qResult::kInvalidArgument);
    bob.At([&] { messaging.reset(); });
}

TEST_F(FriendLobby, HaveAMailboxThatOnlyTheyCanOpen) {
    Add(ann, bob.GetID());
    Add(bob, ann.GetID());
    EXPECT_EQ(Send(ann, Message(bob.GetID(), "first", true)), qResult::kSuccess);
    EXPECT_EQ(Send(ann, Message(bob.GetID(), "second", true)), qResult::kSuccess); // in its place

    std::optional<MessagingClient> messaging;
    bob.At([&] { messaging.emplace(true).Bind(bob.mCredentials.Get()); });
    qVector<UserMessage> headers;
    const auto list = [&] {
        return bob.Await([&](ProtocolCallContext& call) {
            return messaging->GetMessageHeaders(call, {0, 100}, &headers);
        });
    };
    ASSERT_EQ(list(), qResult::kSuccess);
    ASSERT_EQ(headers.size(), 1u);
    EXPECT_EQ(headers[0].mSenderName, "Ann");

    const uint32_t id = headers[0].mID;
    const MessageRecipient mailbox{bob.GetID(), MessageRecipient::kPlayer};
    EXPECT_EQ(ann.Call(MessagingProtocol::kID, MessagingProtocol::kRetrieveMessages, {}, mailbox, {id}, true),
              kAccessDenied);
    EXPECT_EQ(ann.Call(MessagingProtocol::kID, MessagingProtocol::kDeleteMessages, {}, mailbox, {id}),
              kAccessDenied);

    qVector<AnyObject> messages;
    EXPECT_EQ(bob.Await([&](ProtocolCallContext& call) {
        return messaging->RetrieveMessages(call, {id}, &messages, true);
    }),
              qResult::kSuccess);
    TextMessage text;
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_TRUE(messages[0].Read(text));
    EXPECT_EQ(text.mBody, "second");

    EXPECT_EQ(bob.Await([&](ProtocolCallContext& call) { return messaging->DeleteMessages(call, {id}); }),
              qResult::kSuccess);
    EXPECT_EQ(list(), qResult::kSuccess);
    EXPECT_TRUE(headers.empty());
    bob.At([&] { messaging.reset(); });
}
