// Tables of texts, compiled as on the disc, and what is shown of them.
#include "core/Locale.h"
#include "core/LocaleOrdinal.h"

#include "core/BufStream.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "tests/MemoryFile.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Streams.h"

static std::string Compile(std::string text) {
    BufStream source(text.data(), int(text.size()), kLittleEndian);
    const DataArrayPtr table(DataReadSource(&source));
    MemStream compiled;
    DataWriteCompiled(compiled, table.Get());
    return BytesOf(compiled);
}

std::vector<std::string> FuzzSeeds() {
    SetSystemConfig(DataArrayPtr(DataReadString("(locale \"eng.dta\")", ScriptTrust::kDisc)));
    return {Compile("(song_list \"Songs\") (locale_separator \".\") (locale_decimal \",\")"),
            Compile("#define TEXT (\"more\") (a TEXT) (locale_separator \"\") (song_list \"\\q%d\\q\")")};
}

void FuzzRead(const std::string& input) {
    MemoryFile file(input);
    Locale locale;
    locale.Init();
    for (Symbol token : {"song_list", "a", "locale_separator"}) locale.Localize(token);
    TheLocale.Init();
    for (int number : {0, -1234567, 0x7FFFFFFF}) LocalizeSeparatedInt(number), LocalizeOrdinal(number);
    LocalizeFloat("%.2f", -1e30f);
    TheLocale.Terminate();
}
