#pragma once
// The texts that players read, by token, in the current language; and numbers as that language writes them.
// The configuration lists the files, each a list of (token "text") pairs; a later definition wins.

#include "core/Symbol.h"

#include <unordered_map>

class Locale {
public:
    void Init();
    void Terminate();

    // Null for a token without a text; the empty token has the empty text.
    const char* Localize(Symbol token, bool fail = false) const;

    static bool sVerboseNotify;

private:
    void Read(const char* file);

    std::unordered_map<Symbol, const char*> mTexts;
    StringTable mStore{0};
};

extern Locale& TheLocale;

// A token without a text shows as itself; `found` tells.
const char* Localize(Symbol token, bool* found = nullptr);

enum LocaleGender { kLocaleMasculine, kLocaleFeminine };
enum LocaleNumber { kLocaleSingular, kLocalePlural };

// "1,234,567", "3.50" and "21st", each with the language's own marks. The next call of the same function
// overwrites the result.
const char* LocalizeSeparatedInt(int n);
const char* LocalizeFloat(const char* format, float x);
const char* LocalizeOrdinal(int n, LocaleGender gender = kLocaleMasculine,
                            LocaleNumber number = kLocaleSingular);
