#pragma once

// What an operation of the middleware came to: bit 31 tells a failure, bits 16 to 30 the facility, the rest
// the number within it. The code alone goes on the wire.

#include <cstdint>

namespace Nimbrel {

class qResult {
public:
    // The core's own codes. Each layer names those of its facility.
    enum Code : uint32_t {
        kSuccess = 0x00010001,
        kUnknown = 0x80010001,
        kNotImplemented = 0x80010002,
        kOperationAborted = 0x80010004,
        kInvalidArgument = 0x8001000A,
        kTimeout = 0x8001000B,
        kInitializationFailure = 0x8001000C,
        kAlreadyRegistered = 0x8001000E,
        kBufferOverflow = 0x8001000F,
    };

    constexpr qResult() = default; // an operation that never said how it ended has failed
    constexpr qResult(uint32_t code) : mCode(code) {}

    constexpr uint32_t GetCode() const { return mCode; }
    constexpr explicit operator bool() const { return !(mCode >> 31); }
    constexpr bool operator==(const qResult&) const = default;

private:
    uint32_t mCode = kUnknown;
};

} // namespace Nimbrel
