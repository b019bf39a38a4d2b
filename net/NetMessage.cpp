#include "net/NetMessage.h"

#include "core/BinStream.h"

void NetMessage::Save(BinStream& stream) const {
    Record record(stream, Record::kSave);
    const_cast<NetMessage*>(this)->SyncRecord(record); // which only reads the message then
}

void NetMessage::Load(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncRecord(record);
}

unsigned char NetMessage::ByteCode() const { return TheNetMessageFactory.GetNetMessageByteCode(Name()); }
