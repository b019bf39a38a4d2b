#pragma once
// A name: a text interned in one global table, so that equal texts share one pointer and comparing names is
// comparing pointers. Symbols order and hash by when their text was first interned, alike in every run.

#include <cstddef>
#include <typeindex> // the lightest header that declares std::hash

// The one empty text of everything that has no text of its own; compared by address.
inline constexpr char gNullStr[] = "";

class Symbol {
public:
    Symbol() : mStr(gNullStr) {}
    // Interns the text; a null or empty one gives the empty symbol.
    Symbol(const char* text);

    const char* Str() const { return mStr; }
    bool Null() const { return mStr == gNullStr; }
    // 0 for the empty symbol, else positive and growing with every new text.
    int Ordinal() const;

    bool operator==(const Symbol& other) const { return mStr == other.mStr; }
    // A null text equals the empty symbol only.
    bool operator==(const char* text) const;
    bool operator<(const Symbol& other) const { return Ordinal() < other.Ordinal(); }

    // Before the first symbol: creates the table with room for that many bytes of text and that many names.
    static void PreInit(int stringSize, int hashSize);
    // When the scripts start: creates the table if that was not done, and registers "print_symbol_table".
    static void Init();
    // Frees every text; no symbol may be used afterwards.
    static void Terminate();

private:
    const char* mStr;
};

template <> struct std::hash<Symbol> {
    std::size_t operator()(const Symbol& symbol) const { return symbol.Ordinal(); }
};
