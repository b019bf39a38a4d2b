#pragma once
// The game's words in a language, as the disc has them. A configuration with (locale 'words.dta') reads them.

#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/FileStream.h"
#include "tests/TempFolder.h"

inline void WriteWords(TempFolder& folder, const char* words) {
    folder.Write("words.dta", words);
    folder.Write("gen/words.dtb", "");
    FileStream text("words.dta", FileStream::kRead, kLittleEndian);
    FileStream compiled("gen/words.dtb", FileStream::kWrite, kLittleEndian);
    DataWriteCompiled(compiled, DataArrayPtr(DataReadSource(&text)));
}
