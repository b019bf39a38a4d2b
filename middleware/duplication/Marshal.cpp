#include "middleware/duplication/Marshal.h"

#include <algorithm>
#include <limits>

namespace Nimbrel {

// That many bytes, or none when the message is shorter.
static qBuffer GetBytes(Message& message, uint32_t count) {
    if (!message.ValidateBufferLimit(count)) return {};
    qBuffer bytes(count);
    message.ExtractRaw(bytes.data(), count);
    return bytes;
}

void Wire<String>::Get(Message& message, String& text) {
    const auto count = message.Extract<uint16_t>();
    if (count == 0) return;
    const qBuffer bytes = GetBytes(message, count);
    text.assign(bytes.begin(), std::find(bytes.begin(), bytes.end(), 0));
}

void Wire<StationURL>::Get(Message& message, StationURL& url) {
    String text = url.GetURL();
    if (Nimbrel::Get(message, text)) url = StationURL::FromStation(text);
}

void Wire<Buffer>::Put(Message& message, const Buffer& buffer) {
    message << buffer.GetContentSize() << buffer;
}

void Wire<Buffer>::Get(Message& message, Buffer& buffer) {
    const qBuffer bytes = GetBytes(message, message.Extract<uint32_t>());
    buffer = Buffer(std::span(bytes));
}

void Wire<qBuffer>::Put(Message& message, const qBuffer& buffer) {
    if (buffer.size() > std::numeric_limits<uint16_t>::max()) return message.SetFailed();
    message << uint16_t(buffer.size());
    message.AppendRaw(buffer.data(), uint32_t(buffer.size()));
}

void Wire<qBuffer>::Get(Message& message, qBuffer& buffer) {
    buffer = GetBytes(message, message.Extract<uint16_t>());
}

void Wire<BufferTail>::Put(Message& message, const BufferTail& tail) {
    message.AppendRaw(tail.mBytes.data(), uint32_t(tail.mBytes.size()));
}

void Wire<BufferTail>::Get(Message& message, BufferTail& tail) {
    tail.mBytes = GetBytes(message, message.GetBytesLeft());
}

void Wire<AnyObject>::Put(Message& message, const AnyObject& object) {
    Nimbrel::Put(message, object.mType, object.mRecord);
}

void Wire<AnyObject>::Get(Message& message, AnyObject& object) {
    if (!Nimbrel::Get(message, object.mType, object.mRecord)) return;
    if (object.mRecord.GetContentSize() < Message::kHeaderSize) message.SetFailed();
}

} // namespace Nimbrel
