#include "core/DateTime.h"

#include "core/BinStream.h"
#include "core/Locale.h"
#include "core/Str.h"
#include "platform/OS.h"

#include <cstdio>
#include <cstring>

int DateTime::ToCode() const {
    // Every month has 32 days here, and the year 2000 begins at 0.
    const unsigned days = mDay + 32u * mMonth + 384u * mYear;
    return static_cast<int>(mSec + 60u * mMin + 3600u * mHour + 86400u * days + 0x3A3F0000u);
}

void DateTime::Format(String& text) const {
    // Tokens of the locale, which show as themselves where it has no text for them.
    static const char* const kMonths[] = {"January",   "February", "March",    "April",
                                          "May",       "June",     "July",     "August",
                                          "September", "October",  "November", "December"};
    const auto replace = [&text](const char* placeholder, const char* format, auto value) {
        char part[64];
        std::snprintf(part, sizeof(part), format, value);
        for (int at = 0; (at = text.find(placeholder, at)) >= 0; at += std::strlen(part))
            text.replace(at, 2, part);
    };
    replace("%Y", "%04d", Year());
    replace("%y", "%02d", mYear % 100);
    replace("%m", "%d", mMonth + 1);
    replace("%B", "%s", Localize(kMonths[mMonth % 12]));
    replace("%d", "%d", mDay);
    replace("%H", "%02d", mHour);
    replace("%M", "%02d", mMin);
    replace("%S", "%02d", mSec);
}

int DateTimeCmp(const DateTime& a, const DateTime& b) {
    const unsigned char partsA[] = {a.mYear, a.mMonth, a.mDay, a.mHour, a.mMin, a.mSec};
    const unsigned char partsB[] = {b.mYear, b.mMonth, b.mDay, b.mHour, b.mMin, b.mSec};
    return std::memcmp(partsA, partsB, sizeof(partsA));
}

void GetDateAndTime(DateTime& out) {
    const OSCalendarTime now = OSTicksToCalendarTime(OSGetTime());
    out.mSec = now.mSecond;
    out.mMin = now.mMinute;
    out.mHour = now.mHour;
    out.mDay = now.mDay;
    out.mMonth = now.mMonth;
    out.mYear = now.mYear - 1900;
}

BinStream& operator<<(BinStream& stream, const DateTime& date) {
    return stream << date.mSec << date.mMin << date.mHour << date.mDay << date.mMonth << date.mYear;
}

BinStream& operator>>(BinStream& stream, DateTime& date) {
    return stream >> date.mSec >> date.mMin >> date.mHour >> date.mDay >> date.mMonth >> date.mYear;
}
