#include "core/LocaleOrdinal.h"

#include "core/Config.h"
#include "core/Locale.h"
#include "core/MakeString.h"

#include <string_view>

static const char* EnglishEnding(std::string_view digits) {
    const bool teen = digits.size() > 1 && digits[digits.size() - 2] == '1';
    const char last = teen ? '0' : digits.back();
    return last == '1' ? "st" : last == '2' ? "nd" : last == '3' ? "rd" : "th";
}

static const char* Ending(std::string_view digits, LocaleGender gender, LocaleNumber number) {
    const Symbol language = SystemLanguage();
    if (language == "eng") return EnglishEnding(digits);
    if (language == "fre") return digits != "1" ? "e" : gender == kLocaleMasculine ? "er" : "re";
    if (language == "deu") return ".";
    if (language == "esl" || language == "ita") return number == kLocaleSingular ? "\u00B0" : "\u00B0s";
    return "";
}

const char* LocalizeOrdinal(int n, LocaleGender gender, LocaleNumber number) {
    const char* const digits = LocalizeSeparatedInt(n);
    return MakeString("%s%s", digits, Ending(digits, gender, number));
}
