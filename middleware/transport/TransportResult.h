#pragma once

// How the transport's operations can fail, besides the core's own codes in Result.h.

#include "middleware/runtime/Result.h"

namespace Nimbrel {

inline constexpr qResult kConnectionFailure = 0x80050002; // not in a state for that, or nobody answered
inline constexpr qResult kInvalidURL = 0x80050003;
inline constexpr qResult kNotCompleted = 0x80050007;
inline constexpr qResult kNotInTime = 0x80050008; // a synchronous connect or disconnect

} // namespace Nimbrel
