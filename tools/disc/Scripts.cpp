#include "tools/disc/Disc.h"

#include "core/DataFile.h"
#include "core/FileStream.h"
#include "tools/disc/Faults.h"

static std::string CompiledPath(const std::string& source) {
    bool binary;
    return CachedDataFile(source.c_str(), binary);
}

// Text scripts keep their directives and macros: they act when the game reads the file, in the order of its
// reads.
static void CompileScript(const std::string& path) {
    FileStream source(path.c_str(), FileStream::kRead, kLittleEndian);
    DataArray* const script = DataReadSource(&source);
    if (!script) return void(Fault(nullptr, "cannot be read"));
    FileStream compiled(CompiledPath(path).c_str(), FileStream::kWrite, kLittleEndian);
    DataWriteCompiled(compiled, script);
    script->Release();
    if (compiled.Fail()) Fault(nullptr, "cannot be written");
}

const DiscBuilder kScriptBuilder = {"dta", CompiledPath, CompileScript};
