#pragma once

// What a joining station proves with: that it runs the same program, in a version that understands this one.

#include "middleware/duplication/Marshal.h"

namespace Nimbrel {

struct ProcessAuthentication {
    enum Flags : uint32_t {
        kIgnoresTitle = 0x2,
        kWantsParseTree = 0x4, // with the welcome
    };

    uint8_t mMajorVersion = 2; // of the protocol
    uint8_t mMinorVersion = 2;
    uint8_t mRevision = 10;
    uint32_t mProductVersion = 0;
    uint32_t mProductBuild = 0;
    uint32_t mTitleChecksum = 0;
    uint32_t mFlags = 0;

    // This station's own.
    static ProcessAuthentication OfThisProcess(uint32_t flags);

    // Whether another one may join. Its flags must be among those accepted.
    bool Authenticate(const ProcessAuthentication& joiner, uint32_t acceptedFlags) const;

    // The game's name, which has to be the same on all stations. Set once, at the start.
    static void SetTitle(const char* title);
    static const char* GetTitle(); // null: none
    static uint32_t ComputeTitleChecksum(const char* title);
};

} // namespace Nimbrel
