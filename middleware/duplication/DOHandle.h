#pragma once

// The name of a duplicated object on every station: the number of its class in the top 10 bits, and the
// object's own below. 0 names none.

#include "middleware/duplication/Marshal.h"

namespace Nimbrel {

struct DOHandle {
    static constexpr uint32_t kIDBits = 22;
    static constexpr uint32_t kLargestID = (1 << kIDBits) - 1;

    uint32_t mValue = 0;

    static constexpr DOHandle Of(uint32_t classID, uint32_t id) {
        return {classID << kIDBits | (id & kLargestID)};
    }
    constexpr uint32_t GetDOClassID() const { return mValue >> kIDBits; }
    constexpr uint32_t GetDOID() const { return mValue & kLargestID; }

    constexpr explicit operator bool() const { return mValue != 0; }
    constexpr auto operator<=>(const DOHandle&) const = default;
};

// A handle in a message where only a station can stand: the message fails over any other.
struct StationHandle : DOHandle {
    static constexpr uint32_t kClassID = 3; // stations are the second class of the first declaration set
};

template <> struct Wire<StationHandle> {
    static void Put(Message& message, StationHandle station) { message << station.mValue; }
    static void Get(Message& message, StationHandle& station) {
        message >> station.mValue;
        if (station.GetDOClassID() != StationHandle::kClassID || !station.GetDOID()) message.SetFailed();
    }
};

} // namespace Nimbrel
