#include "tools/disc/Disc.h"

#include "core/DataFile.h"
#include "core/DataFlex.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "tools/disc/Faults.h"

#include <vector>

// The game takes any closing bracket for the one that it waits for, and the end of the text for all of them.
// Whoever writes a script wants to know. Answers whether each closes its own.
static bool CheckBrackets(const std::string& source, std::string text) {
    constexpr std::string_view kPairs = "()[]{}";
    struct Bracket {
        char mShape;
        int mLine;
    };
    std::vector<Bracket> open;
    ScriptLexer lexer(std::move(text));
    const auto refuse = [&](int line, const char* what) {
        const DataArrayPtr place;
        place->SetFileLine(source.c_str(), line);
        Fault(place, what);
        return false;
    };
    for (ScriptToken token; (token = lexer.Next()) != ScriptToken::kEnd;) {
        const char shape = lexer.Text()[0];
        if (token == ScriptToken::kOpen) open.push_back({shape, lexer.Line()});
        if (token != ScriptToken::kClose) continue;
        if (open.empty()) return refuse(lexer.Line(), MakeString("this %c closes nothing", shape));
        const auto [opened, line] = open.back();
        if (shape != kPairs[kPairs.find(opened) + 1])
            return refuse(lexer.Line(), MakeString("this %c closes the %c of line %d", shape, opened, line));
        open.pop_back();
    }
    if (open.empty()) return true;
    return refuse(open.back().mLine, MakeString("nothing closes this %c", open.back().mShape));
}

static DataArray* Read(const std::string& source, DataArray* (*parse)(BinStream*)) {
    FileStream stream(source.c_str(), FileStream::kRead, kLittleEndian);
    if (stream.Fail()) return Fault(nullptr, "cannot be read"), nullptr;
    std::string text(stream.Size(), '\0');
    stream.Read(text.data(), stream.Size());
    if (!CheckBrackets(source, std::move(text))) return nullptr;
    stream.Seek(0, BinStream::kSeekBegin);
    return parse(&stream);
}

DataArray* ReadSource(const std::string& source) {
    return Read(source, [](BinStream* text) { return DataReadStream(text, ScriptTrust::kDisc); });
}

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
    DataArray* const script = Read(path, DataReadSource);
    if (!script) return;
    CheckIncludes(String(FileGetPath(path.c_str())).c_str(), script);
    FileStream compiled(CompiledPath(path).c_str(), FileStream::kWrite, kLittleEndian);
    DataWriteCompiled(compiled, script);
    script->Release();
    if (compiled.Fail()) Fault(nullptr, "cannot be written");
}

const DiscBuilder kScriptBuilder = {"dta", CompiledPath, CompileScript};
