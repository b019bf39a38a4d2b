#pragma once

// An IPv4 address and port, both as plain numbers: 127.0.0.1 is 0x7F000001.

#include "middleware/runtime/String.h"

#include <compare>

namespace Nimbrel {

class InetAddress {
public:
    static constexpr uint32_t kBroadcast = 0xFFFFFFFF;

    constexpr InetAddress() = default;
    constexpr InetAddress(uint32_t address, uint16_t port) : mAddress(address), mPort(port) {}

    constexpr uint32_t GetAddress() const { return mAddress; } // 0: none
    constexpr void SetAddress(uint32_t address) { mAddress = address; }
    constexpr uint16_t GetPortNumber() const { return mPort; }
    constexpr void SetPortNumber(uint16_t port) { mPort = port; }

    // Dotted, "localhost", or a name, which is looked up now and may take seconds. False when there is no
    // such host.
    bool SetAddress(const char* text);
    static bool IsNumeric(const char* text); // whether no look-up is needed
    String GetAddressText() const;

    constexpr auto operator<=>(const InetAddress&) const = default;

private:
    uint32_t mAddress = 0;
    uint16_t mPort = 0;
};

} // namespace Nimbrel
