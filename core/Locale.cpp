#include "core/Locale.h"

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"

#include <cstring>
#include <string>

// Never destroyed: texts are shown until the very end.
Locale& TheLocale = *new Locale;
bool Locale::sVerboseNotify = false;

void Locale::Init() {
    const DataArray* const files = SystemConfig("locale");
    const std::string folder = files ? FileGetPath(files->File().Str()) : "";
    for (int i = 1; files && i < files->Size(); ++i) Read(FileMakePath(folder.c_str(), files->Str(i)));
    DataRegisterFunc("set_locale_verbose_notify", [](DataArray* command) {
        sVerboseNotify = command->Int(1) != 0;
        return DataNode(0);
    });
}

void Locale::Read(const char* file) {
    DataArray* const texts = DataReadFile(file, true);
    if (!texts) return;
    for (const DataNode& node : *texts) {
        const DataArray* const pair = node.Type() == kDataArray ? node.LiteralArray() : nullptr;
        if (pair && pair->Size() > 1 && !pair->LiteralSym(0).Null())
            mTexts[pair->LiteralSym(0)] = mStore.Add(pair->LiteralStr(1));
    }
    texts->Release();
}

void Locale::Terminate() { mTexts.clear(); }

const char* Locale::Localize(Symbol token, bool) const {
    if (token.Null()) return "";
    const auto text = mTexts.find(token);
    return text != mTexts.end() ? text->second : nullptr;
}

const char* Localize(Symbol token, bool* found) {
    const char* const text = TheLocale.Localize(token);
    if (found) *found = text != nullptr;
    return text ? text : token.Str();
}

const char* LocalizeSeparatedInt(int n) {
    static char buffer[50];
    const char* separator = TheLocale.Localize("locale_separator");
    if (!separator) separator = ",";

    char* out = buffer + sizeof(buffer) - 1;
    unsigned left = n < 0 ? -static_cast<unsigned>(n) : n;
    for (int digits = 0; digits == 0 || left > 0; ++digits, left /= 10) {
        if (digits > 0 && digits % 3 == 0 && *separator) *--out = *separator;
        *--out = static_cast<char>('0' + left % 10);
    }
    if (n < 0) *--out = '-';
    return out;
}

const char* LocalizeFloat(const char* format, float x) {
    static char buffer[50];
    const char* const text = MakeString(format, x);
    const char* const separator = TheLocale.Localize("locale_decimal_separator");
    if (!separator || *separator == '.') return text;
    StrNCopy(buffer, text, sizeof(buffer));
    if (char* const point = std::strchr(buffer, '.')) *point = *separator;
    return buffer;
}

static const char* OrdinalEnding(const char* digits, LocaleGender gender, LocaleNumber number) {
    const Symbol language = SystemLanguage();
    if (language == "eng") {
        const std::size_t length = std::strlen(digits);
        const bool teen = length > 1 && digits[length - 2] == '1';
        switch (teen ? 0 : digits[length - 1]) {
        case '1':
            return "st";
        case '2':
            return "nd";
        case '3':
            return "rd";
        default:
            return "th";
        }
    }
    if (language == "fre") {
        if (std::strcmp(digits, "1") != 0) return "e";
        return gender == kLocaleMasculine ? "er" : "re";
    }
    if (language == "deu") return ".";
    if (language == "esl" || language == "ita") return number == kLocalePlural ? "\u00B0s" : "\u00B0";
    return "";
}

const char* LocalizeOrdinal(int n, LocaleGender gender, LocaleNumber number) {
    const char* const digits = LocalizeSeparatedInt(n);
    return MakeString("%s%s", digits, OrdinalEnding(digits, gender, number));
}
