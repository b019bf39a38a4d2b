#pragma once
// A calendar date and time in six bytes, as saves and catalogues store it.

class BinStream;
class String;

struct DateTime {
    unsigned char mSec = 0;
    unsigned char mMin = 0;
    unsigned char mHour = 0;
    unsigned char mDay = 0;   // 1 to 31; 0 while no date is set
    unsigned char mMonth = 0; // 0 to 11
    unsigned char mYear = 0;  // since 1900

    // All digits: 2008.
    int Year() const { return 1900 + mYear; }
    // One number for the whole; later dates have greater ones.
    int ToCode() const;

    // Replaces %Y, %y, %m, %B (the month's name), %d, %H, %M and %S in the text.
    void Format(String& text) const;
};

// Negative, 0 or positive as a is earlier than, equal to or later than b.
int DateTimeCmp(const DateTime& a, const DateTime& b);

// The local date and time.
void GetDateAndTime(DateTime& out);

BinStream& operator<<(BinStream& stream, const DateTime& date);
BinStream& operator>>(BinStream& stream, DateTime& date);
