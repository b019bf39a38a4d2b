#pragma once
// Ordinal numbers as the current language writes them: "21st", "1er", "3.".

enum LocaleGender { kLocaleMasculine, kLocaleFeminine };
enum LocaleNumber { kLocaleSingular, kLocalePlural };

// The text lasts as long as one of MakeString.
const char* LocalizeOrdinal(int n, LocaleGender gender = kLocaleMasculine,
                            LocaleNumber number = kLocaleSingular);
