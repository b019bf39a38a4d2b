#pragma once

// A counter that wraps around, such as a packet's sequence id. Two values compare by the shorter way round:
// 1 comes two after 65535.

#include <cstdint>
#include <limits>

namespace Nimbrel {

template <class T> class LogicalClockTmpl {
public:
    constexpr LogicalClockTmpl() = default;
    constexpr LogicalClockTmpl(T value) : mValue(value) {}

    constexpr T GetValue() const { return mValue; }

    constexpr int operator-(LogicalClockTmpl other) const {
        constexpr int half = std::numeric_limits<T>::max() / 2 + 1;
        const int difference = int(mValue) - other.mValue;
        if (-half < difference && difference < half) return difference;
        return difference < 0 ? difference + 2 * half : difference - 2 * half;
    }
    constexpr LogicalClockTmpl operator+(T steps) const { return T(mValue + steps); }
    constexpr LogicalClockTmpl& operator++() { return *this = *this + 1; }
    constexpr LogicalClockTmpl operator++(int) { return mValue++; }

    constexpr bool operator==(const LogicalClockTmpl&) const = default;
    constexpr bool operator>(LogicalClockTmpl other) const { return *this - other > 0; }

private:
    T mValue = 0;
};

using SequenceId = LogicalClockTmpl<uint16_t>;

} // namespace Nimbrel
