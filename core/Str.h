#pragma once
// The engine's growable text of 8-bit characters, for whatever must own its characters (names are Symbols).
// It is a TextStream, so everything printable can be printed into it. Buffers grow to the length needed.

#include "core/TextStream.h"

#include <vector>

class String : public TextStream {
public:
    String() = default;
    String(const char* text) { *this = text; }
    String(Symbol symbol) { *this = symbol.Str(); }
    String(const String& other) : TextStream(other) { *this = other.c_str(); }
    String(String&& other) noexcept { swap(other); }
    ~String() override;

    String& operator=(const char* text);
    String& operator=(Symbol symbol) { return *this = symbol.Str(); }
    // Takes the other's capacity too, not just its text.
    String& operator=(const String& other);
    String& operator=(String&& other) noexcept;

    // Text and size
    const char* c_str() const { return mStr; }
    char& operator[](unsigned i) { return mStr[i]; }
    char operator[](unsigned i) const { return mStr[i]; }
    // Counted from the end: rindex(-1) is the last character.
    char& rindex(int i) { return mStr[static_cast<int>(length()) + i]; }
    unsigned length() const;
    bool empty() const { return !*mStr; }
    unsigned capacity() const { return mCap; }
    void reserve(unsigned n);
    // Cuts the text to n characters or makes room for n, which the caller then fills.
    void resize(unsigned n);

    // Appending
    void Print(const char* text) override { *this += text; }
    String& operator+=(const char* text);
    String& operator+=(const String& text) { return *this += text.c_str(); }
    String& operator+=(char c);
    String operator+(const char* text) const;
    String operator+(const String& text) const { return *this + text.c_str(); }

    // Comparison
    bool operator==(const char* text) const;
    bool operator==(const String& other) const { return *this == other.c_str(); }
    bool operator<(const String& other) const;

    // Search: the position found, or -1.
    int find(char c, unsigned pos = 0) const;
    int find(const char* text, unsigned pos = 0) const;
    bool contains(const char* text) const { return find(text) >= 0; }
    int find_first_of(const char* set, unsigned pos = 0) const;
    int find_last_of(char c) const;
    int find_last_of(const char* set) const;
    // Only for texts whose characters all occur last in this very place: "bc" in "abcabc", never "..".
    int rfind(const char* text) const;

    // Pieces
    String substr(unsigned pos) const;
    String substr(unsigned pos, unsigned len) const;
    // Appends the pieces between delimiters, empty ones left out; returns the vector's new size.
    int split(const char* delimiters, std::vector<String>& pieces) const;

    // Edits
    void ToLower();
    void ToUpper();
    void ReplaceAll(char from, char to);
    void swap(String& other) noexcept;
    String& replace(unsigned pos, unsigned n, const char* text);
    String& erase();
    String& erase(unsigned pos);
    String& erase(unsigned pos, unsigned n) { return replace(pos, n, ""); }
    String& insert(unsigned pos, unsigned count, char c);
    String& insert(unsigned pos, const char* text) { return replace(pos, 0, text); }

private:
    // What strings without a buffer point at; never written.
    static char gEmpty[1];

    unsigned mCap = 0;
    char* mStr = gEmpty;
};

// Writes src into dst with every pattern replaced; returns whether there was one. An empty pattern has none.
bool SearchReplace(const char* src, const char* pattern, const char* replacement, char* dst);

// Copies what fits into size bytes with its terminator; returns whether that was all.
bool StrNCopy(char* dst, const char* src, int size);
