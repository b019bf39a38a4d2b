#pragma once

// What a session tells those who look for one: its name, the program it belongs to, and where to join it.
//
// On the wire, with the bytes that each field takes:
//
//     1 (1), application title, session name, version 4, build 4, 0 (4), session id 4,
//     discovery type, discovery context, station URL, attributes
//
// A text is its length with the terminating zero (2) and then both; one that was never set has length 0.

#include "middleware/runtime/ByteStream.h"

#include <functional>
#include <optional>

namespace Nimbrel {

class SessionDescription {
public:
    using Text = std::optional<String>; // one that was never set is not an empty one

    Text applicationTitle, sessionName;
    Text stationURL;
    Text discoveryType,
        discoveryContext; // the protocol that publishes or found the session, and its own remarks
    uint32_t version = 0, build = 0;
    uint32_t sessionID = 0;

    // For the session: a discovery protocol has changed the description.
    std::function<void()> updateCallback;

    // ---- Pairs of texts, up to 127 characters each: "name=value|name=value|"

    const qMap<String, String>& GetAttributes() const { return mAttributes; }
    bool SetAttribute(std::string_view name, std::string_view value); // refuses what could not be read again

    String StreamAttributesOut(size_t longest) const; // cuts the text, perhaps within a pair
    void StreamAttributesIn(std::string_view text);   // leaves out what it does not understand

    // ---- The wire

    void AddSourceTo(ByteStream& stream) const;

    // False for another format. What the stream lacks keeps its value.
    bool ExtractFrom(ByteStream& stream);

private:
    qMap<String, String> mAttributes;
};

} // namespace Nimbrel
