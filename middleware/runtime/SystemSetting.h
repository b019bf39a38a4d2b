#pragma once

#include "middleware/runtime/Counters.h"

namespace Nimbrel {

// A number by which the whole middleware goes, in the list of all of them.
class SystemSetting : public Registered<SystemSetting> {
public:
    SystemSetting(String name, uint32_t value) : Registered(std::move(name)), mValue(value) {}
    uint32_t GetValue() const { return mValue; }
    void SetValue(uint32_t value) { mValue = value; }

private:
    std::atomic<uint32_t> mValue;
};

} // namespace Nimbrel
