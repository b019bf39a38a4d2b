#pragma once
// The texts that players read, by token, in the current language; and numbers as that language writes them.
// The configuration lists the files, each a list of (token "text") pairs; a later definition wins.

#include "core/StringTable.h"
#include "core/Symbol.h"

#include <vector>

class Locale {
public:
    void Init();
    void Terminate();

    // Null for a token without a text; the empty token has the empty text.
    const char* Localize(Symbol token) const;
    bool FindDataIndex(Symbol token, int& index) const;

private:
    struct Entry {
        Symbol token;
        const char* text;
    };
    void Read(const char* file);

    std::vector<Entry> mEntries; // by token, each once
    StringTable mTexts{0};
};

extern Locale& TheLocale;

// A token without a text shows as itself; `found` tells.
const char* Localize(Symbol token, bool* found = nullptr);

// "1,234,567" and "3.50", each with the language's own marks. The next call of the same function overwrites
// the result.
const char* LocalizeSeparatedInt(int n);
const char* LocalizeFloat(const char* format, float x);
