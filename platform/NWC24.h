#pragma once

// Who this console is to its online services. A file of random bytes in the internal storage, made at first
// use, is all that there is to know: whoever has it is this console.

#include <cstdint>
#include <optional>
#include <string>

struct NWC24Identity {
    uint64_t userId = 0;
    std::string token; // what the console shows to prove who it is: 32 hexadecimal digits
};

// None when there is a file that cannot be used. It is never replaced: the player's account hangs on it.
std::optional<NWC24Identity> NWC24GetIdentity();

bool NWC24GetMyUserId(uint64_t& id);

// Another console, for tests that need several; none: the machine's own again.
void NWC24SetIdentity(std::optional<NWC24Identity> identity);
