#include "middleware/runtime/SystemError.h"

#include "middleware/runtime/CriticalSection.h"
#include "middleware/runtime/MemoryManager.h"

#include <cstring>

namespace Nimbrel {

namespace {

thread_local uint32_t tLast = 0;
thread_local uint32_t tLastExtended = 0;

constexpr uint32_t kOwnCode = 1u << 29;
constexpr uint32_t kFacadeFacility = 0x10;

constexpr const char* kGeneralTexts[] = {
    "Insufficient Memory",
    "Illegal Memory Access",
    "Win32 function returned an error",
    "Index out of bound",
    "Duplicated key within the collection",
    "The item was in use, and could not be deleted",
    "The item was not found",
    "An access beyond the end of the collection has occured",
    "Object not initialized",
    "Feature not implemented",
    "IDGenerator is out of ID",
    "Internal Exception",
    "Timeout occured",
    "Child process could not be launched",
    "Invalid operation",
    "Multiple instances not allowed",
    "Multiple exception handlers not allowed",
    "",
    "Parameter out of range",
    "Assertion Failed",
    "Deadlock detected",
    "Fenlo has not been initialized",
    "Invalid parameter",
    "IO error",
    "",
    "Buffer extraction overflow",
    "Invalid wait",
    "Access denied",
    "Operation denied",
};

struct Registry {
    CriticalSection mLock;
    qMap<uint32_t, std::span<const char* const>> mTexts = {{0, kGeneralTexts}};
};

Registry& TheRegistry() {
    static Registry registry;
    return registry;
}

} // namespace

void SystemError::SignalError(uint32_t code, uint32_t extended) {
    tLast = code;
    tLastExtended = extended;
}

uint32_t SystemError::GetLast() { return tLast; }
uint32_t SystemError::GetLastExtended() { return tLastExtended; }

std::string_view SystemError::GetErrorString(uint32_t code) {
    if (!(code & kOwnCode)) return std::strerror(int(code));
    const uint32_t facility = code >> 16 & 0xFFF;
    const uint32_t number = code & 0xFFFF;
    if (facility == kFacadeFacility)
        return code == kFacadeNotInitialized ? "The facade is not initialized" : "";

    ScopedCS lock(TheRegistry().mLock);
    const auto texts = TheRegistry().mTexts.find(facility);
    if (texts == TheRegistry().mTexts.end() || number >= texts->second.size()) return "";
    return texts->second[number];
}

ErrorDescriptionTable::ErrorDescriptionTable(std::span<const char* const> texts, uint32_t facility)
    : mFacility(facility) {
    ScopedCS lock(TheRegistry().mLock);
    TheRegistry().mTexts.insert_or_assign(facility, texts);
}

ErrorDescriptionTable::~ErrorDescriptionTable() {
    ScopedCS lock(TheRegistry().mLock);
    TheRegistry().mTexts.erase(mFacility);
}

} // namespace Nimbrel
