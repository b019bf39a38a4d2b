#include "beatmatch/Katakana.h"

#include "beatmatch/ChartReport.h"
#include "core/DataArray.h"

#include <cstring>

namespace {

bool IsOneOf(char c, const char* set) { return strchr(set, c) != nullptr; }

const char* LookUp(const char* syllable, const DataArray& table) {
    const DataArray* entry = table.FindArray(Symbol(syllable));
    const char* katakana = entry && entry->Size() > 1 ? entry->Str(1) : "";
    if (*katakana) return katakana;
    ReportChart("Failed katakana lookup for \"%s\".", syllable);
    return "MISSING";
}

} // namespace

// A syllable ends with its vowel. "n" and "t" end one too unless they begin it, "~" lengthens the sound
// before it, "-" drops what was begun, and the marks that steer a lyric's display pass through.
String RomajiToKatakana(const char* text, const DataArray& table) {
    String katakana, syllable;
    for (const char* c = strchr(text, '@') + 1; *c; ++c) {
        syllable += *c;
        if (IsOneOf(*c, "aeiou") || (IsOneOf(*c, "nt") && syllable.length() > 1))
            katakana += LookUp(syllable.c_str(), table);
        else if (*c == '~')
            katakana += LookUp("~", table);
        else if (IsOneOf(*c, "#$%/12^"))
            katakana += *c;
        else if (*c != '-')
            continue;
        syllable = "";
    }
    return katakana;
}
