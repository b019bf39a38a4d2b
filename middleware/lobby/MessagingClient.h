#pragma once

// The player's mailbox at the lobby, and messages to and from others. Results must have a place until their
// call is over.

#include "middleware/duplication/ServerProtocol.h"
#include "middleware/lobby/MessagingProtocol.h"
#include "middleware/lobby/ServiceClient.h"

namespace Nimbrel {

// Whoever wants to know of messages as they arrive. They can be of any type.
class MessagingNotificationHandler {
public:
    virtual ~MessagingNotificationHandler() = default;
    virtual void DeliverInstantMessage(const AnyObject& message) = 0; // under the scheduler's lock
};

// Takes the messages that the lobby hands over. Without a handler they are dropped.
class MessageDeliveryServer : public ServerProtocol {
public:
    MessageDeliveryServer();
    void RegisterNotificationHandler(MessagingNotificationHandler* handler);

private:
    void DeliverMessage(const AnyObject& message);

    MessagingNotificationHandler* mHandler = nullptr;
};

class MessagingClient : public ServiceClient {
public:
    explicit MessagingClient(bool delivers) : ServiceClient(11), mDelivers(delivers) {}
    ~MessagingClient() override { RegisterMessagingNotificationHandler(nullptr); }

    // ---- The player's own mailbox

    bool GetMessageHeaders(ProtocolCallContext& call, const ResultRange& range,
                           qVector<UserMessage>* headers);
    bool RetrieveMessages(ProtocolCallContext& call, const qVector<uint32_t>& ids,
                          qVector<AnyObject>* messages, bool flag);
    bool DeleteMessages(ProtocolCallContext& call, const qVector<uint32_t>& ids);

    // ---- Delivery, for clients that were made for it

    // A stored message waits in the recipient's mailbox. Another reaches only somebody who is there.
    bool DeliverMessage(ProtocolCallContext& call, const MessageRecipient& recipient, TextMessage message,
                        bool isStored, uint32_t lifetime);

    // Null: nobody any more.
    void RegisterMessagingNotificationHandler(MessagingNotificationHandler* handler) {
        mDeliveryServer->RegisterNotificationHandler(handler);
    }

private:
    bool RegisterProtocols() override;
    MessageRecipient GetOwnMailbox() const;

    const bool mDelivers;
    const Ref<ClientProtocol> mProtocol = MakeProtocol(MessagingProtocol::kID);
    const Ref<ClientProtocol> mDeliveryProtocol = MakeProtocol(MessageDeliveryProtocol::kID);
    const Ref<MessageDeliveryServer> mDeliveryServer = MakeRef<MessageDeliveryServer>();
};

} // namespace Nimbrel
