#pragma once

// The calling thread's last error, for what a result does not tell. Signalling one never interrupts anybody.
// Bits 16 to 27 are the facility, the low 16 bits an index into its texts; without bit 29 the code is one of
// the C library.

#include <cstdint>
#include <span>
#include <string_view>

namespace Nimbrel {

class SystemError {
public:
    enum Code : uint32_t {
        kHostFailure = 0xE0000002,
        kIndexOutOfBound = 0xE0000003,
        kNotInitialized = 0xE0000008,
        kTimeout = 0xE000000C,
        kInvalidOperation = 0xE000000E,
        kMultipleInstances = 0xE000000F,
        kOutOfRange = 0xE0000012,
        kInvalidParameter = 0xE0000016,
        kExtractionOverflow = 0xE0000019,
        kInvalidWait = 0xE000001A,
        kAccessDenied = 0xE000001B,
        kBeyondCollection = 0xA0000007,
        kFacadeNotInitialized = 0xE0100000,
    };

    static void SignalError(uint32_t code, uint32_t extended = 0);
    static uint32_t GetLast(); // 0: none
    static uint32_t GetLastExtended();
    static void ClearLast() { SignalError(0); }

    // A code's text; the empty text for one that nobody described.
    static std::string_view GetErrorString(uint32_t code);
};

// Describes a facility's errors for as long as it lives.
class ErrorDescriptionTable {
public:
    ErrorDescriptionTable(std::span<const char* const> texts, uint32_t facility);
    ~ErrorDescriptionTable();
    ErrorDescriptionTable(const ErrorDescriptionTable&) = delete;
    ErrorDescriptionTable& operator=(const ErrorDescriptionTable&) = delete;

private:
    uint32_t mFacility;
};

} // namespace Nimbrel
