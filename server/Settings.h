#pragma once

#include "middleware/runtime/Key.h"
#include "middleware/runtime/String.h"

#include <optional>

namespace LobbyServer {

using Nimbrel::String; // rather than the one that the settings' reader brings along

// The values of the configuration's `net` block that games and the server have in common, and what this
// server has of its own.
struct Settings {
    uint16_t mPort = 9200; // the gate's; the hall has the next one
    Nimbrel::String mAccessKey{};
    Nimbrel::String mGuestPassword{};
    Nimbrel::qVector<Nimbrel::String> mRefusedWords{};
    Nimbrel::Key mCipherKey{};  // of all packets; empty: the middleware's own
    Nimbrel::String mMessage{}; // of the day; empty: none
};

// From the script file that the games' disc is made of. Nothing, and a word to the terminal, when there is
// none.
std::optional<Settings> ReadSettings(const char* file);

} // namespace LobbyServer
