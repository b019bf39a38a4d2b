#include "tools/disc/Disc.h"

#include "core/DataFile.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "tools/disc/Faults.h"

static std::string CompiledPath(const std::string& source) {
    bool binary;
    return CachedDataFile(source.c_str(), binary);
}

// The game would pass over a file that is not there.
static void CheckIncludes(const char* folder, const DataArray* script) {
    for (const DataNode& node : *script) {
        if (node.Type() == kDataInclude || node.Type() == kDataMerge) {
            const char* const name = node.DirectiveName().Str();
            if (FileGetStat(FileMakePath(folder, name), nullptr) != 0)
                Fault(script, MakeString("there is no file %s to include", name));
        } else if (node.Type() == kDataArray || node.Type() == kDataCommand) {
            CheckIncludes(folder, node.LiteralArray());
        }
    }
}

// Text scripts keep their directives and macros: they act when the game reads the file, in the order of its
// reads.
static void CompileScript(const std::string& path) {
    FileStream source(path.c_str(), FileStream::kRead, kLittleEndian);
    DataArray* const script = DataReadSource(&source);
    if (!script) return void(Fault(nullptr, "cannot be read"));
    CheckIncludes(String(FileGetPath(path.c_str())).c_str(), script);
    FileStream compiled(CompiledPath(path).c_str(), FileStream::kWrite, kLittleEndian);
    DataWriteCompiled(compiled, script);
    script->Release();
    if (compiled.Fail()) Fault(nullptr, "cannot be written");
}

const DiscBuilder kScriptBuilder = {"dta", CompiledPath, CompileScript};
