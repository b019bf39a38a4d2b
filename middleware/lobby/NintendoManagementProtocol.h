#pragma once

// What the console's players may change of their accounts through the guest.

#include "middleware/duplication/Protocol.h"

namespace Nimbrel {

// The console's proof of who it is. The account was created with it, and every connection registers with it.
struct NintendoToken {
    static constexpr const char* kType = "NintendoToken";

    String mToken;
};

namespace NintendoManagementProtocol {

inline constexpr uint8_t kID = 0x53;

inline constexpr Method<1, Results<>(uint32_t, String)> kUpdateAccountNameByGuest; // a principal's new name

} // namespace NintendoManagementProtocol

} // namespace Nimbrel
