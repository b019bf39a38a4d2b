#pragma once
// The players' mailboxes, and the delivery of messages between friends. Nobody opens another's.

#include "middleware/lobby/MessagingProtocol.h"
#include "server/Service.h"

namespace LobbyServer {

struct Letter;

class MailboxService : public HallService {
public:
    explicit MailboxService(Lobby& lobby);

private:
    Nimbrel::qVector<Nimbrel::UserMessage> GetMessagesHeaders(const Nimbrel::MessageRecipient&,
                                                              const Nimbrel::ResultRange& range);
    Nimbrel::qVector<Nimbrel::AnyObject> RetrieveMessages(const Nimbrel::MessageRecipient&,
                                                          const Nimbrel::qVector<uint32_t>& ids, bool);
    void DeleteMessages(const Nimbrel::MessageRecipient&, const Nimbrel::qVector<uint32_t>& ids);

    bool IsOwn(const Nimbrel::MessageRecipient& mailbox); // otherwise the call is refused
    Nimbrel::TextMessage Read(const Letter& letter) const;
};

class DeliveryService : public HallService {
public:
    // The client is for handing messages over.
    DeliveryService(Lobby& lobby, Nimbrel::ClientProtocol& messenger);

private:
    void DeliverMessage(const Nimbrel::AnyObject& message);

    Nimbrel::ClientProtocol& mMessenger;
};

} // namespace LobbyServer
