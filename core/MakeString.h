#pragma once
// Short texts in the style of printf, without allocating: MakeString("%s/gen/%s.dtb", folder, name). The text
// stays valid until its thread has built eight more; keep it longer in a String or a Symbol. Formats may come
// from script and localised texts, so no directive can do harm: one that doesn't suit its argument prints the
// argument plainly.

#include "core/Str.h"

class DataNode;

class FormatString {
public:
    explicit FormatString(const char* format);
    FormatString(const FormatString&) = delete;
    FormatString& operator=(const FormatString&) = delete;

    // Each argument goes to the next directive, and takes along the plain text up to the one after. An
    // argument too many is dropped.
    FormatString& operator<<(int value) { return Add(Argument(value, static_cast<unsigned>(value))); }
    FormatString& operator<<(unsigned value) { return Add(Argument(static_cast<int>(value), value)); }
    FormatString& operator<<(long value) { return Add(Argument(value, value)); }
    FormatString& operator<<(long long value) { return Add(Argument(value, value)); }
    FormatString& operator<<(unsigned long value) { return Add(Argument(value, value)); }
    FormatString& operator<<(unsigned long long value) { return Add(Argument(value, value)); }
    FormatString& operator<<(double value) { return Add(Argument(value)); }
    FormatString& operator<<(const void* value) { return *this << reinterpret_cast<unsigned long>(value); }
    FormatString& operator<<(const char* value) { return Add(Argument(value)); }
    FormatString& operator<<(const String& value) { return *this << value.c_str(); }
    FormatString& operator<<(Symbol value) { return *this << value.Str(); }
    // Read as the directive's kind, without evaluation. Without one the rest of the format is dropped.
    FormatString& operator<<(const DataNode& value);

    // Whether every argument so far had a place, and none is left.
    bool Fits() const { return !mDropped && !*mFmt; }
    // The text, followed by whatever of the format got no argument, as it stands.
    const char* Str();

private:
    // A value in every form that a directive may ask for; `bits` is the integer without its sign.
    struct Argument {
        Argument(long long i, unsigned long long bits) : integer(i), bits(bits), real(double(i)) {}
        explicit Argument(double value);
        explicit Argument(const char* value) : text(value ? value : "") {}

        long long integer = 0;
        unsigned long long bits = 0;
        double real = 0;
        const char* text = nullptr;
        bool isReal = false;
    };

    FormatString& Add(const Argument& argument);
    void AddFormatted(const char* flags, char conversion, const Argument& argument);
    template <class T> void AddConverted(const char* flags, const char* length, char conversion, T value);
    void AddPlainText();
    void AddText(const char* text, size_t length);

    char* mBuf;
    int mLength = 0;
    bool mDropped = false; // an argument without a directive
    char mFmtBuf[2048];
    const char* mFmt = mFmtBuf;
};

template <class... Values> const char* MakeString(const char* format, const Values&... values) {
    FormatString text(format);
    static_cast<void>((text << ... << values));
    return text.Str();
}
