#include "core/Locale.h"

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Slip.h"

#include <algorithm>
#include <cstring>
#include <string>

// Never destroyed: texts are shown until the very end.
Locale& TheLocale = *new Locale;

void Locale::Init() {
    const DataArray* const files = SystemConfig("locale");
    const std::string folder = files ? FileGetPath(files->File().Str()) : "";
    for (int i = 1; files && i < files->Size(); ++i) Read(FileMakePath(folder.c_str(), files->Str(i)));

    // Of each token, the definition that was read last comes first and stays.
    std::ranges::reverse(mEntries);
    std::ranges::stable_sort(mEntries, std::less<>(), &Entry::token);
    const auto repeats = std::ranges::unique(mEntries, std::equal_to<>(), &Entry::token);
    mEntries.erase(repeats.begin(), repeats.end());
}

void Locale::Read(const char* file) {
    DataArray* const texts = DataReadFile(file);
    if (!texts) return;
    for (const DataNode& node : *texts) {
        const DataArray* const pair = node.Type() == kDataArray ? node.LiteralArray() : nullptr;
        if (pair && pair->Size() > 1 && !pair->LiteralSym(0).Null())
            mEntries.push_back({pair->LiteralSym(0), mTexts.Add(pair->LiteralStr(1))});
    }
    texts->Release();
}

void Locale::Terminate() { *this = Locale(); }

bool Locale::FindDataIndex(Symbol token, int& index) const {
    const auto entry = std::ranges::lower_bound(mEntries, token, std::less<>(), &Entry::token);
    if (entry == mEntries.end() || entry->token != token) return false;
    index = static_cast<int>(entry - mEntries.begin());
    return true;
}

const char* Locale::Localize(Symbol token) const {
    if (token.Null()) return "";
    int index;
    return FindDataIndex(token, index) ? mEntries[index].text : nullptr;
}

const char* Localize(Symbol token, bool* found) {
    const char* const text = TheLocale.Localize(token);
    if (found)
        *found = text != nullptr;
    else if (!text)
        ReportSlip("there is no text %s", token.Str());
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
