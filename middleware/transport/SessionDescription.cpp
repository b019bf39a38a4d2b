#include "middleware/transport/SessionDescription.h"

namespace Nimbrel {

namespace {

constexpr uint8_t kFormat = 1;
constexpr size_t kLongestAttributes = 1023;

void Write(ByteStream& stream, const SessionDescription::Text& text) {
    if (text)
        stream.AppendString(*text);
    else
        stream << uint16_t(0);
}

void Read(ByteStream& stream, SessionDescription::Text& text) {
    String read;
    if (stream.ExtractString(read)) text = read;
}

} // namespace

// ---- Attributes

bool SessionDescription::SetAttribute(std::string_view name, std::string_view value) {
    constexpr size_t kLongest = 127;
    if (name.size() > kLongest || value.size() > kLongest) return false;
    if (name.find('=') != name.npos || value.find('|') != value.npos) return false;
    mAttributes[String(name)] = value;
    return true;
}

String SessionDescription::StreamAttributesOut(size_t longest) const {
    String text;
    for (const auto& [name, value] : mAttributes) text.append(name).append("=").append(value).append("|");
    return text.substr(0, longest);
}

void SessionDescription::StreamAttributesIn(std::string_view text) {
    mAttributes.clear();
    while (true) {
        const size_t equals = text.find('='), end = text.find('|', equals);
        if (equals == text.npos || end == text.npos) return;
        SetAttribute(text.substr(0, equals), text.substr(equals + 1, end - equals - 1));
        text.remove_prefix(end + 1);
    }
}

// ---- The wire

void SessionDescription::AddSourceTo(ByteStream& stream) const {
    stream << kFormat;
    Write(stream, applicationTitle);
    Write(stream, sessionName);
    stream << version << build << uint32_t(0) << sessionID;
    Write(stream, discoveryType);
    Write(stream, discoveryContext);
    Write(stream, stationURL);
    stream.AppendString(StreamAttributesOut(kLongestAttributes));
}

bool SessionDescription::ExtractFrom(ByteStream& stream) {
    if (stream.Extract<uint8_t>() != kFormat) return false;
    uint32_t reserved;
    Read(stream, applicationTitle);
    Read(stream, sessionName);
    stream >> version >> build >> reserved >> sessionID;
    Read(stream, discoveryType);
    Read(stream, discoveryContext);
    Read(stream, stationURL);
    String attributes;
    stream.ExtractString(attributes, kLongestAttributes + 1);
    StreamAttributesIn(attributes);
    return true;
}

} // namespace Nimbrel
