#include "middleware/transport/Message.h"

namespace Nimbrel {

Message::Message() { Clear(); }

Message::Message(Ref<Buffer> received) : ByteStream(std::move(received)) {
    const uint32_t size = Extract<uint32_t>();
    mIsValid = !HasFailed() && size == GetBytesLeft();
}

void Message::Clear() {
    ByteStream::Clear();
    mIOTime = Time();
    *this << uint32_t(0);
    SetPosition(kHeaderSize);
}

Buffer& Message::GetBuffer() {
    Buffer& buffer = ByteStream::GetBuffer();
    const uint32_t size = GetSize();
    buffer.AppendData(&size, sizeof size, 0);
    return buffer;
}

void Message::AppendMessage(Message& inner) { *this << inner.GetBuffer(); }

void Message::AddDataFromMessage(const Message& message) {
    const Buffer& content = message.ByteStream::GetBuffer();
    AppendRaw(content.GetContentPtr() + kHeaderSize, message.GetSize());
}

void Message::SetToBegining() { SetPosition(kHeaderSize); }

bool Message::ExtractMessage(Message& inner) {
    const uint32_t size = Extract<uint32_t>();
    if (HasFailed() || !ValidateBufferLimit(size)) return false;
    inner.AppendRaw(ByteStream::GetBuffer().GetContentPtr() + GetPosition(), size);
    return SetPosition(GetPosition() + size);
}

} // namespace Nimbrel
