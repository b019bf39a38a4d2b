#pragma once

// The middleware's time: milliseconds of a clock that starts at 1 with the process and never goes back.

#include <compare>
#include <cstdint>

namespace Nimbrel {

class Time {
public:
    static constexpr uint32_t kForever = 0xFFFFFFFF; // as a timeout

    constexpr Time() = default; // as a deadline: none
    constexpr explicit Time(int64_t milliseconds) : mMilliseconds(milliseconds) {}
    static Time GetTime();

    constexpr int64_t GetMilliseconds() const { return mMilliseconds; }
    constexpr explicit operator bool() const { return mMilliseconds != 0; }
    constexpr auto operator<=>(const Time&) const = default;

    constexpr int64_t operator-(Time other) const { return mMilliseconds - other.mMilliseconds; }
    constexpr Time operator+(int64_t milliseconds) const { return Time(mMilliseconds + milliseconds); }
    constexpr Time operator-(int64_t milliseconds) const { return Time(mMilliseconds - milliseconds); }
    constexpr Time& operator+=(int64_t milliseconds) { return *this = *this + milliseconds; }

    // Times a factor, to the nearest millisecond.
    Time Scale(double factor) const;

    static Time ConvertTimeoutToDeadline(uint32_t timeout);
    static uint32_t ConvertDeadlineToTimeout(Time deadline); // 0 once it is reached

    // The clock that a session's stations share; null until there is a session layer.
    static inline Time (*s_pfGetSessionTime)() = nullptr;

private:
    int64_t mMilliseconds = 0;
};

// A stopwatch in microseconds.
class HighResolutionChrono {
public:
    HighResolutionChrono() { Reset(); }
    void Reset();
    int64_t GetElapsed(bool reset = false);

private:
    int64_t mStart;
    Time mCoarseStart;
};

// A calendar date packed into 64 bits, as lobby messages carry it.
class DateTime {
public:
    static const DateTime Never;

    constexpr DateTime() = default;
    constexpr explicit DateTime(uint64_t packed) : mPacked(packed) {}
    constexpr DateTime(int year, int month, int day, int hour, int minute, int second)
        : mPacked(uint64_t(year) << 26 | uint64_t(month) << 22 | uint64_t(day) << 17 | uint64_t(hour) << 12 |
                  uint64_t(minute) << 6 | uint64_t(second)) {}
    static DateTime GetSystemTime(); // local

    constexpr explicit operator uint64_t() const { return mPacked; }
    constexpr auto operator<=>(const DateTime&) const = default;

    constexpr int GetYear() const { return Field(26, 14); }
    constexpr int GetMonth() const { return Field(22, 4); } // 1 to 12
    constexpr int GetDay() const { return Field(17, 5); }
    constexpr int GetHour() const { return Field(12, 5); }
    constexpr int GetMinute() const { return Field(6, 6); }
    constexpr int GetSecond() const { return Field(0, 6); }

private:
    constexpr int Field(int shift, int bits) const { return int(mPacked >> shift & ((1u << bits) - 1)); }

    uint64_t mPacked = 0;
};

inline constexpr DateTime DateTime::Never;

} // namespace Nimbrel
