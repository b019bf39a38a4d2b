// Descriptions of sessions, as any station on the local network may send them.
#include "middleware/transport/SessionDescription.h"
#include "tests/fuzz/driver/Driver.h"

using namespace Nimbrel;

std::vector<std::string> FuzzSeeds() {
    SessionDescription description;
    description.applicationTitle = "Falwen";
    description.sessionName = "";
    description.stationURL = "prudp:/address=10.0.0.2;port=9103";
    description.version = 1;
    description.sessionID = 0xFFFFFFFF;
    description.SetAttribute("song", "gaslight");
    description.SetAttribute("players", "4");
    ByteStream stream;
    description.AddSourceTo(stream);
    const auto content = stream.GetBuffer().GetContent();
    return {std::string(content.begin(), content.end())};
}

void FuzzRead(const std::string& input) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(input.data());
    ByteStream stream(MakeRef<Buffer>(std::span(bytes, input.size())));
    SessionDescription description;
    if (!description.ExtractFrom(stream)) return;

    // What was understood can be told again.
    ByteStream copy;
    description.AddSourceTo(copy);
    SessionDescription again;
    if (!again.ExtractFrom(copy) || again.sessionID != description.sessionID) abort();
}
