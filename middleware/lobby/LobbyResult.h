#pragma once

// How the lobby's services can refuse, besides the codes of the layers beneath.

#include "middleware/runtime/Result.h"
#include "middleware/runtime/String.h"

namespace Nimbrel {

inline constexpr qResult kAlreadyLoggedIn = 0x80030001; // or not connected to the service at all
inline constexpr qResult kNotAuthenticated = 0x80030002;
inline constexpr qResult kInvalidUsername = 0x80030064; // nobody has that name
inline constexpr qResult kInvalidPassword = 0x80030065; // in answer to a new name: somebody has it
inline constexpr qResult kEncryptionFailure = 0x8003006A;
inline constexpr qResult kInvalidPID = 0x8003006B;
inline constexpr qResult kProfaneUsername = 0x80034E20; // it has a word that is refused

inline constexpr qResult kAccessDenied = 0x80010006; // the core's, for what the caller may not do

// For a log: "Login - (Facility:Sombrai, ErrorCode:InvalidUsername) = 0x80030064".
String FormatQErrorCodeString(const String& prefix, qResult result);

} // namespace Nimbrel
