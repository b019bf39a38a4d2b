#include "net/NetMessenger.h"

#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/MemStream.h"
#include "net/NetLink.h"
#include "net/NetSession.h"

#include <memory>

NetMessenger TheNetMessenger;

void NetMessenger::Poll() { TheNetLink->Poll(); }

void NetMessenger::DeliverMsg(unsigned station, const NetMessage& message, PacketType type) {
    const unsigned char code = message.ByteCode();
    if (code == NetMessageFactory::kNoByteCode) // it would arrive as another one
        return TheDebug.Notify(MakeString("%s was never registered, so it is not sent", message.Name()));
    MemStream packet;
    packet << code;
    message.Save(packet);
    TheNetLink->Deliver(station, packet.Buffer(), packet.Size(), type, message.VoiceData());
}

void NetMessenger::DispatchMsg(unsigned sender, const void* packet, int size) {
    MemStream payload;
    payload.Write(packet, size);
    payload.Seek(0, BinStream::kSeekBegin);
    unsigned char code = NetMessageFactory::kNoByteCode;
    if (size > 0) payload >> code;
    const std::unique_ptr<NetMessage> message(TheNetMessageFactory.CreateNetMessage(code));
    if (!message || !TheNetSession) return;
    message->Load(payload);
    if (payload.Fail() || !TheNetSession->IsBelieved(*message, NetMessageFactory::GetSender(code), sender))
        return;
    mLastSender = sender;
    message->Dispatch();
}
