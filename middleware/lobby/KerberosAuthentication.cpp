#include "middleware/lobby/KerberosAuthentication.h"

#include "middleware/runtime/BitStream.h"

#include <random>

namespace Nimbrel {

Buffer KerberosAuthentication::PrepareConnectionRequest(const Ticket& ticket, uint32_t connectionID,
                                                        uint32_t& check) {
    check = std::random_device()(); // the server answers in the clear: nobody else may guess it
    BitStream authenticator;
    authenticator << ticket.GetSource() << connectionID << check;
    Buffer enciphered;
    KerberosEncryption::Encrypt(authenticator.GetBuffer(), enciphered, ticket.GetSessionKey());

    BitStream request;
    request << ticket.GetContent() << enciphered;
    return request.GetBuffer();
}

Ref<Ticket> KerberosAuthentication::ValidateConnectionRequest(const Buffer& request, Buffer& response,
                                                              const KerberosEncryption& cipher,
                                                              uint32_t target, uint32_t& connectionID) {
    BitStream stream(MakeRef<Buffer>(request));
    Buffer content, enciphered;
    stream >> content >> enciphered;
    const Ref<Ticket> ticket = stream.HasFailed() ? nullptr : Ticket::FromPeer(content, cipher, target);
    const auto plain = MakeRef<Buffer>();
    if (!ticket || !KerberosEncryption::Decrypt(enciphered, *plain, ticket->GetSessionKey())) return nullptr;

    BitStream authenticator(plain);
    uint32_t source = 0, connection = 0, check = 0;
    authenticator >> source >> connection >> check;
    const bool isWhole = !authenticator.HasFailed() && !authenticator.CanExtract(1);
    if (!isWhole || source != ticket->GetSource()) return nullptr;

    connectionID = connection;
    BitStream answer, nested;
    answer << check + 1;
    nested << answer;
    response = nested.GetBuffer();
    return ticket;
}

bool KerberosAuthentication::ValidateConnectionResponse(const Buffer& response, uint32_t check) {
    BitStream nested(MakeRef<Buffer>(response)), answer;
    nested >> answer;
    uint32_t answered = 0;
    answer >> answered;
    return !nested.HasFailed() && !answer.HasFailed() && answered == check + 1;
}

} // namespace Nimbrel
