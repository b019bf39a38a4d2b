#include "middleware/lobby/LobbyResult.h"

#include <algorithm>
#include <span>

namespace Nimbrel {

namespace {

struct Error {
    uint16_t mNumber;
    const char* mName;
};
struct Facility {
    uint8_t mNumber;
    const char* mName;
    std::span<const Error> mErrors;
};

constexpr Error kCore[] = {
    {1, "Unknown"},
    {4, "OperationAborted"},
    {5, "Exception"},
    {6, "AccessDenied"},
    {10, "InvalidArgument"},
    {11, "Timeout"},
    {12, "InitializationFailure"},
};
constexpr Error kTransport[] = {{2, "ConnectionFailure"}};
constexpr Error kLobby[] = {
    {1, "ConnectionFailure"},
    {2, "NotAuthenticated"},
    {100, "InvalidUsername"},
    {101, "InvalidPassword"},
    {102, "UsernameAlreadyExists"},
    {103, "AccountDisabled"},
    {104, "AccountExpired"},
    {105, "ConcurrentLoginDenied"},
    {106, "EncryptionFailure"},
    {107, "InvalidPID"},
    {111, "InvalidOperationInLiveEnvironment"},
};
constexpr Error kLobbyScripts[] = {
    {1, "Exception"},       {2, "TypeError"},        {3, "IndexError"}, {4, "InvalidReference"},
    {5, "CallFailure"},     {6, "MemoryError"},      {7, "KeyError"},   {8, "OperationError"},
    {9, "ConversionError"}, {10, "ValidationError"},
};
constexpr Facility kFacilities[] = {{1, "Core", kCore},
                                    {3, "Sombrai", kLobby},
                                    {4, "PythonCore", kLobbyScripts},
                                    {5, "Transport", kTransport}};

const auto* Find(const auto& rows, uint32_t number) {
    const auto row = std::ranges::find_if(rows, [number](const auto& row) { return row.mNumber == number; });
    return row != std::end(rows) ? &*row : nullptr;
}

} // namespace

String FormatQErrorCodeString(const String& prefix, qResult result) {
    const uint32_t code = result.GetCode();
    const Facility* facility = Find(kFacilities, code >> 16 & 0xFF);
    const Error* error = facility ? Find(facility->mErrors, code & 0xFFFF) : nullptr;
    if (result || !error) return Format("%s - 0x%x", prefix.c_str(), code);
    return Format("%s - (Facility:%s, ErrorCode:%s) = 0x%x", prefix.c_str(), facility->mName, error->mName,
                  code);
}

} // namespace Nimbrel
