#include "tools/disc/Disc.h"

#include "core/DataFile.h"
#include "core/FileStream.h"

// Text scripts keep their directives and macros: they act when the game reads the file, in the order of its
// reads.
static bool CompileScript(const std::string& path) {
    FileStream source(path.c_str(), FileStream::kRead, kLittleEndian);
    DataArray* const script = DataReadSource(&source);
    if (!script) return false;
    FileStream compiled(BuiltPath(path, "dtb").c_str(), FileStream::kWrite, kLittleEndian);
    DataWriteCompiled(compiled, script);
    script->Release();
    return !compiled.Fail();
}

void AddScriptBuilder() { AddDiscBuilder("dta", CompileScript); }
