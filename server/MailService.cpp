#include "server/MailService.h"

#include "core/Contains.h"
#include "server/Lobby.h"

namespace LobbyServer {

using namespace Nimbrel;

// ---- The mailboxes

MailboxService::MailboxService(Lobby& lobby) : HallService(lobby, MessagingProtocol::kID) {
    Serve(MessagingProtocol::kGetMessagesHeaders, &MailboxService::GetMessagesHeaders);
    Serve(MessagingProtocol::kRetrieveMessages, &MailboxService::RetrieveMessages);
    Serve(MessagingProtocol::kDeleteMessages, &MailboxService::DeleteMessages);
}

bool MailboxService::IsOwn(const MessageRecipient& mailbox) {
    if (mailbox.mPrincipalID == GetCaller().mPrincipalID) return true;
    return Refuse(kAccessDenied);
}

TextMessage MailboxService::Read(const Letter& letter) const {
    const String sender = mLobby.mAccounts.GetName(letter.mSender);
    return {.mMessage = {.mID = letter.mID,
                         .mRecipient = {letter.mRecipient, MessageRecipient::kPlayer},
                         .mSender = letter.mSender,
                         .mTime = DateTime(letter.mTime),
                         .mIsStored = 1,
                         .mSubject = sender,
                         .mSenderName = sender},
            .mBody = letter.mBody};
}

qVector<UserMessage> MailboxService::GetMessagesHeaders(const MessageRecipient& mailbox,
                                                        const ResultRange& range) {
    qVector<UserMessage> headers;
    if (!IsOwn(mailbox)) return headers;
    const std::vector<Letter> letters = mLobby.mMailboxes.GetAll(mailbox.mPrincipalID);
    for (size_t i = range.mOffset; i < letters.size() && headers.size() < range.mSize; ++i)
        headers.push_back(Read(letters[i]).mMessage);
    return headers;
}

qVector<AnyObject> MailboxService::RetrieveMessages(const MessageRecipient& mailbox,
                                                    const qVector<uint32_t>& ids, bool) {
    qVector<AnyObject> messages;
    if (!IsOwn(mailbox)) return messages;
    for (const Letter& letter : mLobby.mMailboxes.GetAll(mailbox.mPrincipalID))
        if (Contains(ids, letter.mID)) messages.emplace_back(TextMessage::kType, Read(letter));
    return messages;
}

void MailboxService::DeleteMessages(const MessageRecipient& mailbox, const qVector<uint32_t>& ids) {
    if (!IsOwn(mailbox)) return;
    for (const uint32_t id : ids) mLobby.mMailboxes.Delete(mailbox.mPrincipalID, id);
}

// ---- Delivery

DeliveryService::DeliveryService(Lobby& lobby, ClientProtocol& messenger)
    : HallService(lobby, MessageDeliveryProtocol::kID), mMessenger(messenger) {
    Serve(MessageDeliveryProtocol::kDeliverMessage, &DeliveryService::DeliverMessage);
}

// Who sends it is for the server to say.
void DeliveryService::DeliverMessage(const AnyObject& any) {
    constexpr size_t kLongestBody = 128;
    TextMessage text;
    if (!any.Is(TextMessage::kType) || !any.Read(text) || text.mBody.size() > kLongestBody)
        return void(Refuse(qResult::kInvalidArgument));

    const uint32_t sender = GetCaller().mPrincipalID, recipient = text.mMessage.mRecipient.mPrincipalID;
    if (!mLobby.mFriends.AreFriends(sender, recipient)) return void(Refuse(kAccessDenied));

    const DateTime now = DateTime::GetSystemTime();
    if (text.mMessage.mIsStored)
        return mLobby.mMailboxes.Put(
            {.mRecipient = recipient, .mSender = sender, .mBody = text.mBody, .mTime = uint64_t(now)});

    const Visitor* player = mLobby.mVisitors.FindPlayer(recipient);
    if (!player) return;
    text.mMessage.mSender = sender;
    text.mMessage.mTime = now;
    text.mMessage.mSubject = text.mMessage.mSenderName = mLobby.mAccounts.GetName(sender);
    Tell(*player, mMessenger, MessageDeliveryProtocol::kDeliverMessage, {TextMessage::kType, text});
}

} // namespace LobbyServer
