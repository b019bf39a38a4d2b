#pragma once
// Text output: strings, log files and the debug stream. Whatever is streamed in arrives at Print as text.

#include "core/Symbol.h"

class TextStream {
public:
    TextStream() { mFloatDigits = 2; }
    virtual ~TextStream() = default;

    virtual void Print(const char* text) = 0;

    TextStream& operator<<(char value);
    TextStream& operator<<(int value);
    TextStream& operator<<(unsigned value);
    TextStream& operator<<(long value);
    TextStream& operator<<(unsigned short value);
    TextStream& operator<<(unsigned long value);
    TextStream& operator<<(double value);
    TextStream& operator<<(bool value);
    TextStream& operator<<(const char* value);
    TextStream& operator<<(Symbol value);
    // Would print as a truth value.
    TextStream& operator<<(const void*) = delete;

    TextStream& Space(int count);

    // Decimals of the numbers printed next; back to 2 whenever a text stream is made.
    static inline thread_local int mFloatDigits = 2;
};
