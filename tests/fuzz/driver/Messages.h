#pragma once
// Inputs for readers of network messages: who sends, and then the messages, each behind its length in two
// bytes.

#include <cstdint>
#include <string>
#include <string_view>

// A world is made for one of so many senders, receives each message, and is looked at once all are there.
template <class World, class Sender> void ReceiveMessages(const std::string& input, Sender senders) {
    if (input.empty()) return;
    World world(Sender(uint8_t(input[0]) % senders));
    std::string_view rest = std::string_view(input).substr(1);
    while (rest.size() >= 2) {
        const size_t length = uint8_t(rest[0]) | uint8_t(rest[1]) << 8;
        const std::string_view message = rest.substr(2, length);
        world.Receive(message);
        rest.remove_prefix(2 + message.size());
    }
    world.Check();
}
