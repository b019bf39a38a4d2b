#include "middleware/lobby/MessagingClient.h"

namespace Nimbrel {

// ---- MessageDeliveryServer

MessageDeliveryServer::MessageDeliveryServer() : ServerProtocol(kAnswersUnknown) {
    SetProtocolID(MessageDeliveryProtocol::kID);
    Serve(MessageDeliveryProtocol::kDeliverMessage, &MessageDeliveryServer::DeliverMessage);
}

void MessageDeliveryServer::RegisterNotificationHandler(MessagingNotificationHandler* handler) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mHandler = handler;
}

void MessageDeliveryServer::DeliverMessage(const AnyObject& message) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (mHandler) mHandler->DeliverInstantMessage(message);
}

// ---- MessagingClient

bool MessagingClient::RegisterProtocols() {
    return RegisterProtocol(mProtocol) &&
           (!mDelivers || (RegisterProtocol(mDeliveryServer) && RegisterProtocol(mDeliveryProtocol)));
}

MessageRecipient MessagingClient::GetOwnMailbox() const {
    return {GetCredentials() ? GetCredentials()->GetPrincipalID() : 0, MessageRecipient::kPlayer};
}

bool MessagingClient::GetMessageHeaders(ProtocolCallContext& call, const ResultRange& range,
                                        qVector<UserMessage>* headers) {
    return mProtocol->Call(call, MessagingProtocol::kGetMessagesHeaders, {headers}, GetOwnMailbox(), range);
}

bool MessagingClient::RetrieveMessages(ProtocolCallContext& call, const qVector<uint32_t>& ids,
                                       qVector<AnyObject>* messages, bool flag) {
    return mProtocol->Call(call, MessagingProtocol::kRetrieveMessages, {messages}, GetOwnMailbox(), ids,
                           flag);
}

bool MessagingClient::DeleteMessages(ProtocolCallContext& call, const qVector<uint32_t>& ids) {
    return mProtocol->Call(call, MessagingProtocol::kDeleteMessages, {}, GetOwnMailbox(), ids);
}

bool MessagingClient::DeliverMessage(ProtocolCallContext& call, const MessageRecipient& recipient,
                                     TextMessage message, bool isStored, uint32_t lifetime) {
    message.mMessage.mRecipient = recipient;
    message.mMessage.mIsStored = isStored;
    message.mMessage.mLifetime = lifetime;
    return mDeliveryProtocol->Call(call, MessageDeliveryProtocol::kDeliverMessage, {},
                                   AnyObject(TextMessage::kType, message));
}

} // namespace Nimbrel
